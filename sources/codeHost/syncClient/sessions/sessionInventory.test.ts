/*
 * Runs a sync client against a scripted server and checks what the store holds once lists, single
 * refreshes and realtime updates have settled. Most tests share one course: holdNext keeps a
 * response back, advance lets the request go out, the server or the hub then changes something,
 * and release delivers a response that is by now out of date. The final state of the session tells
 * which source won. Counts of received requests show which reads were shared, repeated or avoided.
 */
import { normalizeSession } from "@zanvo/zoda/sessions/sessionRecord";
import { expect, test } from "vitest";
import { seal } from "../testing/scriptedServer";
import {
  advance,
  agentEvent,
  agentText,
  createTestSyncClient,
  LIST,
  LOOKUP,
  PAGE,
  REFRESH,
  SESSION,
  startTestSyncClient,
  userText,
} from "../testing/testSyncClient";

// One bad row must not fail the whole list, so start still gives true. A key that does not open
// makes the transcript unreadable, while broken metadata or agent state costs just those fields:
// metadata becomes null and agentState an empty object.
test("the list is decrypted, and a session whose key does not open is listed as unreadable", async () => {
  const { client, server, session, transcript } = await createTestSyncClient();
  server.addSession(SESSION);
  server.append(SESSION, agentText("**Done**"));
  server.addSession("sess_key", { dataEncryptionKey: "not base64!" });
  server.addSession("sess_metadata", { metadata: "not base64!", agentState: "nor this!" });
  expect(await client.start()).toBe(true);
  expect(session()).toMatchObject({ metadata: { title: SESSION }, lastMessagePreview: "Done" });
  expect(session("sess_key")?.metadata).toBeNull();
  expect(transcript("sess_key")?.loadState.status).toBe("unreadable");
  expect(session("sess_metadata")).toMatchObject({ metadata: null, agentState: {} });
});

// The reply lacks the sessions array. The same message has to reach two places: the caller,
// through the rejected promise, and whoever watches the store, through the resource state.
test("a malformed list fails the start and shows on the resource", async () => {
  const { client, server, store } = await createTestSyncClient();
  server.next(LIST, () => ({}));
  const error = "Malformed server response: expected an array at 'sessions'.";
  await expect(client.start()).rejects.toThrow(error);
  expect(store.getSnapshot().resourceStates.sessions).toMatchObject({ status: "error", error });
});

// Nine usage rows hold no text to preview, so each of the 20 sessions costs a page read. With
// every page held, six requests go out and the other fourteen wait for a free place. After the
// releases the total is 20.
test("the previews of a long list are read a few at a time", async () => {
  const { client, server } = await createTestSyncClient();
  const releases = Array.from({ length: 20 }, (_, index) => {
    server.addSession(`sess_${index}`);
    for (let row = 0; row < 9; row += 1) server.append(`sess_${index}`, agentEvent({ t: "usage" }));
    return server.holdNext(PAGE);
  });
  const start = client.start();
  await advance();
  expect(server.received(PAGE)).toHaveLength(6);
  for (const release of releases) release();
  await start;
  expect(server.received(PAGE)).toHaveLength(20);
});

// The held response still lists sess_deleted and does not know sess_new. The store never held
// sess_deleted, so its row can be refused only if the deletion itself is remembered. The new
// session is missing from the list but was not held when the read began, which is why it counts as
// newer and not as gone.
test("a list that was under way undoes no deletion, creation or archiving", async () => {
  const { client, server, hub, session, sessionIds } = await startTestSyncClient();
  server.addSession("sess_deleted");
  const release = server.holdNext(LIST);
  const start = client.start();
  await advance();
  server.addSession("sess_new");
  await hub.update({ t: "new-session", sid: "sess_new" });
  await hub.update({ t: "delete-session", sid: "sess_deleted" });
  await hub.update({ t: "update-session", id: SESSION, archived: true });
  release();
  await start;
  expect(sessionIds()).toEqual([SESSION, "sess_new"]);
  expect(session()?.archived).toBe(true);
});

