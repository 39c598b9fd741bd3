/*
 * Exercises the account encryption with real cryptography, from wrapping data keys through sealing
 * records to the cache of decrypted values. A fresh account in `account` is built before each
 * test, and tests that need a session register one on it through `openSession`. Failure is mostly
 * provoked by changing a byte, using another key or passing text that is not base64, and the
 * expected outcome is null or a rejection depending on the method. Cache hits are proved either by
 * counting `decrypt` calls or by passing damaged ciphertext that could not have produced the value
 * returned.
 */
import { exchangeKeyPairFromSeed, randomBytes } from "@zanvo/zoda/platform/crypto";
import { beforeEach, expect, test, vi } from "vitest";
import {
  AES256Encryption,
  BoxEncryption,
  decodeBase64,
  Encryption,
  EncryptionCache,
  encodeBase64,
  encodeUTF8,
  encryptBox,
  getPublicKeyForBox,
  SessionEncryption,
} from "./index";

// The spy option keeps the real implementations and only records their calls, so keys and boxes
// are genuine while the disposal test can still get hold of the key pair.
vi.mock("@zanvo/zoda/platform/crypto", { spy: true });

let account: Encryption;
beforeEach(async () => {
  // The key is fixed so that the derived key pair is the same in every run, which the comparison
  // with a literal public key depends on.
  account = await Encryption.create(new Uint8Array(32).fill(7));
});

/**
 * If "session" is already registered, the data key passed here is ignored and the existing
 * encryption is returned. A test that wants a new one has to remove the session first.
 */
async function openSession(dataKey: Uint8Array = randomBytes(32)): Promise<SessionEncryption> {
  await account.initializeSessions([["session", dataKey]]);
  return account.getSessionEncryption("session") as SessionEncryption;
}

const row = (id: string, content: unknown) => ({ id, seq: 1, content, createdAt: 5 });
const message = (id: string, content: unknown) => ({ ...row(id, content), localId: null });

test("the account's content key pair never changes", () => {
  // Every stored data key is wrapped to this key.
  expect(encodeBase64(account.contentPublicKey)).toBe(
    "KNIevSw4alJEhOy//l+fnxcmV30Ng7sAj/sGlPIM3CM=",
  );
});

test("a data key unwraps only for its own account", async () => {
  const dataKey = randomBytes(32);
  const wrapped = await account.encryptEncryptionKey(dataKey);
  expect(await account.decryptEncryptionKey(encodeBase64(wrapped))).toEqual(dataKey);
  // Changing the first byte alters only the version, so `decryptEncryptionKey` returns null before
  // it tries to open the box.
  expect(await account.decryptEncryptionKey(encodeBase64(wrapped.with(0, 1)))).toBeNull();
  const other = await Encryption.create(randomBytes(32));
  expect(await other.decryptEncryptionKey(encodeBase64(wrapped))).toBeNull();
  await expect(account.decryptEncryptionKey("no base64!")).rejects.toThrow();
});

test("disposing wipes the secret key, and no data key is wrapped or unwrapped afterwards", async () => {
  // The last recorded result is the pair made for this test's account. It is the very object the
  // account holds, so the wipe in `dispose` shows up in it.
  const keyPair = vi.mocked(exchangeKeyPairFromSeed).mock.results.at(-1)?.value;
  const wrapped = encodeBase64(await account.encryptEncryptionKey(randomBytes(32)));
  const session = await openSession();
  await session.decryptMetadata(1, await session.encryptMetadata({ title: "cached" }));
  // Deliberately not awaited: the call pauses at `cryptoReady()`, so `dispose` runs before the new
  // data key is wrapped. The wrapping then finds no key pair and throws.
  const fork = account.createConversationForkEncryption();

  account.dispose();
  await expect(fork).rejects.toThrow("The account is locked.");
  await expect(account.decryptEncryptionKey(wrapped)).rejects.toThrow("The account is locked.");
  expect(keyPair.privateKey).toEqual(new Uint8Array(32));
  expect(account.getSessionEncryption("session")).toBeNull();
  // Version 1 was cached above, so null here shows that `dispose` emptied the cache and the
  // damaged bytes really went to decryption.
  expect(await session.decryptMetadata(1, encodeBase64(new Uint8Array(40)))).toBeNull();
});

test("messages are returned in order, and from the cache the second time", async () => {
  const encryptor = new AES256Encryption(randomBytes(32));
  const session = new SessionEncryption("session", encryptor, new EncryptionCache());
  const decrypt = vi.spyOn(encryptor, "decrypt");
  const rows = [
    null,
    row("plain", { t: "plain", c: "AAAA" }),
    row("first", { t: "encrypted", c: await session.encryptRawRecord({ text: "one" }) }),
    row("damaged", { t: "encrypted", c: encodeBase64(randomBytes(60).with(0, 0)) }),
    row("no base64", { t: "encrypted", c: "*" }),
    { ...row("second", { t: "encrypted", c: await session.encryptRaw([2]) }), localId: "local" },
  ];
  const expected = [
    null,
    message("plain", null),
    message("first", { text: "one" }),
    message("damaged", null),
    message("no base64", null),
    { ...message("second", [2]), localId: "local" },
  ];
  expect(await session.decryptMessages(rows)).toEqual(expected);
  expect(await session.decryptMessages(rows)).toEqual(expected);
  // One call covers both passes: the encrypted rows of the first pass go to the encryptor as a
  // batch, and the second pass needs none. The rows that failed are therefore remembered too, as
  // messages with null content.
  expect(decrypt).toHaveBeenCalledTimes(1);
  expect(await session.decryptMessage(undefined)).toBeNull();
});

