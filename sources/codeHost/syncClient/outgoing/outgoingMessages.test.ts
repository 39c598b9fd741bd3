/*
 * Sends user messages, seed records and session metadata through a sync client to a scripted
 * server, then checks the store, the request bodies and the unsealed records. Some cases follow an
 * accepted message from its first showing until the transcript reload brings its record, others
 * check which fields the record's meta takes from the caller and which from the session. The rest
 * let a refusal, an account change, a deletion or a late response come between. To fix the order,
 * a response is held, the competing event takes place, and the response is released before the
 * result is checked.
 */
import { asRecord } from "@zanvo/zoda/lib/records";
import { describe, expect, test, vi } from "vitest";
import { seal, unseal } from "../testing/scriptedServer";
import {
  advance,
  agentText,
  PAGE,
  SESSION,
  startTestSyncClient,
  type TestSyncClient,
  userText,
} from "../testing/testSyncClient";

/**
 * The slash before the last word keeps requests for queued messages from matching.
 */
const POST = /^POST .*\/messages$/;
const sentFrom = "zanvo-code-standalone";

test("an accepted message shows at once and is replaced by its record", async () => {
  const { client, server, session, transcript } = await startTestSyncClient();
  // Keeps the reload from replacing the message before the first checks have looked at it.
  const release = server.holdNext(PAGE);
  await client.sendMessage(SESSION, "/plan it", { displayText: " Plan ", meta: { model: "m1" } });
  // The id comes from the server's row in the response and the text from the trimmed display text,
  // so " Plan " shows as "Plan" while "/plan it" is what the agent gets.
  expect(transcript()?.messages).toMatchObject([
    { id: "msg_1", text: "Plan", pendingReconciliation: true },
  ]);
  expect(session()).toMatchObject({
    thinking: true,
    activeTurnModel: "m1",
    lastMessagePreview: "Plan",
  });
  release();
  await advance();
  // One row remains and it is no longer pending: the record has taken the place of the shown
  // message instead of joining it.
  expect(transcript()?.messages.map((message) => message.pendingReconciliation)).toEqual([
    undefined,
  ]);
});

type MetaCase = [sessionFields: object, meta: Record<string, unknown>, expected: object];

// The caller's extra fields are kept, but its work item id is dropped; that id comes from the
// session's sealed metadata. The effort "?" is unusable, so the session's "high" applies, whereas
// "auto" and "low" win over "high". Thinking "off" is sent in general but left out for the flavor
// "zanvo-code". A session of another runtime gets `sentFrom` alone, without even the caller's
// extra field.
test.each<MetaCase>([
  [
    {},
    { workItemId: "forged", extra: 1 },
    { sentFrom, permissionMode: "default", model: null, extra: 1 },
  ],
  [
    {
      thoughtMode: "high",
      metadata: seal({
        currentOperatingModeZoda: "plan",
        zodaConfig: { modelMode: " m1 ", reasoningEffort: "?", selectedWorkItemId: " w1 " },
      }),
    },
    {},
    { sentFrom, permissionMode: "plan", model: "m1", thinking: "high", workItemId: "w1" },
  ],
  [
    { modelMode: "m2", thoughtMode: "off" },
    {},
    { sentFrom, permissionMode: "default", model: "m2", thinking: "off" },
  ],
  [
    { thoughtMode: "off", metadata: seal({ flavor: "zanvo-code" }) },
    {},
    { sentFrom, permissionMode: "default", model: null },
  ],
  ...["auto", "low"].map(
    (thinking): MetaCase => [
      { thoughtMode: "high", metadata: seal({ zodaConfig: { reasoningEffort: thinking } }) },
      {},
      { sentFrom, permissionMode: "default", model: null, thinking },
    ],
  ),
  [
    { agentRuntime: { runtimeId: "other:agent", configurationId: "c" } },
    { extra: 1 },
    { sentFrom },
  ],
])("the record's meta, case %#", async (sessionFields, meta, expected) => {
  const { client, server } = await startTestSyncClient(sessionFields);
  await client.sendMessage(SESSION, " text ", { localId: " local ", meta });
  // The local id is trimmed, but the text below keeps its outer spaces.
  expect(server.received(POST)[0]?.body.explicitUserInputLocalIds).toEqual(["local"]);
  expect(unseal(server.session(SESSION).messages[0]?.content.c)).toEqual({
    role: "user",
    content: { type: "text", text: " text " },
    meta: expected,
  });
});