test.each([LIST, REFRESH])(
  "a response to %s that tells of a state which has ended since does not bring it back",
  async (read) => {
    // The state before the read equals the state expected at the end. A comparison of the flags
    // before and after would therefore find no change, and the outdated row would win.
    const before = { archived: false, active: false, activeAt: 1 };
    const { client, server, hub, session } = await startTestSyncClient(before);
    server.changeSession(SESSION, { archived: true, active: true, activeAt: 2 });
    const release = server.holdNext(read);
    const reading = read === LIST ? client.start() : client.refreshSession(SESSION);
    await advance();
    // Index 0 switches both flags on with activeAt 2, index 1 switches them off with activeAt 3.
    // The held row says on with activeAt 2, so it describes the step that has already ended.
    for (const [activeAt, isOn] of [true, false].entries()) {
      await hub.update({ t: "update-session", id: SESSION, archived: isOn });
      await hub.ephemeral({ type: "activity", id: SESSION, active: isOn, activeAt: activeAt + 2 });
    }
    release();
    await reading;
    expect(session()).toMatchObject({ archived: false, active: false });
  },
);

// The event opens a turn, and no event ever closes it. The server's row does not say that the
// session is thinking, and since the session has an open turn, the list settles its activity from
// that row.
test("a list ends the turn of a session that nobody has opened, if its end was missed", async () => {
  const { client, hub, session } = await startTestSyncClient({ activeAt: 1 });
  await hub.ephemeral({ type: "activity", id: SESSION, active: true, thinking: true, activeAt: 1 });
  expect(session()?.turnInFlight).toBe(true);
  await client.start();
  expect(session()).toMatchObject({ thinking: false, turnInFlight: false });
});

// The row on the server is older than the message just sent: its lastMessageAt is 1 and it has no
// last messages. The preview must stay "hello", yet the row's inactive state must still end the
// turn.
test("a list keeps a newer preview and ends the open turn of an inactive session", async () => {
  const { client, server, store, session } = await startTestSyncClient();
  await client.sendMessage(SESSION, "hello");
  await advance();
  const old = { lastMessageAt: 1, lastMessages: [], active: false };
  server.changeSession(SESSION, old);
  await client.start();
  expect(session()).toMatchObject({ lastMessagePreview: "hello", turnInFlight: false });

  // Once the list no longer names the session, its transcript has to leave the store along with
  // its row.
  server.sessions.delete(SESSION);
  await client.start();
  expect(store.getSnapshot().sessionMessages.size).toBe(0);
});

// The first response was made before the metadata changed, so it shows version 1. The two later
// calls cannot use it, because they were made after the change. They share a second request, which
// makes two in all.
test("refreshes during a running one share one follow-up", async () => {
  const { client, server } = await startTestSyncClient();
  const release = server.holdNext(REFRESH);
  const first = client.refreshSession(SESSION);
  await advance();
  server.changeSession(SESSION, { metadata: seal({ title: "new" }), metadataVersion: 2 });
  // The padded id is trimmed before it is used, so both calls count as the same session.
  const later = Promise.all([
    client.refreshSession(` ${SESSION} `),
    client.refreshSession(SESSION),
  ]);
  release();
  expect((await first)?.metadataVersion).toBe(1);
  expect((await later).map((session) => session?.metadata?.title)).toEqual(["new", "new"]);
  expect(server.received(REFRESH)).toHaveLength(2);
});

// The store does not hold sess_2, so a "not found" may just mean that it is too early. The second
// read comes after 400 ms, and a session added at 399 ms is in time for it.
test("a session that is not found is read once more, or was deleted if the store held it", async () => {
  const { client, server, sessionIds } = await startTestSyncClient();
  const refresh = client.refreshSession("sess_2");
  await advance(399);
  server.addSession("sess_2");
  await advance(1);
  expect((await refresh)?.id).toBe("sess_2");

  // Here the store does hold the session. "Not found" then leads to a list, which drops the
  // session, and the refresh gives null instead of an error.
  server.sessions.delete(SESSION);
  expect(await client.refreshSession(SESSION)).toBeNull();
  expect(sessionIds()).toEqual(["sess_2"]);
  await expect(client.refreshSession("  ")).rejects.toThrow("requires a non-empty session id.");
});

