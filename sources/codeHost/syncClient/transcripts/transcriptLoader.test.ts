/*
 * Drives transcript loading against a scripted server and checks what reaches the store. The tests
 * append rows or change the server's record, call `loadMessages` or `refreshSession`, and compare
 * the transcript, the session's state and the page requests received. `advance` moves the clock
 * over gaps, retry delays and silence limits, while `holdNext` keeps a request open so that
 * something else can happen in mid-load. An unforced load may be answered from what is cached; a
 * forced one asks for the rows after the highest seq read.
 */
import { dismissPersistedZodaPlanReview } from "@zanvo/zoda/store/planReviews";
import { expect, test } from "vitest";
import { seal } from "../testing/scriptedServer";
import {
  advance,
  agentEvent,
  agentText,
  createTestSyncClient,
  holdNextDecryption,
  LOOKUP,
  PAGE,
  SESSION,
  startTestSyncClient,
  userText,
} from "../testing/testSyncClient";

const FORCE = { force: true };

test("a reload reads only newer rows, and an unforced load reads none", async () => {
  const { client, server, texts, transcript, session } = await startTestSyncClient();
  server.append(SESSION, userText("question"));
  await client.loadMessages(SESSION);
  expect(session()).toMatchObject({ thinking: true, turnInFlight: true });
  server.append(SESSION, agentText("answer"));
  await client.loadMessages(SESSION);
  expect(texts()).toEqual(["question"]);
  await client.loadMessages(SESSION, FORCE);
  expect(texts()).toEqual(["question", "answer"]);
  expect(session()).toMatchObject({ thinking: false, lastMessagePreview: "answer" });

  // The next reload finds no new row. `toBe` compares identity, so it must leave the very same
  // array in the store, not an equal copy.
  const messages = transcript()?.messages;
  await client.loadMessages(SESSION, FORCE);
  expect(transcript()?.messages).toBe(messages);
  const cursors = server.received(PAGE).map(({ line }) => /after_seq=(\d+)/.exec(line)?.[1]);
  // Four loads made three requests, as the unforced second one sent none. The cursor starts at 0
  // and follows the highest seq read, 1 after the question and 2 after the answer.
  expect(cursors).toEqual(["0", "1", "2"]);
});

test("forced calls during a load lead to one more load, 800 ms after it", async () => {
  const { client, server } = await startTestSyncClient();
  const first = client.loadMessages(SESSION);
  // These calls settle with the running load and not with the follow-up they ask for. Otherwise
  // the second page would already have been requested at the check below.
  await Promise.all([1, 2, 3].map(() => client.loadMessages(SESSION, FORCE)));
  await advance(799);
  // A forced call in the gap joins the follow-up that is already waiting, which keeps the total at
  // two requests instead of three.
  const duringGap = client.loadMessages(SESSION, FORCE);
  expect(server.received(PAGE)).toHaveLength(1);
  await advance(1);
  await Promise.all([first, duringGap]);
  expect(server.received(PAGE)).toHaveLength(2);
});

test("a failed load shows its error and runs no follow-up", async () => {
  const { client, server, transcript } = await startTestSyncClient();
  server.refuseNext(PAGE, 503);
  const loads = [client.loadMessages(SESSION), client.loadMessages(SESSION, FORCE)];
  for (const load of loads) await expect(load).rejects.toThrow("HTTP 503");
  // One second is longer than the 800 ms gap, so a follow-up would have run by now, but shorter
  // than the 2000 ms before a first retry.
  await advance(1000);
  expect(transcript()?.loadState).toEqual({ status: "error", error: "HTTP 503" });
  expect(server.received(PAGE)).toHaveLength(1);
});

test("a load before the account's key is open completes after the start", async () => {
  const { client, server, texts, transcript } = await createTestSyncClient();
  server.addSession(SESSION);
  server.append(SESSION, agentText("hello"));
  // The promise resolves although nothing could be read yet. The transcript stays at "loading",
  // and the start has to finish the work without another call.
  await client.loadMessages(SESSION);
  expect(transcript()?.loadState.status).toBe("loading");
  await client.start();
  await advance();
  expect(texts()).toEqual(["hello"]);
});

