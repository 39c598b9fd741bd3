/*
 * Runs the whole sync client against a scripted server, a fake event hub and a clock that the
 * tests advance by hand. The tests follow the client through its life: waiting for the account
 * key, starting, stopping and restarting, and losing a session, an account or a server midway.
 * Many of them check what must not happen, such as a request, a store write or a transport start
 * after the client has lost its right to act.
 */
import { AES256Encryption, decodeUTF8, Encryption } from "@zanvo/sync";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, test, vi } from "vitest";
import type { Encryption as SyncEncryption } from "./encryptionTypes";
import { seal } from "./testing/scriptedServer";
import {
  advance,
  agentText,
  createTestSyncClient,
  LIST,
  PAGE,
  REFRESH,
  SESSION,
  startTestSyncClient,
} from "./testing/testSyncClient";

test("callers share one wait for the account key, one encryption and one list", async () => {
  // Three reads find no key and the fourth does. The waits between them add up to 300 ms, so
  // nothing is created after 299 ms and the last millisecond completes both starts.
  const keys = [null, null, null, new Uint8Array(32)];
  const { client, server, deps } = await createTestSyncClient({
    getAccountContentKey: async () => keys.shift() ?? null,
  });
  const starts = Promise.all([client.start(), client.start()]);
  await advance(50 + 100 + 149);
  expect(deps.crypto.create).not.toHaveBeenCalled();
  await advance(1);
  expect(await starts).toEqual([true, true]);
  expect(deps.crypto.create).toHaveBeenCalledTimes(1);
  expect(server.received(LIST)).toHaveLength(1);
});

test("a start gives up when the key never comes", async () => {
  const { client, server } = await createTestSyncClient({ getAccountContentKey: async () => null });
  const start = client.start();
  // Giving up resolves to false instead of rejecting, and without a key the server is never
  // contacted.
  await advance(2750);
  expect(await start).toBe(false);
  expect(server.requests).toEqual([]);
});

test("a stop drops the keys and the transport, and a new start restores them", async () => {
  const { client, hub } = await startTestSyncClient();
  client.stop();
  expect(client.hasKey(SESSION)).toBe(false);
  expect(hub.transport.stop).toHaveBeenCalledTimes(1);
  await client.start();
  expect(client.hasKey(SESSION)).toBe(true);
  // One start comes from the setup and one from the restart.
  expect(hub.transport.start).toHaveBeenCalledTimes(2);
});

test("a deleted session's messages are not kept, and are decrypted anew if it comes back", async () => {
  const { client, server } = await startTestSyncClient();
  server.append(SESSION, agentText("private"));
  // Counts the decrypted byte arrays that contain the word "private". `flat(2)` unwraps the calls
  // and their argument lists down to the single arrays, and each use counts again from the
  // beginning.
  const decryptions = () =>
    vi
      .mocked(AES256Encryption.prototype.decrypt)
      .mock.calls.flat(2)
      .filter((bytes) => decodeUTF8(bytes).includes("private"));
  await client.loadMessages(SESSION);
  await client.refreshSession(SESSION);
  // The load and the refresh both need this message, yet it is decrypted once because the second
  // reuses the first result.
  expect(decryptions()).toHaveLength(1);
  client.forgetDeletedSession(SESSION);
  await client.refreshSession(SESSION);
  expect(decryptions()).toHaveLength(2);
});

// The client accepts any object that fits its encryption interface, so it may not rely on habits
// of the usual implementation. This stand-alone object hands out one shared key array and keeps
// opening a session after it was deleted.
test("an encryption may keep the key it is given, make new objects, and never forget a session", async () => {
  const dataKey = new Uint8Array(32).fill(5);
  const whole = await Encryption.create(new Uint8Array(32).fill(7));
  const encryption: SyncEncryption = {
    decryptEncryptionKey: async () => dataKey,
    decryptAccountRaw: (key, ciphertext) => whole.decryptAccountRaw(key, ciphertext),
    createConversationForkEncryption: () => whole.createConversationForkEncryption(),
    initializeSessions: (keys) => whole.initializeSessions([[SESSION, keys.get(SESSION)]]),
    getSessionEncryption(id) {
      const session = whole.getSessionEncryption(id);
      // Gives a new object on every call, so whatever the client remembers by object identity is
      // not found again.
      return session && Object.create(session);
    },
  };
  const { client, server, hub, deps, session } = await createTestSyncClient({
    crypto: { create: async () => encryption },
  });
  server.addSession(SESSION);
  await client.start();
  await hub.update({
    t: "update-session",
    id: SESSION,
    metadata: { version: 2, value: seal({ title: "New" }) },
  });
  expect(session()?.metadata).toEqual({ title: "New" });
  const c = seal({ id: "n1", category: "news", title: "Hello" });
  const notify = () => hub.ephemeral({ type: "notification", id: SESSION, c });
  await notify();
  await hub.update({ t: "delete-session", sid: SESSION });
  // The encryption could still open this second notification. It stays undelivered because the
  // client itself remembers the deletion, which is also why `hasKey` is false below.
  await notify();
  expect(deps.deliverSessionNotification).toHaveBeenCalledTimes(1);
  expect(client.hasKey(SESSION)).toBe(false);
  // Every call returned this same array, so wiping it after use would have destroyed the key for
  // its owner.
  expect(dataKey).toEqual(new Uint8Array(32).fill(5));
});