test("a session's row never comes from another session's cached row of the same id", async () => {
  const ids = ["harmless", "dangerous", "dangerous:1"] as const;
  await account.initializeSessions(ids.map((id) => [id, randomBytes(32)]));
  const shown = async (sessionId: (typeof ids)[number], id: string, command: string) => {
    const session = account.getSessionEncryption(sessionId) as SessionEncryption;
    const c = await session.encryptRaw({ command });
    return (await session.decryptMessage(row(id, { t: "encrypted", c })))?.content;
  };
  // These two calls fill the cache with entries that could be confused with the third. Joined by a
  // plain colon, session "dangerous:1" with row "2" and session "dangerous" with row "1:2" would
  // both give "dangerous:1:2".
  await shown("harmless", "1:2", "ls");
  await shown("dangerous:1", "2", "ls");
  expect(await shown("dangerous", "1:2", "rm -r ~")).toEqual({ command: "rm -r ~" });

  // The server can delete a session and give its id to a new one.
  account.removeSessionEncryption("dangerous");
  // Removing a session keeps its cached messages, so the old "1:2" entry still exists. Only a
  // cache id that also depends on the data key keeps it apart from the new session's row.
  await account.initializeSessions([["dangerous", randomBytes(32)]]);
  expect(await shown("dangerous", "1:2", "rm -r /")).toEqual({ command: "rm -r /" });
});

test("a record decrypts only with the right key and version byte", async () => {
  const session = await openSession();
  const sealed = await session.encryptRaw({ text: "one" });
  expect(await session.decryptRaw(sealed)).toEqual({ text: "one" });
  expect(await session.decryptRaw(encodeBase64(decodeBase64(sealed).with(0, 1)))).toBeNull();
  expect(await session.decryptRaw("*")).toBeNull();
  const [underAnotherKey] = await new AES256Encryption(randomBytes(32)).decrypt([
    decodeBase64(sealed),
  ]);
  expect(underAnotherKey).toBeNull();
});

test("a nonce is never reused", async () => {
  const records = Array.from({ length: 600 }, () => ({}));
  const sealed = await new AES256Encryption(randomBytes(32)).encrypt(records);
  // Bytes 1 to 12 are the nonce, after the version byte. A repeat within the batch would make the
  // set smaller than 600.
  expect(new Set(sealed.map((bytes) => encodeBase64(bytes.slice(1, 13)))).size).toBe(600);
});

test("a data key may be wiped once its session is registered", async () => {
  const dataKey = randomBytes(32);
  const reader = new AES256Encryption(dataKey);
  const session = await openSession(dataKey);
  // `decryptAccountRaw` and `createConversationForkEncryption` rely on this too: they wipe the
  // data key before the encryptor has processed any record.
  dataKey.fill(0);
  const sealed = decodeBase64(await session.encryptRaw({ text: "one" }));
  expect(await reader.decrypt([sealed])).toEqual([{ text: "one" }]);
});

test("metadata and agent states are cached by version, failures are not", async () => {
  const session = await openSession();
  const damaged = encodeBase64(new Uint8Array(40));
  const sealed = await session.encryptMetadata({ title: "one" });

  // The failure at version 1 must leave no entry, or the valid ciphertext on the next line would
  // not be read. Once that succeeds, version 1 is answered from the cache whatever ciphertext is
  // passed.
  expect(await session.decryptMetadata(1, damaged)).toBeNull();
  expect(await session.decryptMetadata(1, sealed)).toEqual({ title: "one" });
  expect(await session.decryptMetadata(1, damaged)).toEqual({ title: "one" });
  expect(await session.decryptMetadata(2, damaged)).toBeNull();
  // Text that is not base64 rejects here, whereas `decryptRaw` and `decryptMessage` turn it into
  // null.
  await expect(session.decryptMetadata(3, "*")).rejects.toThrow();

  expect(await session.decryptAgentState(1, null)).toEqual({});
  expect(await session.decryptAgentState(1, damaged)).toEqual({});
  expect(await session.decryptAgentState(1, sealed)).toEqual({ title: "one" });
  expect(await session.decryptAgentState(1, damaged)).toEqual({ title: "one" });

  account.removeSessionEncryption("session");
  expect(account.getSessionEncryption("session")).toBeNull();
  expect(await session.decryptMetadata(1, damaged)).toBeNull();
  expect(await session.decryptAgentState(1, damaged)).toEqual({});
});