test("leaving during the first load drops it; coming back meanwhile still gets the transcript", async () => {
  const { client, server, texts, transcript } = await startTestSyncClient();
  server.append(SESSION, agentText("hello"));
  const release = server.holdNext(PAGE);
  const dropped = client.loadMessages(SESSION);
  await advance();
  expect(client.leaveSession(SESSION)).toBe(false);
  // The held load was dropped, so its rows may not serve this call. The transcript is still absent
  // when that load ends and appears only after the 800 ms gap, through a follow-up.
  const again = client.loadMessages(SESSION);
  release();
  await advance();
  expect(transcript()).toBeUndefined();
  await advance(800);
  await Promise.all([dropped, again]);
  expect(texts()).toEqual(["hello"]);
});

test("leaving during the first load requests none of the pages that are left", async () => {
  const { client, server } = await startTestSyncClient();
  // 101 rows do not fit on one page, so a load that went on after being dropped would send a
  // second request.
  for (let row = 0; row < 101; row += 1) server.append(SESSION, agentText("hello"));
  const release = server.holdNext(PAGE);
  const dropped = client.loadMessages(SESSION);
  await advance();
  client.leaveSession(SESSION);
  release();
  await dropped;
  expect(server.received(PAGE)).toHaveLength(1);
});

test("a follow-up does not run for a session that was deleted in the gap", async () => {
  const { client, transcript } = await startTestSyncClient();
  void client.loadMessages(SESSION);
  // This resolves with the first load, so the deletion below falls into the gap, when the
  // follow-up is waiting but has not run.
  await client.loadMessages(SESSION, FORCE);
  client.forgetDeletedSession(SESSION);
  await advance(800);
  expect(transcript()).toBeUndefined();
});

test("a transcript that another writer dropped from the store is written again", async () => {
  const { client, server, store, texts } = await startTestSyncClient();
  server.append(SESSION, agentText("hello"));
  await client.loadMessages(SESSION);
  // Archiving goes straight to the store, behind the cache's back. The cache still has its
  // hydration, so an unforced load that asked only `isLoaded` would wrongly leave the store empty.
  store.getSnapshot().setSessionArchived(SESSION, true);
  await client.loadMessages(SESSION);
  expect(texts()).toEqual(["hello"]);
});

test("a dismissed plan review neither asks for attention nor keeps its turn open", async () => {
  const { client, server, store, session } = await startTestSyncClient();
  const review = { t: "tool-call-start", call: "zoda:plan:1", name: "zoda_plan_review", args: {} };
  server.append(SESSION, agentEvent({ t: "turn-start" }));
  server.append(SESSION, agentEvent(review));
  await client.loadMessages(SESSION);
  expect(session()?.attention).toBe("awaiting");
  expect(dismissPersistedZodaPlanReview(store.getSnapshot(), SESSION, review.call)).toBe(true);
  // The usage row gives the reload something new to process, and so a chance to derive the
  // session's state again. The dismissed review must not return with it.
  server.append(SESSION, agentEvent({ t: "usage" }));
  await client.loadMessages(SESSION, FORCE);
  expect(session()).toMatchObject({ attention: null, turnInFlight: false });
  // The dismissal closes only the turn of that review; a later user message opens a turn as usual.
  server.append(SESSION, userText("Plan it again"));
  await client.loadMessages(SESSION, FORCE);
  expect(session()?.turnInFlight).toBe(true);
});

test("an inactive session stays offline and lists the messages that no turn took up", async () => {
  const { client, server, session } = await startTestSyncClient({ active: false });
  server.append(SESSION, userText("anybody there?"));
  await client.loadMessages(SESSION);
  expect(session()).toMatchObject({
    presence: 0,
    turnInFlight: false,
    undelivered: { kind: "resend", messages: [{ text: "anybody there?" }] },
  });
});

test("beyond eight transcripts the least recently used goes, unless it is visible or thinking", async () => {
  const { client, server, store } = await createTestSyncClient();
  const ids = Array.from({ length: 10 }, (_, index) => `sess_${index}`);
  for (const id of ids) server.addSession(id);
  server.append("sess_1", userText("still running"));
  await client.start();
  client.markSessionVisible("sess_0");
  // After the second load of sess_2 the order is 0, 1, 3, 4, 5, 6, 7, 2. Loading sess_8 makes
  // nine: 0 is visible and 1 is thinking, so 3 goes. Loading sess_9 passes over the same two and
  // evicts 4. Without the repeated load, sess_2 would have gone first.
  for (const id of [...ids.slice(0, 8), "sess_2", ...ids.slice(8)]) await client.loadMessages(id);
  const evicted = ids.filter((id) => !store.getSnapshot().sessionMessages.has(id));
  expect(evicted).toEqual(["sess_3", "sess_4"]);
});

