/*
 * Checks that work begun for one account leaves nothing behind once the account changes or the
 * client stops. The main test crosses a table of changes with a table of operations: it holds an
 * operation at a named step, makes the change, lets the next account settle, then releases the
 * step and expects the store, the requests and the callbacks to be untouched. The other tests look
 * at what the next account could inherit, at encryptions that arrive late, and at a stop followed
 * by a new start.
 */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { describe, expect, test, vi } from "vitest";
import { refusal, seal } from "./testing/scriptedServer";
import {
  advance,
  agentText,
  createTestSyncClient,
  holdNextDecryption,
  LIST,
  LOOKUP,
  PAGE,
  REFRESH,
  SESSION,
  startTestSyncClient,
  type TestSyncClient,
  userText,
} from "./testing/testSyncClient";

const QUEUE = /queued-messages/;
const NOTIFICATION = seal({ id: "n1", category: "news", title: "First account's" });

const CHANGES: Record<string, (test: TestSyncClient) => void> = {
  "the account is closed": ({ clearAccount }) => clearAccount(),
  "only the store is cleared": ({ store }) => store.getSnapshot().clearAccountData(),
  "the server changes under the same epoch": ({ owner }) => {
    // The store is not touched, so its epoch stays the same and the owner scope alone tells the
    // two accounts apart.
    owner.serverUrl = "https://other.example";
  },
};

const list = ({ client }: TestSyncClient) => client.start();
const refresh = ({ client }: TestSyncClient) => client.refreshSession(SESSION);
const load = ({ client }: TestSyncClient) => client.loadMessages(SESSION);
const readQueue = ({ client }: TestSyncClient) => client.listQueuedMessages(SESSION);
const preview = ({ hub }: TestSyncClient) => hub.update({ t: "new-message", sid: SESSION });
const notify = ({ hub }: TestSyncClient) =>
  hub.ephemeral({ type: "notification", id: SESSION, c: NOTIFICATION });

/**
 * "decryption" holds the next decryption, a pattern holds the next matching request, and `failing`
 * holds such a request and then refuses it.
 */
type Step = "decryption" | RegExp | { readonly failing: RegExp };

/** Each piece of work, and the step at which the account change finds it. */
const WORK: [string, Step, (test: TestSyncClient) => Promise<unknown>][] = [
  ["a list", LIST, list],
  ["a failing list", { failing: LIST }, list],
  ["a list's decryption", "decryption", list],
  ["a refresh", REFRESH, refresh],
  ["a failing refresh", { failing: REFRESH }, refresh],
  ["a search for new sessions", LIST, ({ hub }) => hub.update({ t: "new-session" })],
  ["a reconnect's list", LIST, ({ hub }) => hub.reconnect()],
  ["a preview", REFRESH, preview],
  ["a preview's decryption", "decryption", preview],
  ["a transcript page", PAGE, load],
  ["a failing transcript page", { failing: PAGE }, load],
  ["a transcript's decryption", "decryption", load],
  ["a marker lookup", LOOKUP, load],
  ["a queue read", QUEUE, readQueue],
  ["a queue's decryption", "decryption", readQueue],
  ["a session notification", "decryption", notify],
  [
    "an account notification",
    "decryption",
    ({ hub, server }) => {
      // An account notification names no session, so its event brings a key along. The test
      // borrows the data key of the session's row.
      const k = server.session(SESSION).row.dataEncryptionKey;
      return hub.ephemeral({ type: "notification", scope: "account", k, c: NOTIFICATION });
    },
  ],
  [
    "streamed text",
    "decryption",
    ({ hub }) => hub.ephemeral({ type: "stream", id: SESSION, c: seal({ text: "x", seq: 1 }) }),
  ],
  [
    "a metadata update",
    "decryption",
    ({ hub }) =>
      hub.update({ t: "update-session", id: SESSION, metadata: { version: 9, value: seal({}) } }),
  ],
];