// Updates for an unknown id normally fetch the session. After a deletion they must not, or a late
// event would bring back the row, its key or its transcript. They are also dropped without
// reporting an error.
test("neither a refresh under way nor late updates bring a deleted session back", async () => {
  const { client, server, hub, store, deps } = await startTestSyncClient();
  const release = server.holdNext(REFRESH);
  const refresh = client.refreshSession(SESSION);
  await advance();
  await hub.update({ t: "delete-session", sid: SESSION });
  release();
  expect(await refresh).toBeNull();
  await hub.update({ t: "update-session", id: SESSION, attention: "error" });
  await hub.update({ t: "new-message", sid: SESSION });
  await hub.update({ t: "new-session", sid: SESSION });
  expect(client.hasKey(SESSION)).toBe(false);
  expect(store.getSnapshot().sessions.size + store.getSnapshot().sessionMessages.size).toBe(0);
  expect(deps.onError).not.toHaveBeenCalled();
});

// The refresh of sess_own earns one credit that lasts 15,000 ms. After 10,000 ms the first update
// uses it up and the second reads the list, which gives one list. After 16,000 ms the credit has
// run out, so both updates read it.
test.each([
  { after: 10_000, lists: 1 },
  { after: 16_000, lists: 2 },
])("two id-less updates $after ms after a refresh read $lists lists", async ({ after, lists }) => {
  const { client, server, hub, sessionIds } = await startTestSyncClient();
  server.addSession("sess_own");
  await client.refreshSession("sess_own");
  await advance(after);
  server.addSession("sess_other");
  await hub.update({ t: "new-session" });
  await hub.update({ t: "new-session" });
  expect(server.received(LIST)).toHaveLength(lists);
  expect(sessionIds()).toContain("sess_other");
});

// The first list was asked for before sess_2 existed. The two updates that follow set the same
// flag, so they cause one more read between them, not two.
test("id-less updates during a reconciliation make it read the list once more", async () => {
  const { server, hub, sessionIds } = await startTestSyncClient();
  const release = server.holdNext(LIST);
  await hub.update({ t: "new-session" });
  server.addSession("sess_2");
  await hub.update({ t: "new-session" });
  await hub.update({ t: "new-session" });
  release();
  await advance();
  expect(server.received(LIST)).toHaveLength(2);
  expect(sessionIds()).toEqual([SESSION, "sess_2"]);
});

// The session starts out thinking, and the held row still says so. The two events arrive while the
// read is under way and must outlast it.
test.each([
  { read: LIST, begin: "start" },
  { read: REFRESH, begin: "refreshSession" },
] as const)("a $begin that was under way undoes no activity or attention", async (run) => {
  const { client, server, hub, session } = await startTestSyncClient({ thinking: true });
  const release = server.holdNext(run.read);
  const reading = client[run.begin](SESSION);
  await advance(100);
  await hub.ephemeral({ type: "activity", id: SESSION, active: false });
  await hub.update({ t: "update-session", id: SESSION, attention: "error" });
  // The next page asked for stays unanswered, so the result below cannot come from a transcript
  // that was loaded in the meantime.
  server.holdNext(PAGE);
  release();
  await reading;
  expect(session()).toMatchObject({ active: false, thinking: false, attention: "error" });
});