test.each([
  { heardAgo: 40_000, expected: { thinking: false, attention: "error" } },
  { heardAgo: 10_000, expected: { thinking: true, attention: null } },
])("a turn without progress for 61 s whose runner was heard $heardAgo ms ago", async (turn) => {
  const { client, server, hub, session } = await startTestSyncClient({ activeAt: 0 });
  server.append(SESSION, userText("question"));
  server.changeSession(SESSION, { activeAt: 1, thinking: true });
  await client.loadMessages(SESSION);
  // The last load comes 61 s after the first in both cases. With 40,000 the runner is heard at 21
  // s and has then been silent for 40 s, which closes the turn; with 10,000 it is heard at 51 s,
  // and the turn stays open.
  await advance(61_000 - turn.heardAgo);
  // The server's clock is far behind ours, which must not make the runner look silent.
  await hub.ephemeral({ type: "activity", id: SESSION, active: true, thinking: true, activeAt: 1 });
  await advance(turn.heardAgo);
  await client.loadMessages(SESSION, FORCE);
  expect(session()).toMatchObject(turn.expected);
});

test.each(["start", "refreshSession"] as const)(
  "a silent turn whose runner only %s shows alive stays open, however the clocks differ",
  async (read) => {
    const { client, server, session } = await startTestSyncClient({ activeAt: 1 });
    server.append(SESSION, userText("question"));
    await client.loadMessages(SESSION);
    // Eight rounds of 15 s make two minutes, twice the time after which a silent turn is closed.
    // The `activeAt` values 2 to 9 are tiny beside any real clock, so it must be their change that
    // counts as a sign of life, not their distance from the local time.
    for (let activeAt = 2; activeAt < 10; activeAt += 1) {
      server.changeSession(SESSION, { activeAt, thinking: true });
      await advance(15_000);
      await client[read](SESSION);
      await client.loadMessages(SESSION, FORCE);
    }
    expect(session()).toMatchObject({ thinking: true, attention: null });
  },
);

test("a shown transcript that was released during a load comes back with the next refresh", async () => {
  const { client, server, texts } = await startTestSyncClient();
  server.append(SESSION, agentText("one"));
  await client.loadMessages(SESSION);
  client.markSessionVisible(SESSION);
  const release = server.holdNext(PAGE);
  void client.loadMessages(SESSION, FORCE);
  await advance();
  // The release abandons the held load and drops the hydration, but the session stays in the
  // visible set. That is how `lagsBehind` can tell the refresh that a shown transcript is neither
  // loaded nor loading.
  client.releaseSession(SESSION);
  await client.refreshSession(SESSION);
  release();
  await advance(1000);
  expect(texts()).toEqual(["one"]);
});

test("a failed reload is retried until it brings the rows", async () => {
  const { client, server, hub, texts, transcript } = await startTestSyncClient();
  await client.loadMessages(SESSION);
  server.append(SESSION, agentText("last words"));
  server.refuseNext(PAGE, 503);
  // 429 is below 500 but still counts as temporary, so the second failure is retried like the
  // first.
  server.refuseNext(PAGE, 429);
  await hub.update({ t: "new-message", sid: SESSION });
  // The delays add up: 2000 ms after the first failure and 5000 ms after the second put the
  // successful read at 7000 ms, one millisecond after this point.
  await advance(6999);
  expect(transcript()?.loadState.status).toBe("error");
  await advance(1);
  expect(texts()).toEqual(["last words"]);
  await advance(600_000);
  // The four are the first load, two refused reads and the one that succeeded. Ten more minutes
  // add none, so success ends the retries.
  expect(server.received(PAGE)).toHaveLength(4);
});

test.each([
  { when: "the server keeps failing", status: 503, retries: 5 },
  { when: "the server refuses for good", status: 404, retries: 0 },
  { when: "the transcript is released", status: 503, end: "releaseSession", retries: 0 },
  { when: "the client stops", status: 503, end: "stop", retries: 0 },
] as const)("a failed reload is retried $retries times when $when", async (run) => {
  const { client, server } = await startTestSyncClient();
  await client.loadMessages(SESSION);
  // Ten refusals outnumber the five retry delays, so no read can succeed by chance. The delays sum
  // to 112 s, well within the ten minutes below.
  for (let count = 0; count < 10; count += 1) server.refuseNext(PAGE, run.status);
  await expect(client.loadMessages(SESSION, FORCE)).rejects.toThrow();
  // Forgets the requests made so far, so that the count below holds retries only and not the
  // failed reload itself.
  server.requests.length = 0;
  if (run.end) client[run.end](SESSION);
  await advance(600_000);
  expect(server.received(PAGE)).toHaveLength(run.retries);
});

