/*
 * Exercises the choice between the shared device vault and the per-browser one, the import of
 * existing profiles into the shared vault, and the handling of the shared JSON document. Requests
 * go through a stubbed `fetch` to an emulated device vault, whose stored text tests read and
 * replace through `server.document`. The per-browser side runs on the IndexedDB stores of the
 * fixtures. Both sides are reset before each test, while the cache of chosen vaults is not, which
 * is why URLs must be fresh.
 */
import * as crypto from "@zanvo/zoda/platform/crypto";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createDeviceVault } from "../../dev/platform/browser/deviceVault";
import { answer } from "../../dev/platform/serve";
import { AuthV3ProfileVault } from "./perBrowser/authV3ProfileVault";
import type { BrowserProfileVault } from "./profileTypes";
import { SharedDeviceBrowserVault } from "./sharedDevice/sharedDeviceBrowserVault";
import {
  clearVaultDatabase,
  newProfile,
  RECOVERY_KEY,
  vaultDatabase,
} from "./testing/testProfiles";
import { createBrowserProfileVault } from "./vaultSelection";

const legacy = new AuthV3ProfileVault();
const capabilities = { fetch: () => Response.json({ serverIdentity: "server" }) };
/**
 * The `fetch` mock reads this variable on each call, so the new instance assigned before each test
 * takes effect without rebuilding the mock.
 */
let server = createDeviceVault({ offered: true });
/**
 * The host and port play no part in the answer, so vaults made for different URLs all see the same
 * document, as several browsers on one device would.
 */
const fetch = vi.fn((url: string, init: RequestInit) =>
  answer(url.endsWith("/capabilities") ? [capabilities] : [server], new Request(url, init)),
);

/** The choice of a vault is cached by URL, so each test takes a new one. */
let port = 20_000;
const newServerUrl = () => `http://localhost:${port++}`;

