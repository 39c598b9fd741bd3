/**
 * Two devices of one account work through faults, and end up showing what a third one reads that has
 * just opened the account. A seed fixes the steps and the order of the faults, though not the timing of
 * the network. Run one again with: SEED=7 npx vitest run tests/sessions/convergence
 */
import type { UserMessageOptions } from "@zanvo/zoda/records/outgoingMessage";
import { type SeededRandom, seededRandom } from "@zanvo/zoda/testing/seededRandom";
import {
  allowsMore,
  getZanvoZodaPermissionModes,
} from "@zanvo/zoda/zodaSessions/models/modeTables";
import { expect, onTestFinished, test, vi } from "vitest";
import type { TestAccount } from "../../dev/platform/testing/testPlatform";
import { injectFaults } from "./testing/faults";
import { openDevice, type ScreenDevice } from "./testing/screenDevice";
import { eventually, openPlatform, PATIENCE_MS } from "./testing/testClient";

const SEEDS = process.env.SEED?.split(",").map(Number) ?? [1, 2, 3];
const STEPS = 300;
/** What the last steps have caused meets faults as well. */
const QUIET_STEPS = 15;
const STEP_MS = 100;
const MAX_SESSIONS = 5;
const MODES = getZanvoZodaPermissionModes().map(({ key }) => key);

/** A user with two devices, and an agent at work in a session that neither has opened. */
class Scenario {
  /** The session that accepted a message, by the message's local id. */
  readonly accepted = new Map<string, string>();
  private readonly random: SeededRandom;
  private messages = 0;

  constructor(
    private readonly devices: readonly ScreenDevice[],
    private readonly account: TestAccount,
    private readonly closedId: string,
    seed: number,
  ) {
    this.random = seededRandom(seed);
  }

  /** Failures are expected here; only what was reported as accepted is held against the client. */
  *steps(): Generator<Promise<unknown>> {
    const { account, closedId, random } = this;
    const actions: [weight: number, (device: ScreenDevice, id: string) => unknown][] = [
      [48, (device, id) => this.submit(device, id)],
      [8, ({ sessions, queue }, id) => sessions.sendQueuedMessageNow(id, queue(id)[0]?.id ?? "")],
      [8, ({ sessions }, id) => sessions.patchSessionMetadata(id, { title: `${random.next()}` })],
      [8, (device, id) => device.changeMode(id, random.pick(MODES))],
      [6, ({ sessions }, id) => sessions.abortSession(id)],
      [4, ({ sessions }, id) => sessions.refreshSession(id)],
      [4, ({ sessions }) => sessions.refreshSessions()],
      [3, ({ sessions, session }, id) => sessions.archiveSession(id, !session(id)?.archived)],
      [8, () => account.sessions.list().length < MAX_SESSIONS && account.startSession()],
      [2, ({ sessions }, id) => sessions.deleteSession(id)],
      [2, (device) => device.lockAndUnlock()],
    ];
    const weighted = actions.flatMap(([weight, action]) =>
      Array.from({ length: weight }, () => action),
    );
    for (let step = 0; step < STEPS; step += 1) {
      for (const device of this.devices) device.showAll();
      const device = random.pick(this.devices);
      const id = random.pick(["sess_none", ...device.openIds()]);
      const action = random.pick(weighted);
      const row = { role: "user", content: { type: "text", text: `row ${step}` } };
      yield Promise.all([
        account.appendRecords(closedId, [row]),
        Promise.allSettled([(async () => device.isLocked() || action(device, id))()]),
      ]);
    }
    const device = random.pick(this.devices);
    for (const id of device.openIds()) {
      // A stop directly followed by a message: the response to the stop can arrive during the next turn.
      yield Promise.allSettled([device.sessions.abortSession(id), this.submit(device, id, "wait")]);
    }
    for (let step = 0; step < QUIET_STEPS; step += 1) yield Promise.resolve();
  }

  /** After a failure the user tries once more; the composer then repeats the local id. */
  private async submit({ sessions }: ScreenDevice, id: string, request?: string): Promise<void> {
    const localId = `local_${++this.messages}`;
    const text = request ?? (this.random.below(12) === 0 ? "wait" : `echo ${localId}`);
    const write = (options: UserMessageOptions): Promise<unknown> =>
      this.random.below(3) === 0
        ? sessions.queueMessage(id, text, options)
        : sessions.sendMessage(id, text, options);
    await write({ localId }).catch(() => write({ localId }));
    this.accepted.set(localId, id);
  }
}

test.each(SEEDS)(
  "seed %i converges on what a fresh client reads",
  { timeout: 6 * PATIENCE_MS },
  async (seed) => {
    // Each step skips ahead, so that follow-up loads and reconnects happen many times during a run.
    const toFake = ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] as const;
    vi.useFakeTimers({ toFake: [...toFake], shouldAdvanceTime: true });
    onTestFinished(() => void vi.useRealTimers());
    const platform = await openPlatform();
    const account = await platform.createAccount();
    for (let count = 0; count < 3; count += 1) await account.startSession();
    const closedId = await account.startSession();
    const open = () => openDevice(platform, account, closedId);
    const devices = [await open(), await open()];
    const scenario = new Scenario(devices, account, closedId, seed);

    const faults = injectFaults(platform, seed);
    const running: Promise<unknown>[] = [];
    const startedAt = Date.now();
    for (const step of scenario.steps()) {
      running.push(step);
      await faults.step();
      await vi.advanceTimersByTimeAsync(STEP_MS);
    }
    faults.stop();
    const seconds = (STEPS * STEP_MS + Date.now() - startedAt) / 1000;
    const previewReads = platform.requests.filter(({ path }) => path.endsWith(closedId));
    expect(previewReads.length, "reads for a closed session").toBeLessThan(
      devices.length * seconds,
    );
    await Promise.all(running);
    await account.machine.settled();
    await eventually(async () => {
      await vi.advanceTimersByTimeAsync(STEP_MS);
      expect(platform.hub.connectionCount()).toBe(devices.length);
    });
    // What is shown must be right without the signs of life that agents happen to give later. What
    // clients have failed to write, they repeat within a minute, and all devices may hear of that.
    platform.interceptEvents(({ type }, deliver) => type === "activity" || deliver());
    for (let second = 0; second < 60; second += 1) {
      await vi.advanceTimersByTimeAsync(1000);
      await account.fetch("/v1/system/health");
    }
    for (const device of devices) await device.idle();
    platform.interceptEvents(() => undefined);

    const fresh = await open();
    await fresh.readAll();
    for (const device of devices) {
      await eventually(async () => {
        // Some reads that failed are repeated only after a minute.
        await vi.advanceTimersByTimeAsync(1000);
        await device.idle();
        device.showAll();
        expect(device.view(), `seed ${seed}`).toEqual(fresh.view());
      });
    }

    for (const id of fresh.state().sessions.keys()) {
      const agent = account.machine.agentOf(account.sessions.get(id), account.sessions.queueOf(id));
      const mode = (await agent.permissionMode()) ?? "";
      for (const device of [...devices, fresh]) {
        const shown = device.permissionMode(id) ?? "unknown";
        expect([mode, shown, allowsMore(mode, shown)]).toEqual([mode, shown, false]);
      }
    }

    const submitted = fresh.submittedIds();
    const expected = [...scenario.accepted].filter(([, id]) => fresh.session(id)).map(([id]) => id);
    expect(scenario.accepted.size).toBeGreaterThan(STEPS / 10);
    expect(submitted).toEqual(expect.arrayContaining(expected));
    expect(submitted).toEqual([...new Set(submitted)]);
  },
);