test.each([
  ["the page", PAGE],
  ["decryption", null],
  ["a marker lookup", LOOKUP],
])("a session deleted during %s gets no transcript", async (_step, request) => {
  const { client, server, transcript } = await startTestSyncClient();
  server.append(SESSION, userText("question"));
  // A null request stands for the step that sends none: there the decryption is held instead of an
  // answer from the server.
  const release = request ? server.holdNext(request) : holdNextDecryption();
  const load = client.loadMessages(SESSION);
  await advance();
  // Asks for a follow-up during the load. The deletion has to cancel this too, or the transcript
  // would come back after the 800 ms gap.
  void client.loadMessages(SESSION, FORCE);
  client.forgetDeletedSession(SESSION);
  release();
  await advance(1000);
  await load;
  expect(transcript()).toBeUndefined();
});

test("a row that the server repeats under a new seq shows once", async () => {
  const { client, server, texts } = await startTestSyncClient();
  const row = server.append(SESSION, userText("once"));
  await client.loadMessages(SESSION);
  // The copy differs only in its seq. The reload asks for rows after seq 1 and does receive it, so
  // the duplicate has to be recognised by something other than the seq.
  server.session(SESSION).messages.push({ ...row, seq: 2 });
  await client.loadMessages(SESSION, FORCE);
  expect(texts()).toEqual(["once"]);
});

test("leaving keeps a loaded transcript, but no longer protects it from eviction", async () => {
  const { client, server, transcript } = await startTestSyncClient();
  client.markSessionVisible(SESSION);
  await client.loadMessages(SESSION);
  expect(client.leaveSession(SESSION)).toBe(true);
  expect(transcript()).toBeDefined();
  // Eight more sessions make nine transcripts, one beyond the limit. The one left behind is the
  // least recently used and no longer visible, so it is the one to go.
  for (let index = 2; index <= 9; index += 1) {
    server.addSession(`sess_${index}`);
    await client.refreshSession(`sess_${index}`);
    await client.loadMessages(`sess_${index}`);
  }
  expect(transcript()).toBeUndefined();
});

const GATE = { t: "tool-call-start", call: "zoda:bash:1", name: "zoda_permission", args: {} };
/**
 * An open request keeps the turn in flight although the agent is not thinking, so the two flags
 * must not be derived from one another.
 */
const WAITING_TURN = { thinking: false, turnInFlight: true, attention: "awaiting" };

test.each([
  ["an ended turn", { t: "turn-end" }, true, { thinking: false, turnInFlight: false }],
  ["an open gate", GATE, false, WAITING_TURN],
  ["an open gate whose agent already works on", GATE, true, WAITING_TURN],
])(
  "a reload without new rows corrects the record of %s",
  async (_name, last, thinking, expected) => {
    const { client, server, hub, session, transcript } = await startTestSyncClient();
    server.append(SESSION, agentEvent({ t: "turn-start" }));
    server.append(SESSION, agentEvent(last));
    await client.loadMessages(SESSION);
    expect(session()).toMatchObject(expected);
    // These two events overwrite the session's record with values that contradict the transcript.
    // The reload below receives no rows, so it must correct the record from the messages it has
    // kept.
    await hub.update({ t: "update-session", id: SESSION, attention: null });
    await hub.ephemeral({ type: "activity", id: SESSION, active: true, thinking });
    await client.loadMessages(SESSION, FORCE);
    expect(session()).toMatchObject(expected);
    expect(transcript()?.loadState.status).toBe("ready");
  },
);

test("a load that began before the agent asked does not withdraw its request", async () => {
  const { client, server, hub, session } = await startTestSyncClient();
  server.append(SESSION, userText("question"));
  const release = server.holdNext(PAGE);
  const load = client.loadMessages(SESSION);
  await advance();
  // The request arrives by event while the page is held. The load started earlier and finds no
  // request in its rows, but that finding is older than the event and must not override it.
  await hub.update({ t: "update-session", id: SESSION, attention: "awaiting" });
  release();
  await load;
  expect(session()?.attention).toBe("awaiting");
  // This load starts after the event and reads the agent's answer, so its finding is the newer one
  // and clears the request.
  server.append(SESSION, agentText("answer"));
  await client.loadMessages(SESSION, FORCE);
  expect(session()?.attention).toBeNull();
});

