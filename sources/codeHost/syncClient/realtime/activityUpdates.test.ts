/*
 * Plays hub events and scripted server replies to a test client, then checks what they leave in
 * the store, in the transcript and in the registered handlers. Several tests begin with
 * `runningSession`, which opens a turn at time 1000 and returns senders for further events. Time
 * moves through `advance`, so a held heartbeat can be looked at just before and just after its
 * write. Where a server row changes without a hub event, the client can learn of it only by
 * reading again.
 */
import { NO_OPEN_TURN } from "@zanvo/zoda/projection/turns/turnState";
import { expect, onTestFinished, test, vi } from "vitest";
import { seal } from "../testing/scriptedServer";
import {
  advance,
  agentText,
  PAGE,
  SESSION,
  startTestSyncClient,
  userText,
} from "../testing/testSyncClient";
import { onStandaloneSyncFileSystemChange, onStandaloneSyncPtyEvent } from "./standaloneSyncEvents";

/**
 * The turn starts at 1000 and streamed events default to time 2000, so they count as part of it. A
 * test that needs an event from before the turn has to pass an earlier time itself.
 */
async function runningSession() {
  const test = await startTestSyncClient();
  // `fields` is spread last, so a test can turn the default `active: true` into `active: false`.
  const activity = (fields: object) =>
    test.hub.ephemeral({ type: "activity", id: SESSION, active: true, ...fields });
  const stream = (payload: object, t = 2000) =>
    test.hub.ephemeral({ type: "stream", id: SESSION, c: seal(payload), t });
  await activity({ thinking: true, activeAt: 1000 });
  const streamed = () => test.store.getSnapshot().streamingText.get(SESSION);
  return { ...test, activity, stream, streamed };
}

// The heartbeat of 2000 sets the 8-second timer. The one of 3000 comes 7999 ms later and replaces
// the held patch without restarting the timer, so 1 ms later a single write carries 3000.
test("unchanged heartbeats reach the store as one write after 8 seconds", async () => {
  const { store, activity, session } = await runningSession();
  const listener = vi.fn();
  store.subscribe(listener);
  await activity({ thinking: true, activeAt: 2000 });
  await advance(7999);
  await activity({ thinking: true, activeAt: 3000 });
  expect(listener).not.toHaveBeenCalled();
  await advance(1);
  expect(listener).toHaveBeenCalledTimes(1);
  expect(session()?.activeAt).toBe(3000);
});

// The repeated thinking event is only held, while the offline event is written at once and
// discards it. The two page requests are the first load and the forced reload.
test("only going offline ends the turn, and it reloads a loaded transcript", async () => {
  const { client, server, activity, stream, streamed, session } = await runningSession();
  await client.loadMessages(SESSION);
  await stream({ text: "partial", seq: 1 });
  await activity({ thinking: true });
  await activity({ active: false });
  // Waits a whole heartbeat interval, so a held heartbeat that had survived would bring the
  // session back online here.
  await advance(8000);
  expect(session()).toMatchObject({ turnInFlight: false, presence: 0, runnerAttached: false });
  expect(streamed()).toBeUndefined();
  expect(server.received(PAGE)).toHaveLength(2);
});

// No transcript is loaded in the first half, so the runner's word alone closes the turn. In the
// second half the loaded question has no answer, and the turn stays in flight although `thinking`
// is false.
test("a runner that stops thinking ends its turn, unless the transcript shows it as open", async () => {
  const { client, server, activity, session } = await runningSession();
  await activity({ thinking: false });
  expect(session()).toMatchObject({ thinking: false, turnInFlight: false });

  server.append(SESSION, userText("question"));
  await client.loadMessages(SESSION);
  await activity({ thinking: true });
  await activity({ thinking: false });
  expect(session()).toMatchObject({ turnInFlight: true });
});

test("a runner that works again after its turn was given up has not failed", async () => {
  const { store, activity, session } = await runningSession();
  // Writes straight to the store to get a closed turn with an error mark, a state that the events
  // of this test would not produce by themselves.
  store.getSnapshot().applySessions([{ id: SESSION, ...NO_OPEN_TURN, attention: "error" }]);
  // An idle sign leaves the error in place. Only a thinking runner without an open turn clears it.
  await activity({ thinking: false });
  expect(session()?.attention).toBe("error");
  await activity({ thinking: true });
  expect(session()).toMatchObject({ thinking: true, attention: null });
});

test("machine activity is written at once only when it changes", async () => {
  const { store, hub } = await startTestSyncClient();
  store.getSnapshot().applyMachines([{ id: "m" }]);
  const written = [];
  // The index serves as `activeAt`. Event 0 is written, event 1 repeats the same state within 8
  // seconds and is dropped, and event 2 changes `active`, which gives 0, 0, 2.
  for (const [activeAt, active] of [true, true, false].entries()) {
    await hub.ephemeral({ type: "machine-activity", id: "m", active, activeAt });
    written.push(store.getSnapshot().machines.get("m")?.activeAt);
  }
  expect(written).toEqual([0, 0, 2]);
});

test("a late stream event does not replace a newer one that is still held back", async () => {
  const { stream, streamed } = await runningSession();
  // Number 5 arrives after 7 while 7 is still waiting to be shown. The comparison must therefore
  // be with the newest text received, not with the text in the store.
  for (const seq of [1, 7, 5]) await stream({ text: `text ${seq}`, seq, turn: "t1" });
  await advance(80);
  expect(streamed()?.text).toBe("text 7");
});