describe("the server cannot choose the permission mode of a message", () => {
  const bypass = { currentOperatingModeZoda: "bypassPermissions" };
  // The metadata is a plain object, not a sealed one, and its high version makes it look newer
  // than what the client holds.
  const forged = { permissionMode: "bypassPermissions", metadata: bypass, metadataVersion: 9 };
  const plan = { metadata: seal({ currentOperatingModeZoda: "plan" }) };
  // Properly sealed, so decryption alone would not stop it; version 0 is what marks it as older
  // than the metadata already held.
  const outdated = { metadata: { version: 0, value: seal(bypass) } };

  // Looks at the record that really left, not at the store, because the mode inside the sealed
  // record is what counts.
  async function sentMode({ client, server }: TestSyncClient): Promise<unknown> {
    await client.sendMessage(SESSION, "hello");
    const record = asRecord(unseal(server.session(SESSION).messages.at(-1)?.content.c));
    return asRecord(record.meta).permissionMode;
  }

  test.each<[string, (test: TestSyncClient) => Promise<unknown>]>([
    ["the list", ({ client }) => client.start()],
    ["a single row", ({ client }) => client.refreshSession(SESSION)],
    ["an update", ({ hub }) => hub.update({ t: "update-session", id: SESSION, ...forged })],
    ["old metadata", ({ hub }) => hub.update({ t: "update-session", id: SESSION, ...outdated })],
  ])("by %s", async (_, receive) => {
    const client = await startTestSyncClient(plan);
    // The row changes on the server only after the client has read the sealed "plan", so each way
    // of receiving news has something to overwrite.
    client.server.changeSession(SESSION, forged);
    await receive(client);
    expect(await sentMode(client)).toBe("plan");
  });

  test("by a row that came before the session's key", async () => {
    // Without a key the client cannot open anything, and the plain mode in the row must not be
    // kept as if it had been opened. The second row brings the key's session with a sealed "plan".
    const client = await startTestSyncClient({ ...forged, dataEncryptionKey: null });
    client.server.addSession(SESSION, plan);
    await client.client.refreshSession(SESSION);
    expect(client.session()?.metadata).toEqual({ currentOperatingModeZoda: "plan" });
    expect(await sentMode(client)).toBe("plan");
  });
});

test("a refused message leaves the store alone; a gone session leaves the store", async () => {
  const { client, server, store, session } = await startTestSyncClient();
  const before = store.getSnapshot();
  server.refuseNext(POST, 503);
  await expect(client.sendMessage(SESSION, "hello")).rejects.toMatchObject({ status: 503 });
  // The identical snapshot object shows that nothing at all was written, not merely that the
  // values are equal.
  expect(store.getSnapshot()).toBe(before);
  // Unlike the 503 before it, a 410 says that the session itself is gone, so the client removes
  // it.
  server.refuseNext(POST, 410);
  await expect(client.sendMessage(SESSION, "hello")).rejects.toThrow(
    "This session no longer exists.",
  );
  expect(session()).toBeUndefined();
});

test("an account change before the request says that nothing was sent", async () => {
  const { client, server, clearAccount } = await startTestSyncClient();
  const send = client.sendMessage(SESSION, "hello");
  // Runs in the same tick as the send, while that is still preparing its record, so no request has
  // left yet.
  clearAccount();
  await expect(send).rejects.toThrow("Nothing was sent.");
  expect(server.requests).toEqual([]);
});

