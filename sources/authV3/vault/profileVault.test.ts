/*
 * Exercises AccountProfileVault from creation to removal against in-memory secure stores. Each
 * test gets an empty store and a new vault, acts through the vault's methods, and then checks
 * either what the vault returns or the raw text in the backing map. Several tests edit that map
 * directly or replace the storage methods, to imitate lost keys, damaged records, an app that dies
 * between two writes, or a change that arrives while a slow step is still running. The real
 * cryptography runs throughout, so it has to be initialised before the first test.
 */
import { encodeBase64Url, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { cryptoReady, keyedHash, randomBytes } from "@zanvo/zoda/platform/crypto";
import { memorySecureItems, openSecureStore } from "@zanvo/zoda/platform/secureStore/index.memory";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { PROFILE_PASSKEY_TAG, PROFILE_UNLOCK_KEY_TAG } from "../crypto/contextTags";
import type { ProfileStorage } from "./profileProtectors";
import { type AccountProfileSecrets, validateSecrets } from "./profileRecords";
import { encryptBytes, profileAad } from "./profileSealing";
import { AccountProfileVault, type NewAccountProfile } from "./profileVault";

const INDEX = "zanvo.auth-v3.profile-index";
/**
 * The storage key of the record that both shared fixtures create: a fixed prefix followed by the
 * profile id.
 */
const RECORD = "zanvo.auth-v3.profile.server--ada";
const BIOMETRIC_SERVICE = "zanvo-auth-v3-biometric";
/**
 * The leading zero matters: a PIN is text, and turning it into a number would change it.
 */
const PIN = "0481";

const secrets: AccountProfileSecrets = {
  signingSeed: "seed",
  dpopSigningSeed: "dpop",
  keyExchangePrivateKey: "exchange",
  refreshToken: "first",
  accountContentKey: "content",
  cacheEncryptionKey: "cache",
  transportTickets: {},
};

const device: NewAccountProfile = {
  serverId: " server ",
  serverUrl: " http://127.0.0.1:13040// ",
  accountId: "ada",
  accountName: "Ada",
  protection: "device",
  secrets,
};
const behindPin: NewAccountProfile = { ...device, protection: "pin", pin: PIN };
const profileId = "server--ada";

let items: Map<string, string>;
let storage: ProfileStorage;
let vault: AccountProfileVault;

beforeAll(cryptoReady);

// Clearing the outer map also drops the biometric keys, whose store is opened once when
// profileProtectors.ts loads and is therefore shared by all tests. Keeping a reference to the
// inner map lets a test read or damage raw items without going through the vault.
beforeEach(() => {
  memorySecureItems.clear();
  items = new Map();
  memorySecureItems.set("phone", items);
  storage = openSecureStore("phone");
  vault = new AccountProfileVault(storage);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Reads the refresh token from storage rather than from an open profile object. It unlocks on the
 * way, which closes the profile that was open before, so a test has to unlock again if it needs an
 * open one afterwards.
 */
async function storedToken(): Promise<string> {
  const sessionKey = (await vault.unlock({ profileId, pin: PIN })).exportSessionKey();
  return (await vault.readSecretsWithSessionKey(profileId, sessionKey)).refreshToken;
}

test("a new profile is listed, active and open", async () => {
  const profile = await vault.createProfile(device);
  expect(profile.header).toMatchObject({
    profileId,
    serverId: "server",
    serverUrl: "http://127.0.0.1:13040",
    transportPreference: "auto",
    blockedUntil: null,
  });
  expect(await vault.listProfiles()).toEqual([profile.header]);
  expect(await vault.getActiveProfileId()).toBe(profileId);
  // The vault hands out the same object that it holds as open, not an equal copy.
  expect(vault.getUnlockedProfile()).toBe(profile);

  const again = await vault.unlock({ profileId });
  // Unlocking the same profile again replaces the open object, and the earlier one becomes
  // unusable.
  expect(profile.closed).toBe(true);
  expect(again.secrets).toEqual(secrets);
});

test("selecting or removing a profile closes the open one, and removal deletes only its own keys", async () => {
  // Only Date is faked, so promises and real timers go on working during the asynchronous calls.
  vi.useFakeTimers({ toFake: ["Date"] });
  const ada = await vault.createProfile({ ...behindPin, biometricQuickUnlock: true });
  // One millisecond separates the timestamps of the two profiles, which makes the newest-first
  // order below definite.
  vi.setSystemTime(Date.now() + 1);
  const eve = await vault.createProfile({ ...device, accountId: "eve" });
  expect([ada.closed, eve.closed]).toEqual([true, false]);
  expect(await vault.listProfiles()).toEqual([eve.header, ada.header]);

  await vault.selectProfile(profileId);
  expect(eve.closed).toBe(true);
  expect(await vault.getActiveProfileId()).toBe(profileId);

  const again = await vault.unlock({ profileId: "server--eve" });
  await vault.removeProfile(profileId);
  expect(memorySecureItems.get(BIOMETRIC_SERVICE)?.size).toBe(0);
  // Every item that belongs to a profile has a key ending in its id, so this covers the record,
  // the device key and the pepper at once. The index has no such suffix and stays.
  expect([...items.keys()].filter((key) => key.endsWith(profileId))).toEqual([]);
  // Removing a profile that is not the open one leaves the open one alone.
  expect(vault.getUnlockedProfile()).toBe(again);
  await vault.removeProfile("server--eve");
  expect(again.closed).toBe(true);
  expect(vault.getUnlockedProfile()).toBeNull();
});

// Each creation adds an entry to the one shared index. If two of them read the index before either
// wrote it, the later write would drop the other's entry.
test("profiles created at once are all listed, and share no key or nonce", async () => {
  const profiles = [device, device, behindPin, behindPin];
  await Promise.all(
    profiles.map((profile, index) => vault.createProfile({ ...profile, accountId: `${index}` })),
  );
  expect(await vault.listProfiles()).toHaveLength(4);
  const keys = [...items].filter(([key]) => /device-key|pin-pepper/.test(key));
  // Two device profiles give two device keys and two PIN profiles give two peppers, so four
  // different values.
  expect(new Set(keys.map(([, value]) => value)).size).toBe(4);
  // Each record holds two nonces, one for the payload and one for the wrapped unlock key, so four
  // records give eight.
  expect(new Set([...items.values()].join().match(/"nonce":"[^"]+"/g)).size).toBe(8);
});

// This runs on the real clock. Taking the time once before and once after the Argon2id hash would
// give two different values.
test("a new profile's updatedAt equals its createdAt, however long hashing the PIN took", async () => {
  const { header } = await vault.createProfile(behindPin);
  expect(header.updatedAt).toBe(header.createdAt);
  expect(await vault.listProfiles()).toEqual([header]);
});

// Each case overrides part of a valid device profile. "12٣4" has four characters and passes the
// length check, but its third is a non-ASCII digit, which \d does not match. The case with both
// ids blank also fixes the order of the checks: serverId is reported first.
test.each<[string, Partial<NewAccountProfile>]>([
  [
    "Account profile secret refreshToken is required.",
    { secrets: { ...secrets, refreshToken: " " } },
  ],
  ["PIN must contain at least four numeric digits.", { protection: "pin", pin: "12٣4" }],
  [
    "Biometric quick unlock can only be added to a PIN-protected profile.",
    { biometricQuickUnlock: true },
  ],
  ["serverId is required.", { serverId: " ", accountId: "" }],
  ["accountName is required.", { accountName: "" }],
  ["serverUrl is required.", { serverUrl: "" }],
  ["Remote account servers must use HTTPS.", { serverUrl: "http://192.168.0.2:13040" }],
  ["Passkeys are not supported by this browser.", { protection: "passkey" }],
])("an invalid profile is rejected with %j and nothing is stored", async (message, change) => {
  await expect(vault.createProfile({ ...device, ...change })).rejects.toThrow(message);
  // The store must be completely empty, so validation has to come before the first write,
  // including that of a device key or pepper.
  expect(items.size).toBe(0);
});

test("a paired profile names its computer and the production signaling endpoint", async () => {
  // The endpoint differs from the production one only in letter case. validateSecrets compares
  // URL.href values, in which the host is lower-cased, so it still matches.
  const pairedWebRtc = {
    clientDeviceId: "phone",
    machineId: "desk",
    machineDisplayName: " Ada's   desk ",
    machineSigningPublicKey: "signing",
    machineExchangePublicKey: "exchange",
    signalingEndpoint: buildSettings.signalingEndpoint.replace("signaling", "SIGNALING"),
  };
  const profile = await vault.createProfile({
    ...device,
    pairedMachine: { machineId: "another" },
    secrets: { ...secrets, pairedWebRtc },
  });
  // The machine in the paired secrets wins over the pairedMachine argument, and runs of spaces in
  // its name are collapsed.
  expect(profile.header.pairedMachine).toEqual({ machineId: "desk", displayName: "Ada's desk" });
  const renamed = { ...pairedWebRtc, machineDisplayName: "Studio" };
  await vault.updateSecrets(profile, { pairedWebRtc: renamed });
  const { header } = await vault.unlock({ profileId });
  // The header repeats the name from the encrypted secrets so that it can be read while the
  // profile is locked. A change to the secrets therefore has to update the header as well.
  expect(header.pairedMachine).toEqual({ machineId: "desk", displayName: "Studio" });

  // Returns a function because toThrow has to make the call itself to catch the error.
  const paired = (change: object) => () =>
    validateSecrets({ ...secrets, pairedWebRtc: { ...pairedWebRtc, ...change } });
  expect(paired({ machineId: "" })).toThrow("requires exact client and machine identities");
  expect(paired({ signalingEndpoint: "wss://elsewhere.example/connect" })).toThrow(
    "requires the production Zanvo signaling endpoint",
  );
});

test("failed unlocks block for increasing periods until one succeeds", async () => {
  const start = Date.now();
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await vault.createProfile(behindPin);
  const blocks: number[] = [];
  for (let failure = 1; failure <= 12; failure += 1) {
    // Three digits fail validatePin before any hashing, which keeps twelve failures quick. A
    // malformed PIN still counts as a failed attempt.
    await expect(vault.unlock({ profileId, pin: "048" })).rejects.toThrow("four numeric digits");
    const [header] = await vault.listProfiles();
    expect(header?.failedAttempts).toBe(failure);
    const block = header?.blockedUntil ? header.blockedUntil - Date.now() : 0;
    blocks.push(block / 1000);
    if (block === 0) continue;
    // One millisecond before the block ends even the correct PIN is refused, and the remaining
    // time is rounded up to one second. That refusal is not counted as a failure, or the next
    // round would find failedAttempts one too high.
    vi.setSystemTime(Date.now() + block - 1);
    await expect(vault.unlock({ profileId, pin: PIN })).rejects.toThrow(
      "Too many unlock attempts. Try again in 1 seconds.",
    );
    vi.setSystemTime(Date.now() + 1);
  }
  // Two failures are free. From the third on, the block lasts 2^(n-3) seconds: 1 for the third, 2
  // for the fourth, 256 for the eleventh. The twelfth would give 512 but is capped at 256.
  expect(blocks).toEqual([0, 0, 1, 2, 4, 8, 16, 32, 64, 128, 256, 256]);

  // A well-formed but wrong PIN passes validation, is hashed, and fails only when the unlock key
  // is unwrapped. It starts another block of 256 seconds, which the next line lets pass.
  await expect(vault.unlock({ profileId, pin: "9999" })).rejects.toThrow(
    "Account profile unlock failed.",
  );
  vi.setSystemTime(Date.now() + 256_000);
  const { header } = await vault.unlock({ profileId, pin: PIN });
  expect(header).toMatchObject({ failedAttempts: 0, blockedUntil: null });
});

test("a record cannot be unlocked without its device key or pepper", async () => {
  await vault.createProfile(device);
  await vault.createProfile({ ...behindPin, accountId: "eve" });
  // Each deletion leaves the record itself intact. The correct PIN is not enough for the second
  // profile, because its key is derived from the PIN and the pepper together.
  items.delete("zanvo.auth-v3.device-key.server--ada");
  items.delete("zanvo.auth-v3.pin-pepper.server--eve");
  const message = "This profile cannot be unlocked on this device.";
  await expect(vault.unlock({ profileId })).rejects.toThrow(message);
  await expect(vault.unlock({ profileId: "server--eve", pin: PIN })).rejects.toThrow(message);
});

// The other tests write and read with the same code, so they would still pass if the Argon2id
// cost, the associated data or the field names changed. This fixed record would no longer open.
// Such a change needs a way to read existing records, not new values here.
test("a record that an earlier build stored opens with its PIN", async () => {
  const header = {
    profileId,
    serverId: "server",
    serverUrl: "https://host.example",
    accountId: "ada",
    accountName: "Ada",
    protection: "pin",
    biometricQuickUnlock: false,
    transportPreference: "auto",
    createdAt: 1,
    updatedAt: 1,
    failedAttempts: 0,
    blockedUntil: null,
  };
  const payload = {
    nonce: "BAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQE",
    ciphertext:
      "EsGMffBfOogo0endmxRGyaxTl9MCr0P75-EKWqPM6H1NjTUqTl2a0ktJApWhFq1JZN2csYm5_eDCiy2fbBagjEGWaZuyiT0b-QLMbavkLMGEUb4Erlk11kdunTJQK29lFP5rogikyjA91u8bgCELoDFBvw6SlLaASoama29IZyZOvao5WDghdgZLBumTKtZOvjzZHTlztD1VmJouWPj8JTAKfrPrZotA7Stj_2hMCcRu0V4KPlRJ4z5-Qja7UH-qF9851f1d2kgwQg",
  };
  const wrappedUnlockKey = {
    nonce: "BQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUF",
    ciphertext: "eBDDi8c8r7daJuemQJK28dDQbjOuXE7YcROZxspuDkFfjS9MxoW4s2Cp2JScvGYR",
  };
  const protector = { kind: "pin", salt: "AQEBAQEBAQEBAQEBAQEBAQ", wrappedUnlockKey };
  const format = "zanvo-account-profile-v3";
  const record = { format, header, payload, protector, biometricProtector: null };
  items.set(RECORD, JSON.stringify(record));
  // The pepper is a separate item and not part of the record, so it has to be put in place as
  // well.
  items.set("zanvo.auth-v3.pin-pepper.server--ada", "AgICAgICAgICAgICAgICAgICAgICAgICAgICAgICAgI");
  expect((await vault.unlock({ profileId, pin: PIN })).secrets).toEqual(secrets);
});

test("a payload does not decrypt for another profile or with another key", async () => {
  const ada = (await vault.createProfile(device)).exportSessionKey();
  const eve = (await vault.createProfile({ ...device, accountId: "eve" })).exportSessionKey();
  const failure = "Account profile unlock failed.";
  await expect(vault.readSecretsWithSessionKey(profileId, eve)).rejects.toThrow(failure);
  // Puts Ada's record under Eve's key and then reads it with Ada's own session key. The key fits
  // the payload, so what fails is the binding to the profile id that profileAad provides.
  items.set("zanvo.auth-v3.profile.server--eve", items.get(RECORD) ?? "");
  await expect(vault.readSecretsWithSessionKey("server--eve", ada)).rejects.toThrow(failure);
  // Reading with a session key is not an unlock attempt, so these failures must not move a profile
  // towards a block.
  expect((await vault.listProfiles()).map((header) => header.failedAttempts)).toEqual([0, 0]);
});

test("an error never quotes the secrets that could not be parsed", async () => {
  const { unlockKey } = await vault.createProfile(device);
  const record = JSON.parse(items.get(RECORD) ?? "");
  // The payload is sealed with the right key and associated data, so decryption succeeds and only
  // the JSON parsing fails.
  record.payload = encryptBytes(encodeUtf8("content key"), unlockKey, profileAad(profileId));
  items.set(RECORD, JSON.stringify(record));
  // An Error object makes toThrow compare the whole message. A string would also accept a longer
  // message that quoted the plaintext.
  await expect(vault.unlock({ profileId })).rejects.toThrow(
    new Error("Account profile unlock failed."),
  );
});

test("a profile missing from a lost index reappears when its account is added again", async () => {
  await vault.createProfile(device);
  const set = vi.spyOn(storage, "set");
  await expect(vault.createProfile(device)).rejects.toThrow("already saved on this client.");
  // A duplicate is refused before anything is written, so the keys of the existing profile are not
  // replaced.
  expect(set).not.toHaveBeenCalled();

  // The index is now unreadable, but the record is still in the store.
  items.set(INDEX, "{");
  expect(await vault.listProfiles()).toEqual([]);
  await expect(vault.createProfile(behindPin)).rejects.toThrow(
    "This account is already saved on this client. Choose its existing profile instead",
  );
  expect(await vault.listProfiles()).toHaveLength(1);
  // The rejected call asked for a PIN, yet the profile opens without one: only its index entry was
  // restored, and its protection did not change.
  expect((await vault.unlock({ profileId })).secrets).toEqual(secrets);
});

/** Lets the storage fail after `changes` writes. Resolves to whether the operation succeeded. */
async function cutShort(changes: number, operation: () => Promise<unknown>): Promise<boolean> {
  const { set, remove } = storage;
  let left = changes;
  // Throws before the write takes place. Once the limit is reached every later write fails too, so
  // the operation cannot tidy up after itself, just as if the app had ended.
  const count = (): void => {
    left -= 1;
    if (left < 0) throw new Error("The app is gone.");
  };
  storage.set = async (key, value) => {
    count();
    await set(key, value);
  };
  storage.remove = async (key) => {
    count();
    await remove(key);
  };
  // Turning a rejection into false lets the line below restore the real methods in either case.
  const isDone = await operation().then(
    () => true,
    () => false,
  );
  Object.assign(storage, { set, remove });
  return isDone;
}

test("an interrupted creation stores nothing, and an interrupted removal leaves no unlisted record", async () => {
  for (let changes = 0; changes < 6; changes += 1) {
    items.clear();
    // Success and the presence of the record must agree at every cut-off point. A creation that
    // failed must not leave a record behind.
    expect(await cutShort(changes, () => vault.createProfile(device))).toBe(items.has(RECORD));
    expect(await vault.listProfiles()).toHaveLength(items.has(RECORD) ? 1 : 0);
    // Completes a creation that was cut short, so that the removal below has a profile to work on.
    if (!items.has(RECORD)) await vault.createProfile(device);
    await cutShort(changes, () => vault.removeProfile(profileId));
    // Whatever the removal got done, a record that still exists must still be listed, or the user
    // could no longer reach it.
    expect(await vault.listProfiles()).toHaveLength(items.has(RECORD) ? 1 : 0);
  }
  await vault.removeProfile(profileId);
  // Only an empty index remains, so keys left over from the interrupted rounds are gone as well.
  expect([...items]).toEqual([[INDEX, "[]"]]);
});

test("an interrupted recovery leaves the account to its PIN", async () => {
  // Cuts the replacement off after zero to six writes. At each point the account must open in
  // exactly one known way: without a PIN if the replacement succeeded, otherwise with the old one.
  for (let changes = 0; changes < 7; changes += 1) {
    items.clear();
    await vault.createProfile(behindPin);
    const isRecovered = await cutShort(changes, () => vault.replacePinProfile(device));
    const pin = isRecovered ? undefined : PIN;
    expect((await vault.unlock({ profileId, pin })).secrets).toEqual(secrets);
  }
});

test("a token refreshed while a PIN is being hashed is kept, and every failed attempt is counted", async () => {
  const sessionKey = (await vault.createProfile(behindPin)).exportSessionKey();
  // The token is written while the unlock is still hashing. The unlock must therefore work from
  // the record as it stands after hashing, or it would return the old token and could store it
  // again.
  const [unlocked] = await Promise.all([
    vault.unlock({ profileId, pin: PIN }),
    vault.updateSecretsWithSessionKey(profileId, sessionKey, { refreshToken: "renewed" }),
  ]);
  expect(unlocked.secrets.refreshToken).toBe("renewed");
  expect(await storedToken()).toBe("renewed");

  // If both attempts read a count of zero and each wrote one, the total would be one instead of
  // two.
  await Promise.allSettled(["1", "2"].map((pin) => vault.unlock({ profileId, pin })));
  expect((await vault.listProfiles())[0]?.failedAttempts).toBe(2);
});

test("two changes to one record at once are both kept", async () => {
  const sessionKey = (await vault.createProfile(device)).exportSessionKey();
  const patches = [{ refreshToken: "renewed" }, { cacheEncryptionKey: "fresh" }];
  // Both patches end up in one encrypted payload, so each update has to read, decrypt and rewrite
  // all of it. They must run one after the other, or the second would overwrite the first.
  await Promise.all(
    patches.map((patch) => vault.updateSecretsWithSessionKey(profileId, sessionKey, patch)),
  );
  expect((await vault.unlock({ profileId })).secrets).toMatchObject(Object.assign({}, ...patches));
});

test("a lock while the record is being read stops everything that needs the unlock key", async () => {
  const profile = await vault.createProfile(behindPin);
  const record = items.get(RECORD);
  const changes = Promise.allSettled([
    vault.enableBiometricQuickUnlock(profile),
    vault.updateSecrets(profile, { refreshToken: "late" }),
  ]);
  // Called without awaiting the changes, so both have started but are still waiting for storage.
  // They have to check for the lock again after the read.
  vault.lock();
  const locked = new Error("Account profile is locked.");
  expect(await changes).toEqual(Array(2).fill({ status: "rejected", reason: locked }));
  expect(() => profile.exportSessionKey()).toThrow(locked);
  expect(items.get(RECORD)).toBe(record);
});

test("a profile removed while its PIN is being hashed stays removed", async () => {
  await vault.createProfile(behindPin);
  const { get } = storage;
  const hashing = new Promise<void>((resolve) => {
    storage.get = async (key) => {
      const text = await get(key);
      // The pepper is the last item read before the PIN is hashed, so this is the signal that
      // hashing is about to begin.
      if (key.startsWith("zanvo.auth-v3.pin-pepper.")) resolve();
      return text;
    };
  });
  const unlocking = vault.unlock({ profileId, pin: PIN });
  await hashing;
  // The unlock still holds the record that it read earlier. It must look again before saving its
  // result, or it would bring the removed profile back.
  await vault.removeProfile(profileId);
  await expect(unlocking).rejects.toThrow("Account profile was not found.");
  expect(items.has(RECORD)).toBe(false);
});

test("saving other secrets never restores a spent refresh token", async () => {
  const profile = await vault.createProfile(behindPin);
  const renewed = { refreshToken: "renewed" };
  await vault.updateSecretsWithSessionKey(profileId, profile.exportSessionKey(), renewed);
  // The open profile still has the token "first" in memory. The patch must be applied to the
  // stored secrets, because saving the copy in memory would undo the renewal.
  await vault.updateSecrets(profile, { cacheEncryptionKey: "fresh" });
  expect(await storedToken()).toBe("renewed");

  const open = await vault.unlock({ profileId, pin: PIN });
  expect(open.secrets.cacheEncryptionKey).toBe("fresh");
  await vault.updateSecrets(open, { refreshToken: "own" });
  // A patch that fails validation must leave the stored secrets untouched, which the next line
  // confirms.
  await expect(vault.updateSecrets(open, { signingSeed: "" })).rejects.toThrow("signingSeed");
  expect(await storedToken()).toBe("own");
});

test("quick unlock can be set up again after the device invalidates its key", async () => {
  await vault.createProfile({ ...behindPin, biometricQuickUnlock: true });
  const quickUnlock = () => vault.unlock({ profileId, useBiometric: true });
  expect((await quickUnlock()).secrets).toEqual(secrets);

  const keys = memorySecureItems.get(BIOMETRIC_SERVICE) ?? new Map();
  // A throwing read stands for a cancelled prompt. It counts as a failed attempt but leaves quick
  // unlock configured, unlike the missing key below.
  const cancelled = vi.spyOn(keys, "get").mockImplementation(() => {
    throw new Error("The person cancelled.");
  });
  await expect(quickUnlock()).rejects.toThrow("The person cancelled.");
  expect((await vault.listProfiles())[0]).toMatchObject({
    biometricQuickUnlock: true,
    failedAttempts: 1,
  });
  cancelled.mockRestore();

  // The read now returns nothing, which unwrapBiometric reports as BiometricKeyGoneError. The
  // vault responds by switching quick unlock off in the header and dropping the protector from the
  // record.
  keys.clear();
  await expect(quickUnlock()).rejects.toThrow("Biometric unlock was cancelled or is unavailable.");
  expect((await vault.listProfiles())[0]?.biometricQuickUnlock).toBe(false);
  expect(JSON.parse(items.get(RECORD) ?? "")).toMatchObject({ biometricProtector: null });

  await vault.enableBiometricQuickUnlock(await vault.unlock({ profileId, pin: PIN }));
  expect((await quickUnlock()).header.biometricQuickUnlock).toBe(true);
});

test("the session may be refreshed and the profile locked while the user confirms quick unlock", async () => {
  const profile = await vault.createProfile(behindPin);
  const sessionKey = profile.exportSessionKey();
  const { get } = storage;
  storage.get = async (key) => {
    // Restores the real method first, because the update below reads storage too and would
    // otherwise end up here again.
    storage.get = get;
    const textBeforeRenewal = await get(key);
    await vault.updateSecretsWithSessionKey(profileId, sessionKey, { refreshToken: "renewed" });
    // Hands over text that is already out of date, so writing it back unchanged would lose the
    // renewed token.
    return textBeforeRenewal;
  };
  const keys = new Map<string, string>();
  // Locks the vault at the moment the biometric key is stored, when a device may be showing its
  // prompt. Enabling still succeeds because wrapUnderNewKey wraps the unlock key before it calls
  // the store.
  vi.spyOn(keys, "set").mockImplementationOnce((key, value) => {
    vault.lock();
    return keys.set(key, value);
  });
  memorySecureItems.set(BIOMETRIC_SERVICE, keys);
  await vault.enableBiometricQuickUnlock(profile);
  const unlocked = await vault.unlock({ profileId, useBiometric: true });
  expect(unlocked.secrets).toEqual({ ...secrets, refreshToken: "renewed" });
});

test("quick unlock requires a PIN-protected profile", async () => {
  await expect(vault.enableBiometricQuickUnlock(await vault.createProfile(device))).rejects.toThrow(
    "Set a PIN before enabling biometric unlock.",
  );
});

test("a restart reopens a profile only once, within the time limit, and only if it has no PIN", async () => {
  const now = Date.now();
  await vault.createProfile(device);
  await vault.createProfile({ ...behindPin, accountId: "eve" });
  const reopened = async (id: string, at: number) => {
    await vault.rememberForRestart(id, at);
    const header = await vault.takeProfileToReopen(now);
    // Taking the profile uses up the note, so a second call finds nothing even within the time
    // limit.
    expect(await vault.takeProfileToReopen(now)).toBeNull();
    return header?.profileId ?? null;
  };
  // The limit of 120,000 ms is inclusive and one more millisecond is too old. A time in the future
  // is refused as well, and the last case is recent enough but has a PIN.
  expect(await reopened(profileId, now - 120_000)).toBe(profileId);
  expect(await reopened(profileId, now - 120_001)).toBeNull();
  expect(await reopened(profileId, now + 1)).toBeNull();
  expect(await reopened("server--eve", now)).toBeNull();
});

test("a passkey-protected record unlocks with the passkey's PRF output", async () => {
  const profile = await vault.createProfile(device);
  const output = randomBytes(32);
  const id = randomBytes(16);
  const salt = randomBytes(32);
  const wrappingKey = keyedHash(output, encodeUtf8(PROFILE_PASSKEY_TAG));
  const record = JSON.parse(items.get(RECORD) ?? "");
  // createPasskey always throws, so the test swaps the protector of a device profile instead. The
  // payload can stay as it is, because only the wrapping of the unlock key changes.
  record.protector = {
    kind: "passkey",
    credentialId: encodeBase64Url(id),
    prfSalt: encodeBase64Url(salt),
    wrappedUnlockKey: encryptBytes(profile.unlockKey, wrappingKey, PROFILE_UNLOCK_KEY_TAG),
  };
  items.set(RECORD, JSON.stringify(record));

  const get = vi.fn().mockResolvedValueOnce(null);
  vi.stubGlobal("navigator", { credentials: { get } });
  await expect(vault.unlock({ profileId })).rejects.toThrow("Passkey unlock was cancelled.");
  // evaluatePasskeyPrf makes a view of this buffer, not a copy, and getPasskeyWrappingKey wipes it
  // after use. It is therefore good for one successful unlock only.
  const results = { first: output.buffer };
  get.mockResolvedValue({ getClientExtensionResults: () => ({ prf: { results } }) });
  expect((await vault.unlock({ profileId })).secrets).toEqual(secrets);
  expect(get.mock.lastCall?.[0].publicKey).toMatchObject({
    allowCredentials: [{ type: "public-key", id }],
    userVerification: "required",
    extensions: { prf: { eval: { first: salt } } },
  });
});
