/**
 * Under faults the store converges. A seed fixes the steps and the order of the faults, though not
 * the timing of the network. Run one again with: SEED=7 npx vitest run tests/sessions/convergence
 */
import type { QueuedMessage, UserMessageOptions } from "@zanvo/zoda/records/outgoingMessage";
import { seededRandom } from "@zanvo/zoda/testing/seededRandom";
import { expect, onTestFinished, test, vi } from "vitest";
import type { TestAccount } from "../../dev/platform/testing/testPlatform";
import { injectFaults } from "./testing/faults";
import {
  createClient,
  eventually,
  openClient,
  openPlatform,
  PATIENCE_MS,
  type TestClient,
} from "./testing/testClient";

const SEEDS = process.env.SEED?.split(",").map(Number) ?? [1, 2, 3];
const STEPS = 300;
const STEP_MS = 100;
const MAX_SESSIONS = 5;

/** The user of the client under test, and what the account's other devices do meanwhile. */
class Scenario {
  /** By text, the session that accepted it. */
  readonly accepted = new Map<string, string>();
  readonly queues = new Map<string, () => readonly QueuedMessage[]>();
  private texts = 0;

  constructor(
    private readonly client: TestClient,
    private readonly account: TestAccount,
    private readonly seed: number,
  ) {}

  /** Failures are expected here; only what was reported as accepted is held against the client. */
  *steps(): Generator<Promise<unknown>> {
    const { client, account } = this;
    const { sessions } = client;
    const random = seededRandom(this.seed);
    const actions: [weight: number, (id: string) => unknown][] = [
      [30, (id) => this.submit(id, sessions.sendMessage)],
      [18, (id) => this.submit(id, sessions.queueMessage)],
      [8, (id) => sessions.sendQueuedMessageNow(id, this.queues.get(id)?.()[0]?.id ?? "none")],
      [15, (id) => sessions.patchSessionMetadata(id, { title: `title ${++this.texts}` })],
      [4, (id) => sessions.abortSession(id)],
      [4, (id) => sessions.refreshSession(id)],
      [4, () => sessions.refreshSessions()],
      [3, (id) => account.sessions.get(id).setArchived(!client.session(id)?.archived)],
      [8, () => account.sessions.list().length < MAX_SESSIONS && account.startSession()],
      [1, (id) => sessions.deleteSession(id)],
      [1, (id) => account.fetch(`/v1/sessions/${id}`, { method: "DELETE" })],
    ];
    const weighted = actions.flatMap(([weight, action]) =>
      Array.from({ length: weight }, () => action),
    );
    for (let step = 0; step < STEPS; step += 1) {
      this.showNewSessions();
      const id = random.pick(["sess_none", ...client.state().sessions.keys()]);
      const action = random.pick(weighted);
      yield Promise.allSettled([(async () => action(id))()]);
    }
  }

  showNewSessions(): void {
    for (const id of this.client.state().sessions.keys()) {
      if (this.queues.has(id)) continue;
      this.queues.set(id, this.client.watchQueue(id));
      this.client.sessions.onSessionVisible(id);
      this.client.sessions.listQueuedMessages(id).catch(() => undefined);
    }
  }

  /** Tries once more under the same local id, as the composer does after a failure. */
  private async submit(
    id: string,
    write: (id: string, text: string, options: UserMessageOptions) => Promise<unknown>,
  ) {
    const localId = `local_${++this.texts}`;
    const text = `echo ${localId}`;
    await write(id, text, { localId }).catch(() => write(id, text, { localId }));
    this.accepted.set(text, id);
  }
}

/** All that a screen can show of the account's sessions. */
function viewOf(client: TestClient, queues: Scenario["queues"]) {
  const { sessions, sessionMessages, streamingText } = client.state();
  const entries = [...sessions.values()].map((session) => {
    const {
      id,
      metadata,
      metadataVersion,
      archived,
      active,
      thinking,
      attention,
      lastMessageAt,
      lastMessagePreview,
    } = session;
    const { messages, loadState } = sessionMessages.get(id) ?? {};
    const turn = {
      active,
      thinking,
      attention,
      inFlight: session.turnInFlight,
      stopped: session.lastTurnStopped,
    };
    const queue = queues.get(id)?.();
    return [
      id,
      {
        metadata,
        metadataVersion,
        archived,
        lastMessageAt,
        lastMessagePreview,
        turn,
        messages,
        loadState,
        queue,
      },
    ];
  });
  return {
    sessions: Object.fromEntries(entries),
    transcripts: sessionMessages.size,
    streaming: [...streamingText],
  };
}

test.each(SEEDS)(
  "seed %i converges on what a fresh client reads",
  { timeout: 6 * PATIENCE_MS },
  async (seed) => {
    // Each step skips ahead, so that follow-up loads and reconnects happen many times during a run.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    onTestFinished(() => void vi.useRealTimers());
    const platform = await openPlatform();
    const account = await platform.createAccount();
    for (let count = 0; count < 3; count += 1) await account.startSession();
    const client = await openClient(platform, account);
    const scenario = new Scenario(client, account, seed);

    const faults = injectFaults(platform, seed);
    const running = [];
    for (const step of scenario.steps()) {
      running.push(step);
      await faults.step();
      await vi.advanceTimersByTimeAsync(STEP_MS);
    }
    // Ending on an outage leaves the client behind in a way that only its resync can mend.
    platform.interceptEvents(() => undefined);
    faults.stopRequestFaults();
    await Promise.all(running);
    await account.machine.settled();
    const [doomed] = account.sessions.list();
    if (doomed) account.sessions.delete(doomed.id);
    await account.startSession();
    await eventually(async () => {
      await vi.advanceTimersByTimeAsync(STEP_MS);
      expect(platform.hub.connectionCount()).toBe(1);
    });
    faults.stop();
    await client.idle();
    platform.hub.drop();

    const fresh = createClient(account);
    await fresh.open();
    const freshQueues: Scenario["queues"] = new Map();
    for (const id of fresh.state().sessions.keys()) {
      freshQueues.set(id, fresh.watchQueue(id));
      await Promise.all([fresh.show(id), fresh.sessions.listQueuedMessages(id)]);
    }
    await eventually(() => {
      scenario.showNewSessions();
      expect(viewOf(client, scenario.queues), `seed ${seed}`).toEqual(viewOf(fresh, freshQueues));
    });

    const submitted = [...scenario.queues]
      .flatMap(([id, queue]) => [
        ...client.messages(id).filter(({ kind }) => kind === "user-text"),
        ...queue(),
      ])
      .map(({ text }) => text);
    const expected = [...scenario.accepted]
      .filter(([, id]) => fresh.session(id))
      .map(([text]) => text);
    expect(scenario.accepted.size).toBeGreaterThan(STEPS / 10);
    expect(submitted).toEqual(expect.arrayContaining(expected));
    expect(submitted).toEqual([...new Set(submitted)]);
  },
);