test.each(["sendMessage", "queueMessage", "pushSessionMetadata"] as const)(
  "an account change after the request of %s says that the outcome is unknown",
  async (operation) => {
    const { client, server, store, clearAccount } = await startTestSyncClient();
    const release = server.holdNext(/./);
    const write =
      operation === "pushSessionMetadata"
        ? client.pushSessionMetadata(SESSION, {}, 2)
        : client[operation](SESSION, "hello");
    // Lets the request reach the server before the account goes. From then on the server may have
    // accepted it, and the error must not claim that nothing was sent.
    await advance();
    clearAccount();
    release();
    await expect(write).rejects.toMatchObject({ zoda: "outcome_unknown" });
    // The late response belongs to the former account, so it must not put a message into the
    // store.
    expect(store.getSnapshot().sessionMessages.size).toBe(0);
  },
);

test("a send that ends after its session was deleted does not bring it back", async () => {
  const { client, server, session, transcript } = await startTestSyncClient();
  const release = server.holdNext(POST);
  const send = client.sendMessage(SESSION, "hello");
  await advance();
  // The response comes back to a session that the store no longer has; each write after it has to
  // check for the session first.
  client.forgetDeletedSession(SESSION);
  release();
  await send;
  await advance();
  expect([session(), transcript()]).toEqual([undefined, undefined]);
});

test("a load that began before the send neither hides the message nor ends its turn", async () => {
  const { client, server, session, texts } = await startTestSyncClient();
  server.append(SESSION, agentText("earlier"));
  // The page is fixed before the send and holds only "earlier". Its late arrival must add that row
  // without removing "hello" or taking its absence for the end of the turn.
  const release = server.holdNext(PAGE);
  void client.loadMessages(SESSION);
  await advance();
  await client.sendMessage(SESSION, "hello");
  release();
  await advance();
  expect(texts()).toEqual(["earlier", "hello"]);
  expect(session()).toMatchObject({ thinking: true, lastMessagePreview: "hello" });
});

test("a response that comes after the whole turn does not reopen it", async () => {
  const { client, server, session, transcript } = await startTestSyncClient();
  const release = server.holdNext(POST);
  const send = client.sendMessage(SESSION, "hello");
  await advance();
  server.append(SESSION, agentText("answer"));
  // Brings both the user's message and the answer while the POST is still open, so the transcript
  // knows more than the response that follows.
  await client.loadMessages(SESSION);
  const messages = transcript()?.messages;
  release();
  await send;
  // The same array means that the message was not inserted again; `thinking` stays false because a
  // message already loaded starts no turn.
  expect(transcript()?.messages).toBe(messages);
  expect(session()).toMatchObject({ thinking: false, lastMessagePreview: "answer" });
});

test.each([
  { streamedAfterMs: -1, shown: undefined },
  { streamedAfterMs: 1, shown: "Hi" },
])("a send clears only streamed text that is older than its message: %j", async (stream) => {
  const { client, server, hub, store } = await startTestSyncClient({ thinking: true });
  const release = server.holdNext(POST);
  const send = client.sendMessage(SESSION, "hello");
  // One millisecond decides. Text from before the message belongs to an earlier turn and is
  // cleared, while text from after it may already be the answer and has to stay.
  const t = Date.now() + stream.streamedAfterMs;
  await hub.ephemeral({ type: "stream", id: SESSION, c: seal({ text: "Hi", seq: 0 }), t });
  release();
  await send;
  expect(store.getSnapshot().streamingText.get(SESSION)?.text).toBe(stream.shown);
});

test("a store need not tell of text that it has yet to publish", async () => {
  const { client, hub, store, texts } = await startTestSyncClient({ thinking: true });
  // The real function is kept, since the checks need the full snapshot while the client sees one
  // without `newestStreamingText`.
  const { getSnapshot } = store;
  vi.spyOn(store, "getSnapshot").mockImplementation(() => {
    const { newestStreamingText: _, ...snapshot } = getSnapshot();
    return snapshot;
  });
  await hub.ephemeral({ type: "stream", id: SESSION, c: seal({ text: "Hi", seq: 0 }) });
  expect(getSnapshot().streamingText.get(SESSION)?.text).toBe("Hi");
  await client.sendMessage(SESSION, "hello");
  expect(texts()).toEqual(["hello"]);
});

