/*
 * Runs the periodic crash checks against a scripted server, with an agent whose only sign of life
 * is the `activeAt` in its server record. No event announces that sign, so the client has to read
 * the session to notice it. The tests follow a silent turn through being given up, being reported
 * and coming back.
 */
import { expect, test, vi } from "vitest";
import { advance, createTestSyncClient, REFRESH, SESSION } from "../testing/testSyncClient";

/**
 * As long as the interval of the checks, so a living agent has a fresh sign for each of them.
 */
const PULSE_MS = 10_000;

/** An agent at work in a session that nobody has opened. Its `activeAt` is the server's time. */
async function openClient(lastSignAgo = 0) {
  const context = await createTestSyncClient();
  const { client, server, deps, session } = context;
  const activeAt = Date.now() - lastSignAgo;
  server.addSession(SESSION, { thinking: true, activeAt, createdAt: activeAt });
  await client.start();
  return {
    ...context,
    // Stays undefined when the session is missing, so a lost session does not pass for a stopped
    // one.
    isRunning: () => session()?.thinking,
    failures: () => deps.deliverSessionNotification.mock.calls.map(([, { title }]) => title),
    withdrawn: () => deps.dismissSessionNotification.mock.calls.map(([, { title }]) => title),
    async live(seconds: number): Promise<void> {
      for (let time = 0; time < seconds * 1000; time += PULSE_MS) {
        server.changeSession(SESSION, { activeAt: Date.now() });
        await advance(PULSE_MS);
      }
    },
  };
}

test("a crash is announced once, within three minutes, until the agent goes on", async () => {
  const { client, isRunning, failures, withdrawn, live } = await openClient();
  await live(600);
  expect([isRunning(), failures()]).toEqual([true, []]);
  // Ten minutes of regular signs caused no alarm; now three minutes of silence must yield exactly
  // one.
  await advance(180_000);
  expect([isRunning(), failures()]).toEqual([false, ["Task failed"]]);
  await advance(600_000);
  await client.start();
  expect([isRunning(), failures(), withdrawn()]).toEqual([false, ["Task failed"], []]);
  await live(10);
  await client.start();
  // Long enough for at least one check, which is what withdraws the notification.
  await advance(15_000);
  expect([isRunning(), withdrawn()]).toEqual([true, ["Task failed"]]);
});

test("an agent that slept with this computer has not crashed", async () => {
  const { isRunning, failures, live } = await openClient();
  await live(60);
  // Moves the clock by an hour without running the timers in between, as happens when a computer
  // sleeps.
  vi.setSystemTime(Date.now() + 3_600_000);
  await advance(45_000);
  expect(isRunning()).toBe(false);
  await live(60);
  expect([isRunning(), failures()]).toEqual([true, []]);
});

test("whoever opens the account does not hear of an agent that died long before", async () => {
  // The last sign is already two minutes old at the start. The turn is still closed, but without a
  // notification.
  const { isRunning, failures } = await openClient(120_000);
  await advance(600_000);
  expect([isRunning(), failures()]).toEqual([false, []]);
});

test("an agent that waits for the user may be silent", async () => {
  const { server, hub, session, failures } = await openClient();
  await hub.update({ t: "update-session", id: SESSION, attention: "awaiting" });
  // The server record has to agree with the event, or the next read would take the mark away.
  server.changeSession(SESSION, { attention: "awaiting" });
  await advance(600_000);
  expect([session()?.attention, failures()]).toEqual(["awaiting", []]);
});

test("an agent is not given up while the server is out of reach", async () => {
  const { server, isRunning, failures, live } = await openClient();
  // More refusals than five minutes of checks can use up, so no read succeeds in that time.
  for (let count = 0; count < 100; count += 1) server.refuseNext(REFRESH, 503);
  await advance(300_000);
  expect([isRunning(), failures()]).toEqual([true, []]);
  // Five minutes hold 30 checks, so the limit allows fewer than two requests per check on average.
  expect(server.received(REFRESH).length).toBeLessThan(60);
  await live(60);
  expect(isRunning()).toBe(true);
});

test.each(["closed", "replaced"])("nobody looks for an account that was %s", async (change) => {
  const { server, owner, clearAccount } = await openClient();
  if (change === "closed") clearAccount();
  else owner.serverUrl = "https://other.example";
  // Drops the requests made while starting, so whatever is recorded from here on was caused by the
  // checks.
  server.requests.length = 0;
  await advance(600_000);
  expect(server.requests).toEqual([]);
});
