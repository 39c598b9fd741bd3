/*
 * Drives the queued-message methods of a sync client against a scripted server, and checks the
 * lists that listeners get, the requests that leave and the texts in the transcript. Most cases
 * start with `watchedQueue`, whose `seen` grows by one list of texts per call of the listener.
 * Races are staged in a fixed order: hold a response, let the work reach it with `advance`, bring
 * in newer news through the hub or a second call, then release the held response and look at the
 * last list.
 */
import { asRecord } from "@zanvo/zoda/lib/records";
import { expect, test } from "vitest";
import { seal, unseal } from "../testing/scriptedServer";
import {
  advance,
  createTestSyncClient,
  PAGE,
  SESSION,
  startTestSyncClient,
  userText,
} from "../testing/testSyncClient";

const READ = /^GET .*queued-messages/;

/**
 * Subscribing calls the listener at once with the cached list, so `seen` begins with an empty list
 * before a test does anything.
 */
async function watchedQueue() {
  const test = await startTestSyncClient();
  const seen: string[][] = [];
  test.client.subscribeQueuedMessages(SESSION, (list) => seen.push(list.map(({ text }) => text)));
  return { ...test, seen };
}

test("adding, editing, deleting and sending now reach the listeners", async () => {
  const { client, server, seen, texts } = await watchedQueue();
  const first = await client.queueMessage(SESSION, "one");
  const second = await client.queueMessage(SESSION, "two");
  const edited = await client.updateQueuedMessage(SESSION, first.id, "1", {
    version: 1,
    position: 0,
  });
  // Position 0 is falsy, so `updateQueuedMessage` turns it into undefined and JSON leaves the
  // property out.
  expect(server.received(/PATCH/)[0]?.body).not.toHaveProperty("position");
  await client.deleteQueuedMessage(SESSION, edited.id, edited.version);
  // The edit raised the version from 1 to 2. The deletion uses the version of the returned entry,
  // not the one the test started with.
  expect(server.received(/DELETE .*\?version=2$/)).toHaveLength(1);
  // With the transcript page held back, the text "two" checked below can only be the message shown
  // from the cached queue entry.
  server.holdNext(PAGE);
  await client.sendQueuedMessageNow(SESSION, second.id);
  // One list for the subscription and one for each of the five changes. The edit, too, gives just
  // one, because it reaches the cache only through the read that follows it.
  expect(seen).toEqual([[], ["one"], ["one", "two"], ["1", "two"], ["two"], []]);
  expect(texts()).toEqual(["two"]);
});

test("a read skips rows that do not decrypt, and concurrent readers share it", async () => {
  const { client, server } = await watchedQueue();
  server.enqueue(SESSION, "not base64!");
  server.enqueue(SESSION, seal(userText("one")));
  // Both calls start before the first read has ended, so the second joins it and a single GET
  // leaves.
  const lists = await Promise.all([1, 2].map(() => client.listQueuedMessages(SESSION)));
  expect(lists).toMatchObject([[{ text: "one" }], [{ text: "one" }]]);
  expect(server.received(READ)).toHaveLength(1);
});

test.each(["a newer read", "a deletion"])("an older read does not undo %s", async (newer) => {
  const { client, server, hub, seen } = await watchedQueue();
  const { id } = await client.queueMessage(SESSION, "one");
  // The held read got its time when it left. A later read or an accepted deletion records a later
  // time for the session, so the held result is refused by `accept` and cannot bring "one" back.
  const release = server.holdNext(READ);
  const older = client.listQueuedMessages(SESSION);
  await advance();
  if (newer === "a deletion") await client.deleteQueuedMessage(SESSION, id, 1);
  else {
    server.session(SESSION).queue = [];
    await hub.update({ t: "message-queue", sid: SESSION });
  }
  release();
  await older;
  expect(seen.at(-1)).toEqual([]);
});