test("a new server under the same epoch disowns the keys and the events of the old one", async () => {
  const { client, hub, owner, server, session } = await startTestSyncClient();
  // Only the address changes. The client must notice by comparing the server too, not just the
  // epoch.
  owner.serverUrl = "https://other.example";
  expect(client.hasKey(SESSION)).toBe(false);
  await hub.update({ t: "delete-session", sid: SESSION });
  // The deletion came over the old server's connection, so it must not touch the session in the
  // store.
  expect(session()).toBeDefined();
  await expect(client.sendMessage(SESSION, "hello")).rejects.toThrow("encryption not found");
  expect(server.requests).toEqual([]);
});

test("a transport that is still being made when the client stops is never started", async () => {
  const made = deferred();
  const transport = { onUpdate: vi.fn(), start: vi.fn(), stop: vi.fn() };
  const create = vi.fn(() => made.promise.then(() => transport));
  const { client } = await createTestSyncClient({ updateTransport: { create } });
  const start = client.start();
  // Lets the start get as far as creating the transport, which then hangs on `made`.
  await advance();
  client.stop();
  made.resolve();
  expect(await start).toBe(false);
  expect(create).toHaveBeenCalledTimes(1);
  expect(transport.start).not.toHaveBeenCalled();
  // The transport arrives after the stop, so the client still has to stop it, or nobody would.
  expect(transport.stop).toHaveBeenCalled();
});

test("a transport that fails to start is reported, stopped and tried again", async () => {
  const { client, hub, deps } = await createTestSyncClient();
  const failure = new Error("refused");
  // Only the first attempt fails. The start still resolves to true, as a missing event transport
  // does not prevent syncing.
  hub.transport.start.mockRejectedValueOnce(failure);
  expect(await client.start()).toBe(true);
  expect(deps.onError.mock.calls).toEqual([["Failed to start sync update transport.", failure]]);
  expect(hub.transport.stop).toHaveBeenCalledTimes(1);
  expect(hub.transport.start).toHaveBeenCalledTimes(2);
});

test("after an account change no next page, retry or follow-up is requested", async () => {
  const { client, server, store, clearAccount } = await startTestSyncClient();
  server.addSession("sess_2");
  await client.start();
  // Enough messages that the transcript does not fit in one page, which leaves a next page to ask
  // for.
  for (let index = 0; index < 150; index += 1) server.append(SESSION, agentText("line"));
  const releases = [server.holdNext(PAGE), server.holdNext(REFRESH)];
  // Each call leaves further work waiting: the load has a next page, the second refresh of the
  // same session queues behind the first, and the forced load follows the plain one.
  const pending = [
    client.loadMessages(SESSION),
    client.refreshSession(SESSION),
    client.refreshSession(SESSION),
    client.refreshSession("sess_unknown"),
    client.loadMessages("sess_2"),
    client.loadMessages("sess_2", { force: true }),
  ];
  await advance();

  clearAccount();
  const cleared = store.getSnapshot();
  // Emptied after the account is cleared, so that only requests made from then on count.
  server.requests.length = 0;
  for (const release of releases) release();
  // Releases the held responses first, then leaves ample time for a delayed retry to show itself.
  await advance(5000);
  await Promise.all(pending);
  expect(server.requests).toEqual([]);
  // `toBe` compares identity, so even a write that changed nothing visible would fail here if it
  // made a new snapshot.
  expect(store.getSnapshot()).toBe(cleared);
});