beforeEach(async () => {
  await clearVaultDatabase();
  server = createDeviceVault({ offered: true });
  // The reset must clear recorded calls and overrides yet bring back the implementation given to
  // `vi.fn`, since later tests depend on its answers.
  fetch.mockReset();
  vi.stubGlobal("fetch", fetch);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

describe("the choice of the vault", () => {
  test.each([
    "https://zanvo.example",
    "https://localhost.example",
    "https://127.0.0.1@far.example",
  ])("the remote server %s gets the per-browser vault without any request", async (url) => {
    expect(await createBrowserProfileVault(url)).toBeInstanceOf(AuthV3ProfileVault);
    expect(fetch).not.toHaveBeenCalled();
  });

  // The same URL is used for both calls. They do not share a cached choice, because the cache key
  // also holds whether the shared vault is required.
  test("a local server without the route does too, except in the desktop shell", async () => {
    server.offered = false;
    const url = newServerUrl();
    expect(await createBrowserProfileVault(url)).toBeInstanceOf(AuthV3ProfileVault);
    await expect(
      createBrowserProfileVault(url, { requireSharedWhenPreferred: true }),
    ).rejects.toThrow("The local shared device vault is not ready.");
  });

  test.each([
    [() => Promise.reject(new TypeError("Failed to fetch")), "Failed to fetch"],
    [async () => new Response(null, { status: 503 }), "HTTP 503"],
  ])(
    "a server that is still starting fails it, and the next call asks again",
    async (reply, message) => {
      const url = newServerUrl();
      // The replacement reply lasts until the returned promise settles. The call after it reaches
      // the emulated server, and succeeds only because the rejected choice was removed from the
      // cache.
      await fetch.withImplementation(reply, () =>
        expect(createBrowserProfileVault(url)).rejects.toThrow(message),
      );
      const vault = await createBrowserProfileVault(url);
      expect(vault).toBeInstanceOf(SharedDeviceBrowserVault);
      // Trailing slashes are stripped from the cache key, so both spellings of the URL yield the
      // very same object.
      expect(await createBrowserProfileVault(`${url}/`)).toBe(vault);
    },
  );
});

/**
 * Sorting makes the comparisons independent of the order in which a vault lists its profiles.
 */
const accountsOf = async (vault: BrowserProfileVault) =>
  (await vault.listProfiles()).map(({ profileId }) => profileId).sort();

describe("the first use of the shared vault", () => {
  test("adds this browser's accounts to those of others, and opens its own first", async () => {
    // Saved straight to the shared vault, this profile stands for one that another browser added
    // earlier.
    await new SharedDeviceBrowserVault(newServerUrl()).createProfile(newProfile("grace"));
    await legacy.createProfile(newProfile("ada"));
    const vault = await createBrowserProfileVault(newServerUrl());
    expect(await accountsOf(vault)).toEqual(["v3:server:ada", "v3:server:grace"]);
    expect(vault.openFirst).toBe("v3:server:ada");

    // A tab from before the move still writes to the browser's own vault.
    await legacy.createProfile(newProfile("late"));
    // A fresh URL misses the cache, so the selection and its import run again over the same two
    // stores.
    const next = await createBrowserProfileVault(newServerUrl());
    expect(await accountsOf(next)).toContain("v3:server:late");
    // With no account left to import, this opening has none to put first.
    expect((await createBrowserProfileVault(newServerUrl())).openFirst).toBeNull();
  });

  test("leaves profiles that cannot move yet where they still open", async () => {
    await legacy.createProfile(newProfile("ada"));
    // Version 2 is not a format that this code writes to, so the import cannot store anything. The
    // profile stays usable under its per-browser id `server::ada`, not the shared form
    // `v3:server:ada`.
    const document = '{"version":2,"profiles":[{}]}';
    server.document = document;
    const vault = await createBrowserProfileVault(newServerUrl());
    expect(await accountsOf(vault)).toEqual(["server::ada"]);
    expect((await vault.unlock("server::ada")).secrets).toEqual(newProfile("ada").secrets);
    expect(server.document).toBe(document);

    // A document of JSON null counts as nothing stored yet, so the next opening can move the
    // profile and its id changes to the shared form.
    server.document = "null";
    const next = await createBrowserProfileVault(newServerUrl());
    expect(await accountsOf(next)).toEqual(["v3:server:ada"]);
  });

  // A PIN profile cannot be moved without its PIN, so the opened vault has to serve it from the
  // per-browser store. It still counts as saved, which is why creating the same account again is
  // refused.
  test("keeps a PIN profile beside the shared ones until it is replaced or removed", async () => {
    const pin = newProfile("pin", { protection: "pin", pin: "4071" });
    await legacy.createProfile(pin);
    const vault = await createBrowserProfileVault(newServerUrl());
    expect((await vault.unlock("server::pin", "4071")).secrets).toEqual(pin.secrets);
    expect(await vault.canUnlock(pin)).toBe(true);
    await expect(vault.createProfile(pin)).rejects.toThrow("already saved");

    // The replacement uses device protection and goes to the shared vault. The PIN entry must
    // disappear with it, or the account would be listed twice.
    await vault.replaceProfile(newProfile("pin"));
    expect(await accountsOf(vault)).toEqual(["v3:server:pin"]);
    await vault.removeProfile("v3:server:pin");
    expect(await accountsOf(vault)).toEqual([]);
  });

  test("takes this server's device profiles, and does so only once", async () => {
    await legacy.createProfile(newProfile("ada"));
    await legacy.createProfile(newProfile("bob"));
    await legacy.createProfile(newProfile("pin", { protection: "pin", pin: "4071" }));
    // This profile belongs to another server identity, so it appears in neither form in the list
    // below.
    await legacy.createProfile(newProfile("far", { serverIdentity: "other" }));
    await legacy.selectProfile("server::ada");

    const vault = await createBrowserProfileVault(newServerUrl());
    const ids = await accountsOf(vault);
    expect(ids).toEqual(["server::pin", "v3:server:ada", "v3:server:bob"]);
    // The selection made under the id `server::ada` follows the profile to its new shared id.
    expect(await vault.getActiveProfileId()).toBe("v3:server:ada");
    expect((await vault.unlock("v3:server:bob")).secrets).toEqual(newProfile("bob").secrets);

    // Once everything is removed, another opening must not bring the imported profiles back from
    // the per-browser store.
    for (const id of ids) await vault.removeProfile(id);
    expect(await (await createBrowserProfileVault(newServerUrl())).listProfiles()).toEqual([]);
  });

  test("skips a profile whose data is damaged", async () => {
    await legacy.createProfile(newProfile("ada"));
    await legacy.createProfile(newProfile("bob"));
    const damaged = await vaultDatabase.request<object>("profiles", "readonly", (store) =>
      store.get("server::bob"),
    );
    // Only the encrypted payload is replaced. The rest of the record stays intact, so the damage
    // shows when the profile is decrypted, and it must not stop the import of the other one.
    await vaultDatabase.request("profiles", "readwrite", (store) =>
      store.put({ ...damaged, payload: { iv: "?", ciphertext: "?" } }, "server::bob"),
    );
    const vault = await createBrowserProfileVault(newServerUrl());
    expect(await vault.listProfiles()).toMatchObject([{ accountId: "ada" }]);
  });

  test("never unlocks another server's profile, and imports only this server's", async () => {
    const far = newProfile("far", { serverIdentity: "other" });
    const { header, secrets } = await legacy.createProfile(far);
    // Spying on the prototype also catches instances that the selection creates itself, not just
    // `legacy`.
    const unlock = vi.spyOn(AuthV3ProfileVault.prototype, "unlock");
    const url = newServerUrl();
    await createBrowserProfileVault(url);
    expect(unlock).not.toHaveBeenCalled();

    const shared = new SharedDeviceBrowserVault(url);
    // The last argument is the identity that the server reports. The profile carries "other", so
    // importing as "server" is refused, the first matching import adds one profile, and a repeat
    // adds none.
    const importAs = (identity: string) =>
      shared.importLegacyDeviceProfiles([{ ...far, header, secrets }], null, identity);
    await expect(importAs("server")).rejects.toThrow("not eligible");
    expect(await importAs("other")).toBe(1);
    expect(await importAs("other")).toBe(0);
  });

  test("skips a profile that cannot be moved and spends none of its attempts", async () => {
    await legacy.createProfile(newProfile("ada"));
    await legacy.createProfile(newProfile("bob"));
    // Without its device key the profile is still listed but can no longer be decrypted.
    await vaultDatabase.request("keys", "readwrite", (store) => store.delete("device:server::bob"));
    const vault = await createBrowserProfileVault(newServerUrl());
    expect(await vault.listProfiles()).toMatchObject([{ accountId: "ada" }]);
    // Both records are still present, so moving ada copied the profile and left the original. The
    // zeros show that the failed move of bob was not counted as an unlock attempt.
    expect(await legacy.listProfiles()).toMatchObject([
      { failedAttempts: 0 },
      { failedAttempts: 0 },
    ]);
  });
});

describe("the shared document", () => {
  const vault = new SharedDeviceBrowserVault("http://127.0.0.1:13040");

  // The cases are an unsupported version, a missing version, and profiles held in an object where
  // an array is expected. Reading tolerates them, but writing must refuse, since it would destroy
  // data that another client may understand.
  test.each([
    { version: 2, profiles: [] },
    { profiles: [{ header: {} }] },
    { version: 1, profiles: { ada: {} } },
  ])("%j reads as empty and is never overwritten", async (stored) => {
    server.document = JSON.stringify(stored);
    expect(await vault.listProfiles()).toEqual([]);
    await expect(vault.createProfile(newProfile("ada"))).rejects.toThrow("left unchanged");
    expect(JSON.parse(server.document)).toEqual(stored);
  });

  test("is not overwritten when it arrives cut off", async () => {
    // Text that is not valid JSON gets its own error, distinct from that of a document which
    // parses but has an unsupported shape.
    server.document = '{"version":1,"profiles":[{"secrets":';
    await expect(vault.createProfile(newProfile("ada"))).rejects.toThrow("could not be read");
  });

  test("reports an entry without its secrets as one that cannot be unlocked", async () => {
    const { header } = await vault.createProfile(newProfile("ada"));
    expect(await vault.canUnlock(header)).toBe(true);
    // The entry is rebuilt from its header alone, so the profile is still known while nothing is
    // left to unlock.
    server.document = JSON.stringify({ version: 1, profiles: [{ header }] });
    expect(await vault.canUnlock(header)).toBe(false);
  });

  test("does not count a wrong PIN against the profile that replaced the tried one", async () => {
    const { header } = await vault.createProfile(
      newProfile("ada", { protection: "pin", pin: "4071" }),
    );
    // The profile is replaced while the key is being derived from the PIN. When the unlock comes
    // to record its failure, the profile it tried is gone, so it must report that and leave the
    // new one's counter at 0.
    vi.spyOn(crypto, "argon2id").mockImplementationOnce(async () => {
      await vault.replaceProfile(newProfile("ada"));
      return new Uint8Array(32);
    });
    await expect(vault.unlock(header.profileId, "4072")).rejects.toThrow("was not found");
    expect(await vault.listProfiles()).toMatchObject([{ failedAttempts: 0 }]);
  });

  test("keeps what other clients wrote and this build cannot read", async () => {
    // Neither the extra top-level field nor the unreadable entry may be dropped. The new profile
    // is appended behind that entry, hence the empty pattern in second place.
    server.document = JSON.stringify({ version: 1, extra: 1, profiles: [{ future: true }] });
    await vault.createProfile(newProfile("ada"));
    expect(JSON.parse(server.document)).toMatchObject({
      extra: 1,
      profiles: [{ future: true }, {}],
    });
  });

  test("keeps every field of an entry whose header changes", async () => {
    const { header } = await vault.createProfile(newProfile("ada"));
    const { profiles } = JSON.parse(server.document);
    const unreadable = { protector: { kind: "key", slot: 1 }, payload: 7 };
    const future = { transportPreference: "relay", colour: "green" };
    // The entry mixes a protector and payload in an unfamiliar form with unknown header fields.
    // Confirming the recovery key has to change the header within this raw entry, because
    // rebuilding it from the known fields would lose the rest.
    const written = { ...profiles[0], ...unreadable, header: { ...header, ...future } };
    server.document = JSON.stringify({ version: 1, profiles: [written] });
    await vault.confirmRecovery(header.profileId, RECOVERY_KEY);
    const [entry] = JSON.parse(server.document).profiles;
    expect(entry).toMatchObject({ ...unreadable, header: future });
    expect(entry.header.recoveryConfirmedAt).toBeGreaterThan(0);
  });

  test("loses no profile when another browser writes a document that it read before", async () => {
    // Another address is another origin, whose windows share no lock with this one's.
    const other = new SharedDeviceBrowserVault("http://localhost:13040");
    await other.createProfile(newProfile("old"));
    // The current implementation is captured before it is replaced. Looking it up inside the
    // wrapper would make the wrapper call itself.
    const answerNow = fetch.getMockImplementation() ?? fetch;
    let release = (): void => undefined;
    const ownWrite = new Promise<void>((resolve) => {
      release = resolve;
    });
    fetch.mockImplementation(async (url, init) => {
      const isOther = url.includes("localhost");
      // The other browser's writes wait until this one's write has been answered, so they are
      // based on a document that has changed since it was read. Both new accounts must survive,
      // and the removal must still hold.
      if (init.method === "PUT" && isOther) await ownWrite;
      const response = await answerNow(url, init);
      if (init.method === "PUT" && !isOther) release();
      return response;
    });
    await Promise.all([
      other.removeProfile("v3:server:old"),
      other.createProfile(newProfile("bob")),
      vault.createProfile(newProfile("ada")),
    ]);
    const accounts = (await vault.listProfiles()).map(({ accountId }) => accountId);
    expect(accounts.sort()).toEqual(["ada", "bob"]);
  });

  test("is not written by an unlock that changes nothing", async () => {
    await vault.createProfile(newProfile("ada"));
    fetch.mockClear();
    await vault.unlock("v3:server:ada");
    expect(fetch.mock.calls.map(([, { method }]) => method)).not.toContain("PUT");
  });

  test("is written once by an unlock that changes only which profile is active", async () => {
    // A fixed clock keeps timestamps equal, so the change of the active profile is the one
    // difference left to write.
    vi.spyOn(Date, "now").mockReturnValue(1_800_000_000_000);
    for (const account of ["ada", "bob"]) await vault.createProfile(newProfile(account));
    fetch.mockClear();
    await vault.unlock("v3:server:ada");
    expect(fetch.mock.calls.filter(([, { method }]) => method === "PUT")).toHaveLength(1);
  });

  test("hides a PIN profile's secrets, trims the PIN, and does not count one that is too short", async () => {
    await vault.createProfile(newProfile("ada", { protection: "pin", pin: " 1234 " }));
    // Several fixture secrets contain the word "secret", so its absence from the stored text shows
    // that none of them was saved in the clear.
    expect(server.document).not.toContain("secret");
    // The length is checked before the PIN is tried, so "12" fails without raising the counter.
    await expect(vault.unlock("v3:server:ada", "12")).rejects.toThrow("PIN must be 4–12 digits.");
    expect(await vault.listProfiles()).toMatchObject([{ failedAttempts: 0 }]);
    await vault.unlock("v3:server:ada", "1234");
  });
});