test("an entry that the agent took before the response came does not stay queued", async () => {
  const { client, server, hub, seen } = await watchedQueue();
  // While the POST is held, the update starts a read that finds the queue empty. The late response
  // then adds "one" to the cached list, but the change notices that a read overlapped it and reads
  // once more, which empties the list again.
  const release = server.holdNext(/^POST/);
  const queueing = client.queueMessage(SESSION, "one");
  await advance();
  server.session(SESSION).queue = [];
  await hub.update({ t: "message-queue", sid: SESSION });
  release();
  await queueing;
  await advance();
  expect(seen.at(-1)).toEqual([]);
});

test("a read counts although a later one has failed", async () => {
  const { client, server, hub, seen } = await watchedQueue();
  server.enqueue(SESSION, seal(userText("one")));
  const release = server.holdNext(READ);
  await hub.update({ t: "message-queue", sid: SESSION });
  // Only a successful read records its time. The failed later read leaves none, so the older one
  // is still accepted when it is released.
  server.refuseNext(READ, 503);
  await expect(client.listQueuedMessages(SESSION, { fresh: true })).rejects.toThrow("HTTP 503");
  release();
  await advance();
  expect(seen.at(-1)).toEqual(["one"]);
});

test("a queue that was read before the client heard of changes is read again", async () => {
  const { client, server } = await createTestSyncClient();
  server.addSession(SESSION);
  await client.refreshSession(SESSION);
  const lengths: number[] = [];
  client.subscribeQueuedMessages(SESSION, ({ length }) => lengths.push(length));
  // This read makes the list known while the client has not started. `start` must therefore reread
  // known lists too, since `readUnreadQueues` would pass over this one.
  await client.listQueuedMessages(SESSION);
  server.enqueue(SESSION, seal(userText("one")));
  await client.start();
  await advance();
  expect(lengths.at(-1)).toBe(1);
});

test("a screen's queue is read once its key is open, and not at each refresh after that", async () => {
  const { client, server, seen } = await watchedQueue();
  server.addSession("sess_2");
  server.enqueue(SESSION, seal(userText("one")));
  // The subscription itself reads nothing; refreshing a different session prompts the read. After
  // the first round the list is known, so the other two rounds add no list.
  for (let refresh = 0; refresh < 3; refresh += 1) {
    await client.refreshSession("sess_2");
    await advance();
  }
  expect(seen).toEqual([[], ["one"]]);
});

test("a screen's queue is read again after its first read has failed", async () => {
  const { client, server, seen } = await watchedQueue();
  server.enqueue(SESSION, seal(userText("one")));
  server.refuseNext(READ, 500);
  await expect(client.listQueuedMessages(SESSION)).rejects.toThrow("HTTP 500");
  // The caller gets the failure at once, but the read is repeated later because a listener still
  // watches the queue.
  await advance(2000);
  expect(seen.at(-1)).toEqual(["one"]);
});

test("a refused change keeps the list; deleting the session empties it", async () => {
  const { client, server, seen } = await watchedQueue();
  const { id } = await client.queueMessage(SESSION, "one");
  // A refused write throws before its commit runs, so the cached list is not touched and `seen`
  // gains nothing until the session is forgotten.
  server.refuseNext(/DELETE/, 409);
  await expect(client.deleteQueuedMessage(SESSION, id, 0)).rejects.toThrow("HTTP 409");
  client.forgetDeletedSession(SESSION);
  expect(seen).toEqual([[], ["one"], []]);
  await expect(client.queueMessage(SESSION, "two")).rejects.toThrow(
    "is not ready for queued messages.",
  );
});

test("sending now does not double an entry without a local id that the hub already brought", async () => {
  const { client, server, hub, texts } = await watchedQueue();
  // Without a local id, the send has to make a new one, which cannot match the transcript's row.
  // Only the row id in the response shows that the hub has already brought the message.
  const { id } = server.enqueue(SESSION, seal(userText("one")));
  await client.listQueuedMessages(SESSION);
  await client.loadMessages(SESSION);
  const release = server.holdNext(/send-now/);
  const sending = client.sendQueuedMessageNow(SESSION, String(id));
  await hub.update({ t: "new-message", sid: SESSION });
  release();
  await sending;
  await advance();
  expect(texts()).toEqual(["one"]);
});

