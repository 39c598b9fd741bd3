/*
 * Tests what is particular to the per-browser vault: its encrypted records, its keys, its limit on
 * attempts and its passkeys. The tests drive the vault through its public methods, and reach past
 * it into the database to inspect or damage what it stored. A stubbed authenticator lets them run
 * code while a passkey prompt is open. Each test starts with an empty database, and the clock and
 * globals are restored afterwards.
 */
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BrowserProfileSecrets } from "../profileTypes";
import { clearVaultDatabase, newProfile, vaultDatabase } from "../testing/testProfiles";
import { signAttemptState } from "./attemptGuard";
import { AuthV3ProfileVault } from "./authV3ProfileVault";
import { generateHmacKey } from "./profileProtectors";
import type { BrowserProfileRecord } from "./profileRecord";

// Spying keeps the real cryptography in place, while a single test can still make `cryptoReady`
// fail once.
vi.mock("@zanvo/zoda/platform/crypto", { spy: true });

const vault = new AuthV3ProfileVault();
const ID = "server::ada";
const ADA = { serverIdentity: "server", accountId: "ada" };

beforeEach(clearVaultDatabase);
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const readRecord = () =>
  vaultDatabase.request<BrowserProfileRecord>("profiles", "readonly", (store) => store.get(ID));
/**
 * Writes the record as given, without renewing its MAC. That makes it fit for imitating an edit
 * from outside the vault.
 */
const putRecord = (record: object) =>
  vaultDatabase.request("profiles", "readwrite", (store) => store.put(record, ID));
const keyIds = () => vaultDatabase.request("keys", "readonly", (store) => store.getAllKeys());
const deleteKey = (id: string) =>
  vaultDatabase.request("keys", "readwrite", (store) => store.delete(id));

/** An authenticator whose PRF output is the salt itself. `prompt` runs while the person is asked. */
function installPasskeys(prompt: () => Promise<unknown> = async () => undefined): void {
  class Credential {
    readonly rawId = new Uint8Array([1, 2, 3]).buffer;
    /**
     * Left out on creation, so a new credential reports no PRF output. The vault has to obtain it
     * through `get`, and that is how a prompt can also fail while a profile is being created.
     */
    constructor(private readonly first?: Uint8Array) {}
    /**
     * The copy made by `slice` has a buffer of exactly the salt's length, even if the salt is a
     * view into a larger one.
     */
    getClientExtensionResults = () => ({ prf: { results: { first: this.first?.slice().buffer } } });
  }
  vi.stubGlobal("PublicKeyCredential", Credential);
  vi.stubGlobal("navigator", {
    credentials: {
      create: async () => new Credential(),
      async get(options: { publicKey: { extensions: { prf: { eval: { first: Uint8Array } } } } }) {
        // Awaited before the credential is returned, so a test can change the database or reject
        // at this point of an unlock.
        await prompt();
        return new Credential(options.publicKey.extensions.prf.eval.first);
      },
    },
  });
}

test("keeps secrets encrypted, under keys that cannot be exported", async () => {
  await vault.createProfile(newProfile("ada"));
  expect(JSON.stringify(await readRecord())).not.toContain("secret");
  const keys = await vaultDatabase.request<CryptoKey[]>("keys", "readonly", (store) =>
    store.getAll(),
  );
  // A device-protected profile has two keys, one for the device and one for the attempt guard.
  expect(keys.map(({ extractable }) => extractable)).toEqual([false, false]);
});

test("a profile opens with the secrets that it has", async () => {
  // Leaves out one secret entirely. A blank one is refused on creation, but a missing one is
  // accepted and must not appear on unlock.
  const { cacheEncryptionKey: _, ...secrets } = newProfile("ada").secrets;
  await vault.createProfile(newProfile("ada", { secrets: secrets as BrowserProfileSecrets }));
  expect((await vault.unlock(ID)).secrets).toEqual(secrets);
});

test("refuses common PINs and tokens, and derives from the PIN as typed", async () => {
  // The leading blank does not get a common PIN past the check. The call throws synchronously,
  // hence the function around it.
  expect(() => vault.assertProtection("pin", " 1234")).toThrow("Choose a less common PIN.");
  const secrets = { ...newProfile("ada").secrets, refreshToken: "token" };
  await expect(vault.createProfile(newProfile("ada", { secrets }))).rejects.toThrow(
    "must not contain",
  );

  await vault.createProfile(newProfile("ada", { protection: "pin", pin: " 4071" }));
  // Two wrong tries are the most that fit here, as a third would block the right PIN that follows.
  for (const wrong of ["4071", "1234"]) {
    await expect(vault.unlock(ID, wrong)).rejects.toThrow("The profile could not be unlocked.");
  }
  await vault.unlock(ID, " 4071");
});