test.each([
  { drop: "removeSessionEncryption", gone: 0 },
  { drop: "forgetSession", gone: 2 },
] as const)("after $drop, $gone of 2 decrypted messages are gone", async (given) => {
  const dataKey = randomBytes(32);
  const session = await openSession(dataKey);
  const c = await session.encryptRaw({ text: "private" });
  const [read, beingRead] = [row("a", { t: "encrypted", c }), row("b", { t: "encrypted", c })];
  await session.decryptMessage(read);
  // Left running while the session is dropped, so the result arrives afterwards. `forgetSession`
  // must keep such a late result out of the cache as well.
  const reading = session.decryptMessage(beingRead);
  account[given.drop]("session");
  await reading;

  // The same data key is used again, so surviving entries can be found. A new key would miss them
  // and hide the difference between the two methods.
  const reopened = await openSession(dataKey);
  const decrypt = vi.spyOn(AES256Encryption.prototype, "decrypt");
  await reopened.decryptMessages([read, beingRead]);
  // Flattening two levels, calls and then arguments, leaves the single ciphertexts. One call with
  // a batch of two counts as 2, and an empty batch as 0.
  expect(decrypt.mock.calls.flat(2)).toHaveLength(given.gone);
  decrypt.mockRestore();
});

test("a registered session keeps its encryption, and one without a key is rejected", async () => {
  const first = await openSession();
  await expect(
    account.initializeSessions([
      ["session", randomBytes(32)],
      ["next", randomBytes(32)],
      ["old", null],
    ]),
  ).rejects.toThrow(
    "openEncryption: missing dataEncryptionKey (pre-migration data is no longer supported)",
  );
  expect(account.getSessionEncryption("session")).toBe(first);
  // Sessions are registered one by one, so those listed before the missing key stay registered
  // although the whole call rejects.
  expect(account.getSessionEncryption("next")).not.toBeNull();
  expect(account.getSessionEncryption("old")).toBeNull();
});

test("a fork's records decrypt with the wrapped data key that accompanies them", async () => {
  const fork = await account.createConversationForkEncryption();
  const [, second] = await fork.encryptRecords([{ text: "one" }, { text: "two" }]);
  // The spy records the promise of the same array that `decryptAccountRaw` later wipes, which lets
  // the test inspect it afterwards.
  const unwrap = vi.spyOn(account, "decryptEncryptionKey");
  expect(await account.decryptAccountRaw(fork.dataEncryptionKey, second as string)).toEqual({
    text: "two",
  });
  // The unwrapped key is wiped after use.
  expect(await unwrap.mock.results[0]?.value).toEqual(new Uint8Array(32));
  expect(await account.decryptAccountRaw("*", second as string)).toBeNull();
  const otherFork = await account.createConversationForkEncryption();
  // The other fork's key unwraps correctly for this account but did not seal the record, so here
  // the record's decryption fails, not the unwrapping.
  expect(await account.decryptAccountRaw(otherFork.dataEncryptionKey, second as string)).toBeNull();
  const other = await Encryption.create(randomBytes(32));
  expect(await other.decryptAccountRaw(fork.dataEncryptionKey, second as string)).toBeNull();
});

test("boxed records decrypt only with their own seed", async () => {
  const seed = randomBytes(32);
  const sealed = await new BoxEncryption(seed).encrypt([{ text: "one" }, [2]]);
  expect(await new BoxEncryption(seed).decrypt(sealed)).toEqual([{ text: "one" }, [2]]);
  expect(await new BoxEncryption(randomBytes(32)).decrypt(sealed)).toEqual([null, null]);

  // This box opens with the right seed, but its content is not JSON. That rejects the whole call,
  // unlike a box that cannot be opened, which yields null in its place.
  const noRecord = encryptBox(encodeUTF8("private words"), getPublicKeyForBox(seed));
  await expect(new BoxEncryption(seed).decrypt([noRecord])).rejects.toThrow(
    new Error("The decrypted record is not valid JSON."),
  );
});

test("the cache evicts the least recently used entry", () => {
  const cache = new EncryptionCache();
  for (let index = 0; index < 1000; index += 1) {
    cache.setCachedMessage(`${index}`, message(`${index}`, null));
  }
  // Reading counts as use: "0" moves to the newest position, leaving "1" as the oldest of the 1000
  // entries when "1000" is added.
  cache.getCachedMessage("0");
  cache.setCachedMessage("1000", message("1000", null));
  expect(cache.getCachedMessage("0")).not.toBeNull();
  expect(cache.getCachedMessage("1")).toBeNull();

  cache.setCachedMetadata("a", 1, {});
  cache.setCachedAgentState("a", 1, {});
  cache.setCachedMetadata("ab", 1, {});
  // The prefix includes the closing quote and colon of the session id, so clearing "a" leaves "ab"
  // alone. Messages stay, and since the limit applies to each kind separately, the total can be
  // 1001.
  cache.clearSessionCache("a");
  expect(cache.getStats()).toEqual({
    agentStates: 0,
    metadata: 1,
    messages: 1000,
    totalEntries: 1001,
  });
  cache.clearAll();
  expect(cache.getStats().totalEntries).toBe(0);
});