test("a read orders the queue by position, then time, then id", async () => {
  const { client, server } = await watchedQueue();
  const content = seal(userText("text"));
  // Position 1 puts b, c and d before a; time 1 puts c and d before b; the id settles c before d.
  // The last row has no id and is dropped, although its position would put it first.
  server.session(SESSION).queue = [
    { id: "a", position: 2, createdAt: 1, content },
    { id: "b", position: 1, createdAt: 2, content },
    { id: "d", position: 1, createdAt: 1, content },
    { id: "c", position: 1, createdAt: 1, content },
    { position: 0, content },
  ];
  expect((await client.listQueuedMessages(SESSION)).map(({ id }) => id).join("")).toBe("cdba");
});

test("each entry has its own local id unless the caller repeats one", async () => {
  const { client } = await watchedQueue();
  const queue = async (localId?: string) =>
    (await client.queueMessage(SESSION, "text", { localId })).localId;
  expect(await queue()).not.toBe(await queue());
  expect(await queue("retry")).toBe("retry");
});

test.each([
  [/^POST/, {}, "Invalid queued-message response."],
  [/^POST/, { message: { id: "q", content: "AAAA" } }, "could not be decrypted"],
  [/^PATCH/, {}, "Invalid queued-message update response."],
  [READ, { messages: [] }, "disappeared during reconciliation"],
])("%s answered with %j is no success", async (request, response, message) => {
  const { client, server } = await watchedQueue();
  // Only the matching request gets the scripted answer. In the last two cases the entry is
  // therefore queued normally, and the failure comes from the PATCH or from the read after it.
  server.next(request, () => response);
  const edit = client
    .queueMessage(SESSION, "one")
    .then(({ id, version }) => client.updateQueuedMessage(SESSION, id, "two", { version }));
  await expect(edit).rejects.toThrow(message);
});

test("sending now shows an entry that was never listed, but nothing in a deleted session", async () => {
  const { client, server, texts, transcript } = await watchedQueue();
  // The entry exists only on the server, so the client has no text to show at once and "one"
  // arrives with the transcript reload.
  const sendNow = (text: string) =>
    client.sendQueuedMessageNow(SESSION, String(server.enqueue(SESSION, seal(userText(text))).id));
  await sendNow("one");
  await advance();
  expect(texts()).toEqual(["one"]);

  const sending = sendNow("two");
  client.forgetDeletedSession(SESSION);
  await sending;
  await advance();
  expect(transcript()).toBeUndefined();
});

test("an update reads the queue only while a listener remains", async () => {
  const { client, server, hub } = await startTestSyncClient();
  const leaves = [1, 2].map(() => client.subscribeQueuedMessages(SESSION, () => undefined));
  // The first update still finds one listener and reads; the second finds none. That makes one GET
  // for two updates.
  for (const leave of leaves) {
    leave();
    await hub.update({ t: "message-queue", sid: SESSION });
  }
  expect(server.received(READ)).toHaveLength(1);
});

test("a stricter mode reaches every queued message, also when another one leaves the queue", async () => {
  const { client, server } = await startTestSyncClient();
  for (const text of ["one", "two", "three"]) {
    // Measured against "ask", "bypassPermissions" allows more and is changed, while "plan" is
    // already stricter and must stay.
    const meta = { permissionMode: text === "three" ? "plan" : "bypassPermissions" };
    server.enqueue(SESSION, seal({ ...userText(text), meta }));
  }
  const queuedModes = () =>
    server.session(SESSION).queue.map(({ content }) => {
      const record = asRecord(unseal(content));
      return [asRecord(record.content).text, asRecord(record.meta).permissionMode];
    });
  // One of the two changes is refused, but the other still goes through because they are settled
  // independently. The repeat reads the queue afresh and changes only what is still too loose.
  server.refuseNext(/^PATCH/, 404);
  await expect(client.tightenQueuedMessages(SESSION, "ask")).rejects.toThrow();
  expect(queuedModes()).toContainEqual(["two", "ask"]);
  // The refusal may also have come from a change on another device.
  await advance(2000);
  expect(queuedModes().sort()).toEqual([
    ["one", "ask"],
    ["three", "plan"],
    ["two", "ask"],
  ]);
});