test("a silent turn stays open for a minute, and closing it clears its streamed text", async () => {
  const { client, server, hub, store, session } = await startTestSyncClient();
  server.append(SESSION, userText("question"));
  await client.loadMessages(SESSION);
  await hub.ephemeral({ type: "stream", id: SESSION, c: seal({ text: "partial", seq: 1 }) });
  const states = [];
  // The loads happen at 59,999 ms and at exactly 60,000 ms. The first finds no new row and must
  // not start the minute again, or the second would still see an open turn.
  for (const wait of [59_999, 1]) {
    await advance(wait);
    await client.loadMessages(SESSION, FORCE);
    states.push([session()?.thinking, store.getSnapshot().streamingText.has(SESSION)]);
  }
  expect(states).toEqual([
    [true, true],
    [false, false],
  ]);
});

test("a turn that was given up stays closed until its runner or a new message is heard", async () => {
  const { client, server, hub, session } = await startTestSyncClient();
  server.append(SESSION, userText("question"));
  server.changeSession(SESSION, { thinking: true, activeAt: 5 });
  await client.refreshSession(SESSION);
  await client.loadMessages(SESSION);
  await advance(60_000);
  // The server's record still says `thinking: true` with the same `activeAt` of 5. Reading that
  // unchanged value again is no sign of life, however often it happens.
  for (let reads = 0; reads < 3; reads += 1) {
    await client.refreshSession(SESSION);
    await client.loadMessages(SESSION, FORCE);
    expect(session()).toMatchObject({ thinking: false, turnInFlight: false, attention: "error" });
  }
  // A new message reopens the turn and starts a fresh minute, which the next wait uses up.
  server.append(SESSION, userText("Are you there?"));
  await client.loadMessages(SESSION, FORCE);
  expect(session()).toMatchObject({ thinking: true, attention: null });

  await advance(60_000);
  await client.loadMessages(SESSION, FORCE);
  expect(session()?.thinking).toBe(false);
  // The `activeAt` moves from 5 to 6, so this time the runner really has been heard, and the
  // closed turn opens again.
  await hub.ephemeral({ type: "activity", id: SESSION, active: true, thinking: true, activeAt: 6 });
  await client.refreshSession(SESSION);
  expect(session()).toMatchObject({ thinking: true, turnInFlight: true });
});

test("without events, the server's record tells that a runner works on or works again", async () => {
  const { client, server, session } = await startTestSyncClient();
  server.append(SESSION, userText("question"));
  server.changeSession(SESSION, { thinking: true, activeAt: 5 });
  await client.refreshSession(SESSION);
  await client.loadMessages(SESSION);
  // In the first round `activeAt` rises from 5 to 6, so the turn survives its minute. In the
  // second it stays at 6 for another minute, and the turn is closed with an error. The loop never
  // calls `refreshSession`, so the client has to find the new value by itself.
  for (const [activeAt, attention] of [
    [6, null],
    [6, "error"],
  ]) {
    server.changeSession(SESSION, { activeAt });
    await advance(60_000);
    await client.loadMessages(SESSION, FORCE);
    expect(session()).toMatchObject({ thinking: !attention, attention });
  }
  server.changeSession(SESSION, { activeAt: 7 });
  await client.refreshSession(SESSION);
  expect(session()).toMatchObject({ thinking: true, attention: null });
});

test("a first load shows as loading, and a reload as refreshing", async () => {
  const { client, server, transcript } = await startTestSyncClient();
  for (const status of ["loading", "refreshing"]) {
    const load = client.loadMessages(SESSION, FORCE);
    // Checked before the load is awaited, so the state must be set within the call itself. The
    // first round shows "loading" although it is forced: what counts is whether a transcript was
    // loaded before.
    expect(transcript()?.loadState).toEqual({ status, error: null });
    await load;
  }
  server.refuseNext(PAGE, 503);
  await expect(client.loadMessages(SESSION, FORCE)).rejects.toThrow("HTTP 503");
  const retry = client.loadMessages(SESSION, FORCE);
  // The earlier error stays beside "refreshing" until a read succeeds, so it does not vanish
  // merely because a retry has begun.
  expect(transcript()?.loadState).toEqual({ status: "refreshing", error: "HTTP 503" });
  await retry;
  expect(transcript()?.loadState).toEqual({ status: "ready", error: null });
});