test("a PIN opens also with blanks around it, and a wrong one then counts once", async () => {
  await vault.createProfile(newProfile("ada", { protection: "pin", pin: "4071" }));
  // The PIN was saved without blanks, so blanks added while typing must not lock the person out.
  await vault.unlock(ID, " 4071\n");
  await expect(vault.unlock(ID, "4072 ")).rejects.toThrow("The profile could not be unlocked.");
  // Trying a PIN both as typed and without its blanks must still cost only one attempt.
  expect((await readRecord()).header.failedAttempts).toBe(1);
});

test("does not count an attempt for which the crypto library could not be loaded", async () => {
  await vault.createProfile(newProfile("ada", { protection: "pin", pin: "4071" }));
  vi.mocked(cryptoReady).mockRejectedValueOnce(new Error("Offline."));
  await expect(vault.unlock(ID, "4071")).rejects.toThrow("Offline.");
  expect((await readRecord()).header.failedAttempts).toBe(0);
});

test("blocks from the third failure on, without counting blocked attempts, and ends at ten", async () => {
  // Only the date is faked. Faking the timers as well could stall the asynchronous work of the
  // vault.
  vi.useFakeTimers({ toFake: ["Date"] });
  await vault.createProfile(newProfile("ada", { protection: "pin", pin: "4071" }));
  const blockedSeconds = [];
  const outlooks = [];
  for (let failure = 1; failure <= 10; failure += 1) {
    const error = await vault.unlock(ID, "1").catch((reason: Error) => reason);
    // Takes the first word after the usual message: a number while tries remain, "This" once none
    // are left, and an empty text before the announcements begin.
    const [, outlook] = /at least four digits\. ?(\w*)/.exec(String(error)) ?? [];
    outlooks.push(outlook);
    const until = (await readRecord()).header.blockedUntil ?? Date.now();
    blockedSeconds.push((until - Date.now()) / 1000);
    // Even the right PIN is refused during a block. Had this call been counted, the next block
    // would last 8 seconds instead of 4.
    if (failure === 3) await expect(vault.unlock(ID, "4071")).rejects.toThrow("in 2 seconds.");
    // Moves the clock to the end of the block, so the next round is a real attempt. Without a
    // block the time stays as it is.
    vi.setSystemTime(until);
  }
  // The tenth failure gives 2 to the power of 8, or 256 seconds, which is still below the limit of
  // 900.
  expect(blockedSeconds).toEqual([0, 0, 2, 4, 8, 16, 32, 64, 128, 256]);
  // The seventh failure is the first to be announced, with 10 - 7 = 3 tries left.
  expect(outlooks).toEqual(["", "", "", "", "", "", "3", "2", "1", "This"]);
  // The last block has already run out here, so this refusal comes from the count alone.
  await expect(vault.unlock(ID, "4071")).rejects.toThrow("after too many failed attempts");
  expect(await vault.canUnlock(ADA)).toBe(false);
});

test("a block that began while the clock was ahead ends when the clock is set right", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  await vault.createProfile(newProfile("ada", { protection: "pin", pin: "4071" }));
  const now = Date.now();
  vi.setSystemTime(now + 86_400_000);
  for (let failure = 1; failure <= 3; failure += 1) await vault.unlock(ID, "1").catch(() => null);
  await expect(vault.unlock(ID, "4071")).rejects.toThrow("in 2 seconds.");
  // Seen from the corrected clock, the block would end more than a day from now. No block lasts
  // longer than 900 seconds, so it must not be honored.
  vi.setSystemTime(now);
  await vault.unlock(ID, "4071");
});

// The edits leave the old MAC in place, so it no longer fits the header. The lost keys and the
// older format have nothing wrong with their count, yet must fail with a message of their own or
// as a modified state.
test.each<[string, (record: BrowserProfileRecord) => Promise<unknown>, string]>([
  [
    "an edited failure count",
    (record) => putRecord({ ...record, header: { ...record.header, failedAttempts: -5 } }),
    "unlock state was modified",
  ],
  [
    "an edited block time",
    (record) => putRecord({ ...record, header: { ...record.header, blockedUntil: 1 } }),
    "unlock state was modified",
  ],
  ["a lost guard key", () => deleteKey(`attempt-guard:${ID}`), "unlock state was modified"],
  ["a lost device key", () => deleteKey(`device:${ID}`), "cannot be unlocked on this browser"],
  ["an older format", (record) => putRecord({ ...record, recordVersion: 0 }), "predates"],
])("a profile with %s no longer opens, but can be replaced", async (_damage, damage, message) => {
  await vault.createProfile(newProfile("ada"));
  expect(await vault.canUnlock(ADA)).toBe(true);
  await damage(await readRecord());
  await expect(vault.unlock(ID)).rejects.toThrow(message);
  expect(await vault.canUnlock(ADA)).toBe(false);
  // A damaged record still occupies its account, so only an explicit replacement may overwrite it.
  await expect(vault.createProfile(newProfile("ada"))).rejects.toThrow("already saved");
  await vault.replaceProfile(newProfile("ada"));
  await vault.unlock(ID);
});

