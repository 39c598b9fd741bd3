/*
 * Runs a real session agent against ports that imitate its worker in memory. A port records each
 * posted message, and answers those with an id by publishing the state changes of the command and
 * then its result. Tests steer it by silencing a port or publishing snapshots, and read back the
 * commands that arrived.
 */
import { asRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { createListeners } from "@zanvo/zoda/lib/store";
import { WebAccountSessionAgent } from "../webAccountSessionAgent";
import type { AccountWorkerPort } from "../workerPort";
import {
  type AccountSessionSnapshot,
  emptySnapshot,
  type UnlockedAccountMaterial,
} from "../workerProtocol";

export const MATERIAL: UnlockedAccountMaterial = {
  profileId: "server::ada",
  serverUrl: "https://zanvo.example/base",
  serverIdentity: "server",
  accountId: "ada",
  accountName: "Ada",
  signingSeed: "seed",
  signingPublicKey: "public",
  accountContentKey: "content",
  protection: "device",
};

export function snapshotOf(state: string, material = MATERIAL): AccountSessionSnapshot {
  const { profileId, accountId, accountName, serverUrl } = material;
  return { state, profileId, accountId, accountName, serverUrl, bootstrap: {}, error: null };
}

/** A port whose worker replies at once, unless it is `silent`. */
class ScriptedPort implements AccountWorkerPort {
  readonly posted: UnknownRecord[] = [];
  snapshot = emptySnapshot("locked");
  silent = false;
  closed = false;
  private readonly listeners = createListeners<[unknown]>();
  /**
   * Fields are set in order, so `listeners` must stay above the two that borrow its functions.
   */
  readonly subscribe = this.listeners.subscribe;
  readonly send = this.listeners.emit;

  constructor(
    readonly instance: number,
    readonly isDedicated: boolean,
  ) {}

  commands(): unknown[] {
    return this.posted.map(({ command }) => command);
  }

  post(message: object): void {
    const { id, command } = asRecord(message);
    this.posted.push(asRecord(message));
    // Recorded before this check, so tests also see messages without an id and those that a silent
    // port leaves unanswered.
    if (id === undefined || this.silent) return;
    // Replies after `post` has returned, as a real port would. `run` is evaluated before the outer
    // `send`, so an unlock delivers "authenticating", "ready" and only then its result.
    queueMicrotask(() => this.send({ id, ok: true, result: this.run(command, id) }));
  }

  publish(snapshot: AccountSessionSnapshot): void {
    this.snapshot = snapshot;
    this.send({ event: "state", snapshot });
  }

  close(): void {
    this.closed = true;
  }

  private run(command: unknown, id: unknown): unknown {
    // The id makes every proof different, so a resend can be told from the first send. The
    // Authorization entry is one that `fetchWithWorkerAuthorization` has to strip.
    if (command === "authorize-request") return { "X-Proof": `proof ${id}`, Authorization: "x" };
    if (command === "runtime-material") return this.snapshot.state === "ready" ? MATERIAL : null;
    if (command === "lock") this.publish(emptySnapshot("locked"));
    if (command === "unlock") {
      this.publish(snapshotOf("authenticating"));
      this.publish(snapshotOf("ready"));
    }
    return this.snapshot;
  }
}

/** An agent with every port that it has opened. `port()` is the latest. */
export function scriptedAgent({ dedicated = false, silent = false } = {}) {
  const ports: ScriptedPort[] = [];
  const agent = new WebAccountSessionAgent((instance) => {
    const port = new ScriptedPort(instance, dedicated);
    // Applies to replacement ports as well. To hang just one worker, set `silent` on its port
    // after it has opened.
    port.silent = silent;
    ports.push(port);
    return port;
  });
  // Counts from the first port opened, so `port(1)` is the first replacement; negative numbers
  // count from the latest.
  function port(index = -1): ScriptedPort {
    const found = ports.at(index);
    if (!found) throw new Error("The agent has not opened that port.");
    return found;
  }
  return { agent, ports, port };
}
