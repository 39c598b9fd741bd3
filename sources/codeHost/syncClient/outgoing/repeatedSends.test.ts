/*
 * Checks that a message with a fixed local id ends up in one place, once, after a first try that
 * looked like a failure. In the first three tests the server handles the write but the client sees
 * a network error; in the last one the server refuses it. Each test then repeats the call with the
 * same local id and compares the transcript, the queue or both.
 */
import { expect, test } from "vitest";
import { advance, SESSION, startTestSyncClient } from "../testing/testSyncClient";

const WRITE = /^POST/;
type Way = "sendMessage" | "queueMessage";

// The last two columns are the texts expected in the transcript and in the queue. Queueing after a
// send adds nothing to the queue, while sending after a queueing moves the message out of it.
test.each<[first: Way, again: Way, shown: string[], queued: string[]]>([
  ["sendMessage", "sendMessage", ["hello"], []],
  ["sendMessage", "queueMessage", ["hello"], []],
  ["queueMessage", "queueMessage", [], ["hello"]],
  ["queueMessage", "sendMessage", ["hello"], []],
])("a message whose %s lost its response is single after a %s", async (...ways) => {
  const [first, again, shown, queued] = ways;
  const { client, server, texts } = await startTestSyncClient();
  server.next(WRITE, (respond) => {
    // The server takes the message in before the request is rejected. Without this call the
    // message would never have arrived.
    respond();
    return Promise.reject(new TypeError("Failed to fetch"));
  });
  // Both tries need this id: without one, `RepeatedSends` writes straight away and looks for no
  // earlier arrival.
  const options = { localId: "local" };
  await expect(client[first](SESSION, "hello", options)).rejects.toThrow("Failed to fetch");
  await client[again](SESSION, "hello", options);
  // Gives the background reload of the transcript time to finish.
  await advance();
  const queue = await client.listQueuedMessages(SESSION);
  expect([texts() ?? [], queue.map(({ text }) => text)]).toEqual([shown, queued]);
});

test("a queued message that has run since does not return to the queue", async () => {
  const { client, server, hub } = await startTestSyncClient();
  const queue = () => client.listQueuedMessages(SESSION);
  server.next(WRITE, (respond) => {
    respond();
    return Promise.reject(new TypeError("Failed to fetch"));
  });
  const options = { localId: "local" };
  await expect(client.queueMessage(SESSION, "hello", options)).rejects.toThrow();
  await client.sendQueuedMessageNow(SESSION, (await queue())[0]?.id ?? "");
  // The message is in the transcript by now, so the returned entry is built from its transcript
  // row and nothing is posted.
  expect(await client.queueMessage(SESSION, "hello", options)).toMatchObject({ text: "hello" });
  await hub.update({ t: "message-queue", sid: SESSION });
  expect(await queue()).toEqual([]);
});

test("a message is found in the queue although another one joins it meanwhile", async () => {
  const { client, server, texts } = await startTestSyncClient();
  server.next(WRITE, (respond) => {
    respond();
    return Promise.reject(new TypeError("Failed to fetch"));
  });
  const options = { localId: "local" };
  await expect(client.queueMessage(SESSION, "hello", options)).rejects.toThrow();
  // Holds back the queue read that searches for the first try, so that "other" joins the queue
  // during the search.
  const release = server.holdNext(/^GET .*queued-messages/);
  const sending = client.sendMessage(SESSION, "hello", options);
  await advance();
  await client.queueMessage(SESSION, "other");
  release();
  await sending;
  await advance();
  const queue = await client.listQueuedMessages(SESSION);
  expect([texts(), queue.map(({ text }) => text)]).toEqual([["hello"], ["other"]]);
});

test("a message that never arrived is sent again", async () => {
  const { client, server, texts } = await startTestSyncClient();
  // The local id stays marked as unanswered after the refusal. The second call therefore searches
  // first, finds nothing and then writes.
  server.refuseNext(WRITE, 503);
  await expect(client.sendMessage(SESSION, "hello", { localId: "local" })).rejects.toThrow();
  await client.sendMessage(SESSION, "hello", { localId: "local" });
  expect(texts()).toEqual(["hello"]);
});
