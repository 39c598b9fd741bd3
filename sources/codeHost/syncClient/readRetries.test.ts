/*
 * Checks that a read which follows a hub event is repeated after failures until the change shows,
 * and that repeats end when the account or the server changes. The tests put news on the scripted
 * server, make chosen reads fail, deliver an event and then move the clock. What the client shows
 * and which requests the server received tell the result.
 */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, test } from "vitest";
import { seal } from "./testing/scriptedServer";
import {
  advance,
  agentText,
  LIST,
  REFRESH,
  SESSION,
  startTestSyncClient,
  userText,
} from "./testing/testSyncClient";

const QUEUE = /^GET .*\/queued-messages$/;

/**
 * The news is added after the client has started and without an event, so it takes a later read to
 * show it. `shown` is a function because its flags must be worked out afresh at each check.
 */
async function watchedClient() {
  const test = await startTestSyncClient();
  const { client, server, session, sessionIds } = test;
  let queued = 0;
  client.subscribeQueuedMessages(SESSION, ({ length }) => {
    queued = length;
  });
  server.append(SESSION, agentText("news"));
  server.enqueue(SESSION, seal(userText("later")));
  const shown = () => ({
    "a new session": sessionIds().length === 2,
    "a new preview": session()?.lastMessagePreview === "news",
    "a queued message": queued === 1,
  });
  return { ...test, shown };
}

// Each row names the flag to watch, the event and the read that the event causes. A new session
// without an id leads to the list read instead of the refresh.
test.each([
  ["a new session", { t: "new-session", sid: "sess_2" }, REFRESH],
  ["a new session", { t: "new-session" }, LIST],
  ["a new session", { t: "update-session", id: "sess_2" }, REFRESH],
  ["a new preview", { t: "new-message", sid: SESSION }, REFRESH],
  ["a queued message", { t: "message-queue", sid: SESSION }, QUEUE],
] as const)("%s shows although the read after %j failed twice", async (subject, event, read) => {
  const { server, hub, shown } = await watchedClient();
  server.addSession("sess_2");
  server.refuseNext(read, 503);
  server.refuseNext(read, 503);
  await hub.update(event);
  // The first repeat runs after 2000 ms and fails, the second 5000 ms later. The change therefore
  // shows at 7000 ms and not at 6999.
  await advance(6999);
  expect(shown()[subject]).toBe(false);
  await advance(1);
  expect(shown()[subject]).toBe(true);
  await advance(600_000);
  // Two failures and one success make three requests; the success leaves no timer behind.
  expect(server.received(read)).toHaveLength(3);
});

test.each([
  ["the client stops", "clearAccount"],
  ["another server is chosen", "changeServer"],
] as const)("a read that failed is not repeated once %s", async (_reason, end) => {
  const { server, hub, owner, clearAccount } = await watchedClient();
  const { promise: offline, resolve: goOffline } = deferred();
  // Two cases are covered at once: the queue read has failed and waits for its repeat, while the
  // refresh is still running and fails only after the end.
  server.refuseNext(QUEUE, 503);
  server.next(REFRESH, () => offline.then(() => Promise.reject(new Error("Offline."))));
  await hub.update({ t: "message-queue", sid: SESSION });
  await hub.update({ t: "new-message", sid: SESSION });
  if (end === "clearAccount") clearAccount();
  else owner.serverUrl = "https://other.example";
  // Emptied after the end and before the late failure, so that only requests made from here on
  // count.
  server.requests.length = 0;
  goOffline();
  await advance(600_000);
  expect(server.requests).toEqual([]);
});

test("an older read that succeeds later does not call off the repeat", async () => {
  const { server, hub, shown } = await watchedClient();
  server.session(SESSION).queue = [];
  const release = server.holdNext(QUEUE);
  await hub.update({ t: "message-queue", sid: SESSION });
  server.enqueue(SESSION, seal(userText("later")));
  // The newer read fails while the older one is still held. The older success must leave the
  // repeat alone, because the retry entry is no longer the one it saw at its start. The repeat
  // then brings the message after 2000 ms.
  server.refuseNext(QUEUE, 503);
  await hub.update({ t: "message-queue", sid: SESSION });
  release();
  await advance(2000);
  expect(shown()["a queued message"]).toBe(true);
});