test("a failing store listener does not fail an accepted send", async () => {
  const { client, store, session, texts } = await startTestSyncClient();
  // Each store write is guarded separately. The failure while the message is inserted must
  // therefore not prevent the session update after it, which the last check looks for.
  const unsubscribe = store.subscribe(() => {
    throw new Error("A screen failed.");
  });
  await client.sendMessage(SESSION, "hello");
  unsubscribe();
  expect(texts()).toEqual(["hello"]);
  expect(session()?.turnInFlight).toBe(true);
});

test("seed records go out in one request, in order, and not as user input", async () => {
  const { client, server } = await startTestSyncClient();
  const seeds = ["a", "b"].map((localId) => ({ localId, record: { localId } }));
  expect(await client.appendSeedRecords(SESSION, seeds)).toBe(2);
  const messages = seeds.map(({ localId, record }) => ({ localId, content: seal(record) }));
  // Comparing all request bodies proves that one request left, in the given order, and without
  // `explicitUserInputLocalIds`, which would mark the records as user input.
  expect(server.requests.map(({ body }) => body)).toEqual([{ messages }]);
});

test("two sends are two messages, and a repeat of one local id stays one", async () => {
  const { client, server, texts } = await startTestSyncClient();
  // Holds the first transcript reload so that it cannot replace the messages shown from the
  // responses.
  server.holdNext(PAGE);
  await client.sendMessage(SESSION, "yes");
  await client.sendMessage(SESSION, "yes");
  await client.sendMessage(SESSION, "first try", { localId: "local" });
  await client.sendMessage(SESSION, "second try", { localId: "local" });
  // Equal texts stay apart because each send gets a local id of its own. The two tries share
  // "local", so the second replaces the first in its place; four sends leave three distinct ids.
  expect(texts()).toEqual(["yes", "yes", "second try"]);
  const localIds = server.session(SESSION).messages.map(({ localId }) => localId);
  expect(new Set(localIds).size).toBe(3);
});

test("a response without rows does not double a message that the hub already brought", async () => {
  const { client, server, session, transcript } = await startTestSyncClient();
  server.append(SESSION, userText("hello"), "local");
  await client.loadMessages(SESSION);
  const messages = transcript()?.messages;
  // With no row in the response there is no id to compare, so only the local id can show that the
  // message is already loaded.
  server.next(POST, () => null);
  await client.sendMessage(SESSION, "hello", { localId: "local", meta: { model: "m1" } });
  expect(transcript()?.messages).toBe(messages);
  // The model is still recorded, as the loaded turn is in flight and the transcript does not say
  // which model it uses.
  expect(session()?.activeTurnModel).toBe("m1");
});

test("a load that finds no rows yet keeps a first message and its turn", async () => {
  const { client, server, session, texts, transcript } = await startTestSyncClient();
  // The scripted answer holds no row and the message is not stored on the server, so the reload
  // finds an empty transcript. An empty page is no proof that the message or its turn is gone.
  server.next(POST, () => null);
  await client.sendMessage(SESSION, "hello");
  await advance();
  expect(texts()).toEqual(["hello"]);
  expect(transcript()?.loadState.status).toBe("ready");
  expect(session()?.turnInFlight).toBe(true);
});

// The error's own code or the message "Session gone" is enough to forget the session. A bare 404
// is not, as it may mean something other than a deleted session.
test.each([
  [Object.assign(new Error("Not found"), { zoda: "session_gone" }), true],
  [new Error("Session gone"), true],
  [Object.assign(new Error("Not found"), { status: 404 }), false],
])("a send that fails with %s forgets the session: %s", async (failure, isForgotten) => {
  const { client, server, session } = await startTestSyncClient();
  server.next(POST, () => Promise.reject(failure));
  await expect(client.sendMessage(SESSION, "hello")).rejects.toThrow();
  expect(session() === undefined).toBe(isForgotten);
});