/**
 * Arms the hold and returns the function that lets the step go on.
 */
function hold({ server }: TestSyncClient, step: Step): () => void {
  if (step === "decryption") return holdNextDecryption();
  if (step instanceof RegExp) return server.holdNext(step);
  const released = deferred();
  // The refusal waits for the release, so the failure arrives after the account change. Rejecting
  // at once would end the work while the first account is still current.
  server.next(step.failing, () => released.promise.then(() => Promise.reject(refusal(503))));
  return released.resolve;
}

async function holdNextEncryption({ deps }: TestSyncClient): Promise<() => void> {
  // Made before the mock is armed, because this call would otherwise use up the one-time
  // implementation meant for the client.
  const late = await deps.crypto.create();
  const released = deferred();
  deps.crypto.create.mockImplementationOnce(() => released.promise.then(() => late));
  return released.resolve;
}

describe.each(Object.entries(CHANGES))("when %s", (_change, change) => {
  // The next account has a session of the same id, so that no check passes for lack of a session.
  describe.each(["stays closed", "has started"])("and the next account %s", (next) => {
    // The 19 operations run under three changes and two states of the next account, which makes
    // 114 cases.
    test.each(WORK)("%s leaves no trace", async (_work, step, begin) => {
      const first = await startTestSyncClient({ thinking: true });
      const { client, server, store, deps } = first;
      const onQueue = vi.fn();
      client.subscribeQueuedMessages(SESSION, onQueue);
      server.addSession("sess_other");
      server.append(SESSION, userText("private"));
      server.enqueue(SESSION, seal(userText("private")));
      // Armed after the set-up, whose own requests and decryptions would otherwise consume the
      // hold.
      const release = hold(first, step);
      // The held work may resolve or reject, and both are fine. allSettled also handles a
      // rejection from the start, so none is reported as unhandled before the await below.
      const work = Promise.allSettled([begin(first)]);
      await advance();

      change(first);
      server.sessions.clear();
      server.addSession(SESSION, { thinking: true });
      if (next === "has started") await client.start();
      // The next account's own queue is read.
      await advance();
      // Taken after the next account has done its own reading, so that a later difference can come
      // from the released work alone.
      const before = store.getSnapshot();
      server.requests.length = 0;
      onQueue.mockClear();
      release();
      // A long stretch of time lets retries and delayed follow-ups come due before the checks.
      await advance(60_000);
      await work;

      // Compares identity: a newly published snapshot fails the test even when its contents are
      // equal.
      expect(store.getSnapshot()).toBe(before);
      expect(server.requests).toEqual([]);
      const { deliverSessionNotification, deliverAccountNotification, onError } = deps;
      for (const sink of [onQueue, deliverSessionNotification, deliverAccountNotification, onError])
        expect(sink).not.toHaveBeenCalled();
    });
  });

  test("the next account inherits no rows, queue, heartbeat, deletion or notification", async () => {
    const first = await startTestSyncClient();
    const { client, server, hub, deps, session, texts, sessionIds } = first;
    const onQueue = vi.fn();
    client.subscribeQueuedMessages(SESSION, onQueue);
    server.append(SESSION, agentText("private"));
    await client.loadMessages(SESSION);
    await client.queueMessage(SESSION, "private");
    await notify(first);
    await hub.ephemeral({ type: "activity", id: SESSION, active: true, activeAt: 5 });
    // Marks the id as deleted for the first account. If the mark outlived the change, the client
    // would ignore the next account's session of the same id.
    client.forgetDeletedSession("sess_2");

    change(first);
    server.addSession(SESSION, { activeAt: 9 });
    server.append(SESSION, agentText("second"));
    await client.start();
    expect(onQueue).toHaveBeenLastCalledWith([]);
    await client.loadMessages(SESSION);
    server.addSession("sess_2");
    await hub.update({ t: "new-session", sid: "sess_2" });
    await notify(first);
    await advance(8000);

    expect(texts()).toEqual(["second"]);
    // The first account's heartbeat said 5; 9 is the value in the next account's own row.
    expect(session()?.activeAt).toBe(9);
    expect(sessionIds()).toEqual([SESSION, "sess_2"]);
    // Both accounts receive the same notification. A memory of the first delivery that survived
    // the change would leave the count at 1.
    expect(deps.deliverSessionNotification).toHaveBeenCalledTimes(2);
  });

  test("a late encryption of the first account does not replace the next one's", async () => {
    const first = await createTestSyncClient();
    const { client, server } = first;
    const release = await holdNextEncryption(first);
    const start = client.start();
    await advance();
    change(first);
    server.addSession(SESSION);
    await client.start();
    // The next account's encryption is in place by now. After its wait, createEncryption finds
    // that its read context is no longer current and returns null instead of replacing the owned
    // encryption.
    release();
    expect(await start).toBe(false);
    expect(client.hasKey(SESSION)).toBe(true);
  });
});

