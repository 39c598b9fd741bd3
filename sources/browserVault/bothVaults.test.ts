/** What the gate relies on, whichever vault it gets. */
import * as crypto from "@zanvo/zoda/platform/crypto";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { createDeviceVault } from "../../dev/platform/browser/deviceVault";
import { AuthV3ProfileVault } from "./perBrowser/authV3ProfileVault";
import type { BrowserProfileVault } from "./profileTypes";
import { SharedDeviceBrowserVault } from "./sharedDevice/sharedDeviceBrowserVault";
import { clearVaultDatabase, newProfile, RECOVERY_KEY } from "./testing/testProfiles";

/**
 * Spread into `newProfile` wherever a test needs a PIN. The near miss "4072" serves as the wrong
 * one.
 */
const PIN = { protection: "pin", pin: "4071" } as const;

// The vault objects below are built once for all tests, so isolation depends on emptying the
// database and creating a new server each time. The stub hands requests straight to that server,
// without a network.
beforeEach(async () => {
  await clearVaultDatabase();
  const server = createDeviceVault({ offered: true });
  vi.stubGlobal("fetch", (url: string, init: RequestInit) =>
    server.fetch?.(new Request(url, init)),
  );
});
afterEach(() => vi.unstubAllGlobals());

// Both vaults must pass the same tests although they name the same account differently, which is
// why the expected profile id is part of each row.
describe.each<[string, BrowserProfileVault, string]>([
  ["per-browser", new AuthV3ProfileVault(), "server::ada"],
  ["shared device", new SharedDeviceBrowserVault("http://127.0.0.1:13040"), "v3:server:ada"],
])("the %s vault", (_name, vault, profileId) => {
  const accountIds = async () => (await vault.listProfiles()).map(({ accountId }) => accountId);

  test("stores, lists, unlocks and removes a profile", async () => {
    const profile = newProfile("ada");
    // The blanks around the machine id show a difference: the header carries the trimmed "m1",
    // while the secrets come back exactly as they were given.
    const secrets = { ...profile.secrets, pairedMachine: { machineId: " m1 " } };
    const { header } = await vault.createProfile({ ...profile, secrets });
    expect(header).toMatchObject({
      profileId,
      accountName: "Account ada",
      serverUrl: "http://127.0.0.1:13040",
      pairedMachine: { machineId: "m1" },
      recoveryConfirmedAt: null,
    });
    expect(await vault.listProfiles()).toEqual([header]);
    expect(await vault.getActiveProfileId()).toBe(profileId);
    expect((await vault.unlock(profileId)).secrets).toEqual(secrets);

    await vault.removeProfile(profileId);
    expect(await vault.getActiveProfileId()).toBeNull();
    await expect(vault.unlock(profileId)).rejects.toThrow("Account profile was not found.");
    await expect(vault.selectProfile(profileId)).rejects.toThrow("Account profile was not found.");
  });

  test("counts a wrong PIN, and the right one clears the count", async () => {
    await vault.createProfile(newProfile("ada", PIN));
    // The two vaults word this refusal differently, so the pattern accepts either message.
    await expect(vault.unlock(profileId, "4072")).rejects.toThrow(/Incorrect PIN|not be unlocked/);
    expect(await vault.listProfiles()).toMatchObject([{ failedAttempts: 1 }]);
    expect((await vault.unlock(profileId, "4071")).secrets).toEqual(newProfile("ada").secrets);
    expect(await vault.listProfiles()).toMatchObject([{ failedAttempts: 0 }]);
  });

  test("does not count a PIN that the device has no memory to check", async () => {
    await vault.createProfile(newProfile("ada", PIN));
    // Only the next derivation fails, as it would on a device short of memory. The PIN is right,
    // so counting this would penalize the person for something other than a wrong guess.
    const argon2id = vi.spyOn(crypto, "argon2id").mockRejectedValueOnce(new Error("No memory."));
    onTestFinished(() => argon2id.mockRestore());
    await expect(vault.unlock(profileId, "4071")).rejects.toThrow("could not check the PIN");
    expect(await vault.listProfiles()).toMatchObject([{ failedAttempts: 0 }]);
  });

  test("salts each PIN anew", async () => {
    // A constant result keeps the derivation quick and leaves the salts as the thing under test.
    const argon2id = vi.spyOn(crypto, "argon2id").mockResolvedValue(new Uint8Array(32));
    onTestFinished(() => argon2id.mockRestore());
    await vault.createProfile(newProfile("ada", PIN));
    await vault.createProfile(newProfile("bob", PIN));
    // A Set compares byte arrays by identity, so two equal salts would pass as different ones.
    // Turning them into text compares their contents.
    expect(new Set(argon2id.mock.calls.map(([{ salt }]) => String(salt))).size).toBe(2);
  });

  test("refuses to create an account twice, but replaces one whose PIN is forgotten", async () => {
    await vault.createProfile(newProfile("ada", PIN));
    await expect(vault.createProfile(newProfile("ada"))).rejects.toThrow("already saved");
    // The replacement sets no PIN, so the old one is not needed any more and the profile ends up
    // with device protection.
    await vault.replaceProfile(newProfile("ada"));
    expect(await accountIds()).toEqual(["ada"]);
    expect((await vault.unlock(profileId)).header.protection).toBe("device");
  });

  test("confirms the recovery key however it is typed, and no other", async () => {
    await vault.createProfile(newProfile("ada"));
    // One extra character at the end must be enough to fail, which rules out a comparison by
    // prefix.
    await expect(vault.confirmRecovery(profileId, `${RECOVERY_KEY}0`)).rejects.toThrow(
      "does not match",
    );
    await vault.confirmRecovery(profileId, " abcd ef01 23456789");
    expect(await vault.listProfiles()).toMatchObject([{ recoveryConfirmedAt: expect.any(Number) }]);
  });

  test("loses nothing when profiles are created during a PIN unlock", async () => {
    await vault.createProfile(newProfile("ada", PIN));
    // `allSettled` is needed because both unlocks reject. All four calls start before any has
    // finished, so a vault that wrote back a stale list would lose a profile.
    await Promise.allSettled([
      vault.unlock(profileId, "9876"),
      vault.unlock(profileId, "9875"),
      vault.createProfile(newProfile("bob")),
      vault.createProfile(newProfile("cy")),
    ]);
    expect((await accountIds()).sort()).toEqual(["ada", "bob", "cy"]);
    const ada = (await vault.listProfiles()).find(({ accountId }) => accountId === "ada");
    // Two means that neither failure overwrote the count of the other.
    expect(ada?.failedAttempts).toBe(2);
  });

  test("does not bring back a profile that is removed during its unlock", async () => {
    await vault.createProfile(newProfile("ada", PIN));
    // Either call may finish first, so the outcome of the unlock is left open. What matters is
    // that its final write does not restore the removed profile.
    await Promise.allSettled([vault.unlock(profileId, "4071"), vault.removeProfile(profileId)]);
    expect(await accountIds()).toEqual([]);
  });

  // Each row breaks one rule of an otherwise valid profile. The empty list afterwards shows that
  // the refusal came before anything was stored.
  test.each([
    [{ protection: "pin", pin: "123" }, /^PIN must/],
    [{ protection: "passkey" }, /^Passkey/],
    [{ recoveryConfirmationHash: "short" }, /hash is invalid/],
    [{ accountName: " " }, /account name/],
    [{ secrets: { ...newProfile("ada").secrets, cacheEncryptionKey: " " } }, /cacheEncryptionKey/],
  ] as const)("refuses %j", async (fields, message) => {
    await expect(vault.createProfile(newProfile("ada", fields))).rejects.toThrow(message);
    expect(await accountIds()).toEqual([]);
  });
});