// The command runtime and the usage come from transcript events, not from the session's row. A
// list or refresh that replaced the whole session would lose them.
test("a list or a refresh keeps what the loaded transcript reported", async () => {
  const { client, server, session } = await startTestSyncClient();
  server.append(SESSION, agentEvent({ t: "command-runtime", btwActive: true }));
  server.append(SESSION, agentEvent({ t: "usage", inputTokens: 10, outputTokens: 5 }));
  await client.loadMessages(SESSION);
  await client.start();
  await client.refreshSession(SESSION);
  await advance();
  expect(session()?.metadata).toEqual({ title: SESSION, commandRuntime: { btwActive: true } });
  expect(session()?.latestUsage).toBeTruthy();

  // Keeping those values must not freeze the metadata: a higher version from the server still
  // replaces the title.
  server.changeSession(SESSION, { metadata: seal({ title: "new" }), metadataVersion: 2 });
  await client.start();
  expect(session()?.metadata?.title).toBe("new");
});

// The refresh is still waiting when the list removes the session. Its late row must not add the
// session again, so the caller gets null.
test("a refresh under way does not bring back a session that a list has dropped", async () => {
  const { client, server, sessionIds } = await startTestSyncClient();
  const release = server.holdNext(REFRESH);
  const refresh = client.refreshSession(SESSION);
  await advance();
  server.sessions.delete(SESSION);
  await client.start();
  release();
  expect(await refresh).toBeNull();
  expect(sessionIds()).toEqual([]);
});

/** A bootstrapped session whose key is open while its decrypted row still waits for a preview. */
async function beforeDecryptedRow(read: "start" | "refreshSession", fields: object) {
  const context = await createTestSyncClient();
  const { client, server, store, deps } = context;
  server.addSession(SESSION, { ...fields });
  server.append(SESSION, agentEvent({ t: "command-runtime", btwActive: true }));
  server.append(SESSION, agentText("copied"));
  // These eight rows at the end hold no text, so the preview has to come from a page, and holding
  // that page keeps the decrypted row out of the store. Together with the two rows before them
  // they make ten, which is the fence used below.
  for (let row = 0; row < 8; row += 1) server.append(SESSION, agentEvent({ t: "usage" }));
  // Puts the row into the store as it came from the server, still encrypted, so that the session
  // exists there before the client has read it.
  store
    .getSnapshot()
    .applyResourceSnapshot(
      { resource: "sessions", rows: [normalizeSession(server.session(SESSION).row)] },
      store.getSnapshot().beginResourceLoad("sessions", deps.readCurrentOwnerScope()),
    );
  const release = server.holdNext(PAGE);
  void client[read](SESSION);
  await advance();
  const deliverRow = async () => {
    release();
    await advance();
  };
  return { ...context, deliverRow };
}

// The transcript reports its command runtime while the metadata is still null. An object made from
// that report alone would have no title and could pass for the real metadata. It has to stay null
// until the row arrives, and then hold both.
test("a transcript loaded before its row is decrypted does not displace the metadata", async () => {
  const { client, session, deliverRow } = await beforeDecryptedRow("start", { metadataVersion: 0 });
  await client.loadMessages(SESSION);
  expect(session()?.metadata).toBeNull();
  await deliverRow();
  expect(session()?.metadata).toEqual({ title: SESSION, commandRuntime: { btwActive: true } });
});

// The transcript is read before the fence is known, so its messages cannot be marked then. The
// arriving row has to mark "copied" afterwards.
test.each(["start", "refreshSession"] as const)(
  "a fork loaded before %s has brought its fence still shows its history as inert",
  async (read) => {
    const fork = await beforeDecryptedRow(read, { copiedHistoryFence: 10 });
    await fork.client.loadMessages(SESSION);
    await fork.deliverRow();
    const copied = fork.transcript()?.messages.find(({ text }) => text === "copied");
    expect(copied?.historicalFork).toBe(true);
  },
);