test.each([refresh, load, readQueue])(
  "$name under a new owner first drops the old owner's queue and transport",
  async (begin) => {
    const first = await startTestSyncClient();
    const onQueue = vi.fn();
    first.client.subscribeQueuedMessages(SESSION, onQueue);
    await first.client.queueMessage(SESSION, "private");
    // Nothing announces this change to the client. The next operation has to notice that the
    // encryption it holds belongs to another owner, and stop the client before going on.
    first.owner.accountId = "acct_2";
    await begin(first);
    expect(onQueue).toHaveBeenLastCalledWith([]);
    expect(first.hub.transport.stop).toHaveBeenCalledTimes(1);
  },
);

// With no scope reader, ownerScope is null in every read context, so two contexts can differ by
// their epoch alone.
test("without owner scopes the epoch alone disowns the keys", async () => {
  const { client, server, store, hub, session } = await createTestSyncClient({
    readCurrentOwnerScope: undefined,
  });
  server.addSession(SESSION);
  await client.start();
  // Proves that the client works without a scope, so that the missing key below is due to the
  // cleared store.
  await hub.update({ t: "update-session", id: SESSION, archived: true });
  expect(session()?.archived).toBe(true);
  store.getSnapshot().clearAccountData();
  expect(client.hasKey(SESSION)).toBe(false);
});

test.each(["key", "list", "page"])(
  "a stop while the %s is awaited voids that work and does not hold up a new start",
  async (step) => {
    const first = await createTestSyncClient();
    const { client, server, texts } = first;
    server.addSession(SESSION);
    server.append(SESSION, agentText("old"));
    const release =
      step === "key"
        ? await holdNextEncryption(first)
        : server.holdNext(step === "list" ? LIST : PAGE);
    const stopped = client
      .start()
      .then(() => (step === "page" ? client.loadMessages(SESSION) : undefined));
    await advance();

    // The account stays the same, so comparing read contexts would not void the old work. For a
    // pending key, createEncryption therefore compares the number of resets too.
    client.stop();
    server.addSession(SESSION);
    server.append(SESSION, agentText("new"));
    // The first step is still held here, so a new start that joined the old one would never
    // resolve.
    expect(await client.start()).toBe(true);
    await client.loadMessages(SESSION);
    release();
    await stopped;
    await advance(1000);
    expect(client.hasKey(SESSION)).toBe(true);
    // The held work is released after the new load, so its "old" row would show up here if it were
    // still applied.
    expect(texts()).toEqual(["new"]);
  },
);

test("an encryption that arrives after a stop does not restart the client", async () => {
  const first = await createTestSyncClient();
  const release = await holdNextEncryption(first);
  const start = first.client.start();
  await advance();
  first.client.stop();
  release();
  expect(await start).toBe(false);
  // The released encryption belongs to a stopped client, so the start must end before it opens the
  // transport.
  expect(first.hub.transport.start).not.toHaveBeenCalled();
});