test("a failed replacement keeps the old profile; a successful one drops its keys", async () => {
  await vault.createProfile(newProfile("ada"));
  const withPasskey = newProfile("ada", { protection: "passkey" });
  installPasskeys(() => Promise.reject(new Error("Dismissed.")));
  await expect(vault.replaceProfile(withPasskey)).rejects.toThrow("Dismissed.");
  // Opening without a prompt shows that the device-protected record and its key survived the
  // dismissed replacement.
  await vault.unlock(ID);

  installPasskeys();
  await vault.replaceProfile(withPasskey);
  // The device key of the old profile is gone. A passkey profile stores no such key and needs only
  // its attempt guard.
  expect(await keyIds()).toEqual([`attempt-guard:${ID}`]);
  expect((await vault.unlock(ID)).secrets).toEqual(withPasskey.secrets);
  await vault.removeProfile(ID);
  expect(await keyIds()).toEqual([]);
});

test("a record that a window without locks deletes during the prompt is not written back", async () => {
  installPasskeys();
  await vault.createProfile(newProfile("ada", { protection: "passkey" }));
  // The database is emptied while the prompt is open, after the unlock has begun.
  installPasskeys(clearVaultDatabase);
  await expect(vault.unlock(ID)).rejects.toThrow("Account profile was not found.");
  expect(await readRecord()).toBeUndefined();
});

test("an unlock does not hand out the secrets of a profile that was replaced during the prompt", async () => {
  installPasskeys();
  await vault.createProfile(newProfile("ada", { protection: "passkey" }));
  const older = await readRecord();
  // Like a window without locks, this writes past the unlock that is waiting.
  installPasskeys(() => putRecord({ ...older, payload: { ...older.payload, iv: "newer" } }));
  await expect(vault.unlock(ID)).rejects.toThrow("Account profile was not found.");
  // The altered `iv` does not touch the MAC, which covers only the profile id, the count and the
  // block time. The unchanged header shows that the waiting unlock wrote nothing over the newer
  // record.
  expect((await readRecord()).header).toEqual(older.header);
});

test("the right PIN is not enough without this browser's pepper, and no export skips it", async () => {
  await vault.createProfile(newProfile("ada", { protection: "pin", pin: "4071" }));
  expect(await vault.exportDeviceProfileForSharedVault(ID)).toBeNull();
  const otherPepper = await generateHmacKey(["sign"]);
  // Replaces the pepper under its own id, so the record and the PIN stay right and only the key
  // derived from them differs.
  await vaultDatabase.request("keys", "readwrite", (store) =>
    store.put(otherPepper, `pin-pepper:${ID}`),
  );
  await expect(vault.unlock(ID, "4071")).rejects.toThrow("The profile could not be unlocked.");
});

test("cancelled passkey prompts close no account, nor do those that were counted once", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  installPasskeys();
  const created = await vault.createProfile(newProfile("ada", { protection: "passkey" }));
  // A second must pass, or the new `updatedAt` could equal the one from creation.
  vi.setSystemTime(Date.now() + 1000);
  installPasskeys(() => Promise.reject(new DOMException("Dismissed.", "NotAllowedError")));
  // Four failures are more than the two that a PIN profile allows before its first block.
  for (let prompt = 0; prompt < 4; prompt += 1) {
    await expect(vault.unlock(ID)).rejects.toThrow("Dismissed.");
  }
  const record = await readRecord();
  // The profile counts as used, which the list of profiles shows.
  expect(record.header).toEqual({ ...created.header, updatedAt: Date.now() });

  const header = { ...record.header, failedAttempts: 10, blockedUntil: Date.now() + 256_000 };
  const guardKey = await vaultDatabase.request<CryptoKey>("keys", "readonly", (store) =>
    store.get(record.attemptGuardKeyId),
  );
  // Signed with the profile's real guard key, so the state passes as genuine. The unlock below
  // then succeeds because passkeys ignore the count, and it resets the count to 0.
  await putRecord({ ...record, header, attemptGuard: await signAttemptState(header, guardKey) });
  installPasskeys();
  expect(await vault.canUnlock(ADA)).toBe(true);
  expect((await vault.unlock(ID)).header.failedAttempts).toBe(0);
});

test("a passkey with another PRF output does not open the profile", async () => {
  installPasskeys();
  await vault.createProfile(newProfile("ada", { protection: "passkey" }));
  const record = await readRecord();
  // The stubbed authenticator returns the salt as its output, so another salt gives another
  // output. The header and its MAC stay valid, which leaves decryption as the step that fails.
  await putRecord({ ...record, protector: { ...record.protector, prfSalt: btoa("x".repeat(32)) } });
  await expect(vault.unlock(ID)).rejects.toThrow("The profile could not be unlocked.");
});