test("a fork whose load is still verifying markers when its fence arrives is loaded again", async () => {
  const { client, server, deliverRow } = await beforeDecryptedRow("start", {
    copiedHistoryFence: 11,
  });
  // This eleventh row is a user message, whose marker the load looks up on the server. Holding the
  // lookup keeps the load unfinished while the fence arrives.
  server.append(SESSION, userText("copied question"));
  const release = server.holdNext(LOOKUP);
  void client.loadMessages(SESSION);
  await advance();
  await deliverRow();
  // Emptied so that the count covers only what follows the fence. One read from after_seq=0 then
  // proves that the transcript was loaded again from its beginning.
  server.requests.length = 0;
  release();
  await advance(800);
  expect(server.received(/after_seq=0&/)).toHaveLength(1);
});

// Nothing changed locally during this read, so the older local "error" has no claim to be kept and
// the row's values win.
test("a list brings the archiving, attention and activity whose events were missed", async () => {
  const { client, server, session } = await startTestSyncClient({ attention: "error" });
  const missed = { archived: true, attention: "warning", active: false, activeAt: 5 };
  server.changeSession(SESSION, missed);
  await client.start();
  expect(session()).toMatchObject(missed);
});

// Arriving during the list is not enough for an event to win. Its activeAt of 5 is older than the
// row's 9, so the session stays active.
test("an event during a list does not outlast a row that is newer than it", async () => {
  const { client, server, hub, session } = await startTestSyncClient({ activeAt: 1 });
  server.changeSession(SESSION, { activeAt: 9 });
  const release = server.holdNext(LIST);
  const start = client.start();
  await advance();
  await hub.ephemeral({ type: "activity", id: SESSION, active: false, activeAt: 5 });
  release();
  await start;
  expect(session()?.active).toBe(true);
});

test("a load under way does not write the transcript of a session that a list has dropped", async () => {
  const { client, server, transcript } = await startTestSyncClient();
  server.append(SESSION, agentText("gone"));
  const release = server.holdNext(PAGE);
  const load = client.loadMessages(SESSION);
  await advance();
  server.sessions.delete(SESSION);
  await client.start();
  release();
  await load;
  expect(transcript()).toBeUndefined();
});

// The texts must return without another call of loadMessages: the list itself has to queue the
// load for the transcripts that it emptied.
test("a list that empties the transcripts of an unknown owner loads them again", async () => {
  const { client, server, store, texts } = await startTestSyncClient();
  server.append(SESSION, agentText("hello"));
  await client.loadMessages(SESSION);
  store.getSnapshot().applySessions([]);
  await client.start();
  await advance();
  expect(texts()).toEqual(["hello"]);
});

// The first load can only mark the transcript as unreadable. Nobody asks for it again, so the read
// that brings the key has to start the load.
test.each(["start", "refreshSession"] as const)(
  "an unreadable transcript loads once %s has brought its key",
  async (read) => {
    const { client, server, texts, transcript } = await startTestSyncClient({
      dataEncryptionKey: null,
    });
    await client.loadMessages(SESSION);
    expect(transcript()?.loadState.status).toBe("unreadable");
    server.addSession(SESSION);
    server.append(SESSION, agentText("hello"));
    await client[read](SESSION);
    await advance();
    expect(texts()).toEqual(["hello"]);
  },
);

// The check comes before anything is stored, so neither session's row is touched by the wrong
// answer.
test("a response that names another session is refused", async () => {
  const { client, server, sessionIds } = await startTestSyncClient();
  server.next(REFRESH, () => ({ session: { id: "sess_2" } }));
  await expect(client.refreshSession(SESSION)).rejects.toThrow(
    "does not match the returned session",
  );
  expect(sessionIds()).toEqual([SESSION]);
});

// These events carry no activeAt and cannot be compared with the row by time. That they arrived
// while the list was under way has to be enough to keep them.
test.each([
  { active: false, thinking: false },
  { active: true, thinking: true },
])("a list under way does not undo the one change to %j", async (activity) => {
  const { client, server, hub, session } = await startTestSyncClient();
  const release = server.holdNext(LIST);
  const start = client.start();
  await advance(100);
  await hub.ephemeral({ type: "activity", id: SESSION, ...activity });
  release();
  await start;
  expect(session()).toMatchObject(activity);
});