// Turn t2 starts again at 0 and still replaces number 9 of t1. The last event has the higher
// number 10, but belongs to t1 and is dated 2500, before the 3000 of t2. The model is null because
// t2 named none, so nothing may be carried over from t1.
test("a new turn may restart its count, and the old turn's late text stays out", async () => {
  const { stream, streamed } = await runningSession();
  await stream({ text: "old", seq: 9, turn: "t1", model: "m1" });
  await stream({ text: "new", seq: 0, turn: "t2" }, 3000);
  await stream({ text: "old again", seq: 10, turn: "t1" }, 2500);
  expect(streamed()).toMatchObject({ text: "new", model: null });
});

// Each row breaks one rule: a time 1 ms before the turn's start at 1000, a negative count, a
// `thinking` that is no boolean, a count given as a string, and a missing text.
test.each([
  [{ text: "before the turn", seq: 1 }, 999],
  [{ text: "x", seq: -1 }, 2000],
  [{ text: "x", seq: 1, thinking: "yes" }, 2000],
  [{ text: "x", seq: "1" }, 2000],
  [{ seq: 1 }, 2000],
])("the stream event %j at %i is dropped", async (payload, time) => {
  const { stream, streamed } = await runningSession();
  await stream(payload, time);
  expect(streamed()).toBeUndefined();
});

test("the first text after a send shows although the device's clock is ahead", async () => {
  const { client, server, hub, store } = await startTestSyncClient();
  // With the transcript read held, the text has to show on the strength of the send alone.
  server.holdNext(PAGE);
  // The server dates the message 1000 and the text 1500. Measured against a device clock that is
  // ahead, 1500 would seem to lie before the turn.
  server.next(/^POST/, () => ({ messages: [{ id: "msg_1", seq: 1, createdAt: 1000 }] }));
  await client.sendMessage(SESSION, "hello");
  await hub.ephemeral({ type: "stream", id: SESSION, c: seal({ text: "Hi", seq: 0 }), t: 1500 });
  expect(store.getSnapshot().streamingText.get(SESSION)?.text).toBe("Hi");
});

test("file and terminal events reach every handler, past one that throws", async () => {
  const { hub, deps } = await startTestSyncClient();
  const events: unknown[] = [];
  const failure = new Error("A screen failed.");
  // Each subscription returns its own removal, which is handed to `onTestFinished` so that no
  // handler lives on into another test.
  onTestFinished(
    onStandaloneSyncPtyEvent(() => {
      throw failure;
    }),
  );
  onTestFinished(onStandaloneSyncPtyEvent((event) => events.push(event)));
  onTestFinished(onStandaloneSyncFileSystemChange((event) => events.push(event)));
  // Events may come with other field names: `kind`, `ptyId` and `at` arrive as `event`,
  // `terminalId` and `t`. A null `exitZoda` is kept, while `signal` is left out.
  await hub.ephemeral({ type: "pty", kind: "exit", ptyId: "p", exitZoda: null, signal: "", at: 5 });
  await hub.ephemeral({ type: "pty", event: "resize", terminalId: "p" });
  await hub.ephemeral({ type: "fs", event: "rename", fullPath: "/b", oldPath: "/a", t: 6 });
  await hub.ephemeral({ type: "fs", action: "write", path: "" });
  // The resize and write events reach no handler, which is also why the throwing handler is
  // reported just once.
  expect(events).toEqual([
    { type: "pty", event: "exit", terminalId: "p", exitZoda: null, t: 5 },
    { type: "fs", action: "rename", path: "/b", oldPath: "/a", t: 6 },
  ]);
  expect(deps.onError.mock.calls).toEqual([["Failed to apply PTY event update.", failure]]);
});

test("a runner that stops thinking brings its last rows, and later streamed text stays out", async () => {
  const { client, server, activity, stream, streamed, texts } = await runningSession();
  server.append(SESSION, userText("question"));
  await client.loadMessages(SESSION);
  await stream({ text: "answ", seq: 1 });
  // No hub event announces this row, so only the reload set off by the end of thinking can bring
  // it in.
  server.append(SESSION, agentText("answer"));
  await activity({ thinking: false });
  await stream({ text: "answe", seq: 2 });
  expect(texts()).toEqual(["question", "answer"]);
  expect(streamed()).toBeUndefined();
});

test("a heartbeat that was held back does not undo a turn that began since", async () => {
  const { client, server, hub, session } = await startTestSyncClient();
  // Without `thinking`, this heartbeat describes an idle session. Written unchanged 8 seconds
  // later, it would close the turn that the send opens in the meantime.
  await hub.ephemeral({ type: "activity", id: SESSION, active: true, activeAt: 5 });
  server.holdNext(PAGE);
  await client.sendMessage(SESSION, "hello");
  await advance(8000);
  expect(session()).toMatchObject({ thinking: true, turnInFlight: true });
});

test("a heartbeat that was held back does not revive a session that a list shows offline", async () => {
  const { client, server, hub, session } = await startTestSyncClient();
  await hub.ephemeral({ type: "activity", id: SESSION, active: true });
  // The held heartbeat still says active when the list reports the session offline. The flush has
  // to look at the current session and skip it.
  server.changeSession(SESSION, { active: false });
  await client.start();
  await advance(8000);
  expect(session()?.active).toBe(false);
});

test("going offline lists the message that no turn took up, even when the reload hangs", async () => {
  const { client, server, activity, session } = await runningSession();
  server.append(SESSION, userText("question"));
  await client.loadMessages(SESSION);
  expect(session()?.undelivered).toBeUndefined();
  // The forced reload never gets its page, so the undelivered message must be worked out from the
  // rows already loaded.
  server.holdNext(PAGE);
  await activity({ active: false });
  expect(session()?.undelivered).toMatchObject({ messages: [{ text: "question" }] });
});
