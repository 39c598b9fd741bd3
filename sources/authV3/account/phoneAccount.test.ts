import { inspect } from "node:util";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type AccountServer, createAccountServer } from "../../../dev/platform/accountServer";
import { type RunningServer, serve } from "../../../dev/platform/serve";
import { NativeAccountSessionAgent } from "../session/sessionAgent";
import type { AccountProfileSecrets } from "../vault/profileRecords";
import { AccountProfileVault } from "../vault/profileVault";
import type { UnlockedAccountProfile } from "../vault/unlockedProfile";
import { createNativeAuthV3Account, recoverNativeAuthV3Account } from "./nativeAccount";

const ACCESS_TOKEN_SECONDS = 900;

let accountServer: AccountServer;
let server: RunningServer;

beforeAll(async () => {
  accountServer = createAccountServer({ accessTokenSeconds: ACCESS_TOKEN_SECONDS });
  server = await serve([
    {
      fetch(request) {
        if (!request.url.endsWith("/whose")) return null;
        const device = accountServer.authenticate(request);
        return device ? Response.json(device) : new Response(null, { status: 401 });
      },
    },
    accountServer,
  ]);
});

afterAll(() => server.close());

/** Each test's console output, which must never contain a secret. */
let logged: unknown[][];

beforeEach(() => {
  memorySecureItems.clear();
  logged = [];
  for (const method of ["debug", "log", "info", "warn", "error"] as const) {
    vi.spyOn(console, method).mockImplementation((...args) => void logged.push(args));
  }
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

function createAccount(protection: "device" | "pin", pin?: string) {
  const options = { serverUrl: `${server.origin}/`, accountName: " Ada ", protection, pin };
  return createNativeAuthV3Account(options);
}

function textsOf(secrets: AccountProfileSecrets): string[] {
  return Object.values(secrets).filter((value) => typeof value === "string" && value !== "");
}

async function whose(profile: UnlockedAccountProfile, vault: AccountProfileVault) {
  return (await new NativeAccountSessionAgent(profile, vault).authorizedFetch("/whose")).json();
}

test.each([
  ["a device key", "device", undefined],
  ["a PIN", "pin", "0481"],
] as const)(
  "an account protected by %s unlocks again and sends requests",
  async (_, protection, pin) => {
    const vault = new AccountProfileVault();
    const { profile } = await createAccount(protection, pin);
    const created = await vault.createProfile(profile);
    const { profileId, accountId } = created.header;
    vault.lock();
    expect(() => created.assertOpen()).toThrow("Account profile is locked.");

    const unlocked = await vault.unlock({ profileId, pin });
    expect(unlocked.secrets).toEqual(profile.secrets);
    expect(await whose(unlocked, vault)).toMatchObject({ accountId });

    const items = [...memorySecureItems.values()].flatMap((service) => [...service.values()]);
    const visible = inspect([items, logged], { depth: 9, maxStringLength: null });
    for (const secret of [...textsOf(unlocked.secrets), unlocked.exportSessionKey()]) {
      expect(visible).not.toContain(secret);
    }
  },
);

test("a closed profile holds no secrets", async () => {
  const vault = new AccountProfileVault();
  const { profile } = await createAccount("device");
  const unlocked = await vault.createProfile(profile);
  const { unlockKey, secrets } = unlocked;
  vault.lock();
  expect(unlockKey.every((byte) => byte === 0)).toBe(true);
  expect(textsOf(secrets)).toEqual([]);
  expect(textsOf(profile.secrets)).toHaveLength(6);
});

test("the recovery key restores the account on another phone", async () => {
  const { profile, recoveryKey } = await createAccount("device");
  const typed = {
    serverUrl: server.origin,
    accountName: "ada",
    protection: "pin",
    pin: "2468",
  } as const;
  const recovered = await recoverNativeAuthV3Account({
    ...typed,
    recoveryKey: recoveryKey.toLowerCase().replaceAll("-", " "),
  });
  expect(recovered.recoveryKey).toBe(recoveryKey);
  expect(recovered.profile).toMatchObject({ accountId: profile.accountId, accountName: "Ada" });
  expect(recovered.profile.secrets.accountContentKey).toBe(profile.secrets.accountContentKey);
  expect(recovered.profile.secrets.signingSeed).not.toBe(profile.secrets.signingSeed);

  const vault = new AccountProfileVault();
  const unlocked = await vault.createProfile(recovered.profile);
  expect(await whose(unlocked, vault)).toMatchObject({ accountId: profile.accountId });

  const otherKey = (await createAccount("device")).recoveryKey;
  await expect(
    recoverNativeAuthV3Account({ ...typed, accountName: "Eve", recoveryKey: otherKey }),
  ).rejects.toThrow("No account fits this name and recovery key.");
});

test("a session is refreshed when its access token expires, and the new refresh token is stored", async () => {
  const vault = new AccountProfileVault();
  const unlocked = await vault.createProfile((await createAccount("device")).profile);
  const { profileId } = unlocked.header;
  const agent = new NativeAccountSessionAgent(unlocked, vault);
  const deviceId = await agent.getClientDeviceId();
  const firstToken = unlocked.secrets.refreshToken;

  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + ACCESS_TOKEN_SECONDS * 1000 });
  expect(await agent.bootstrap()).toMatchObject({ authSchema: 3, account: { displayName: "Ada" } });
  expect(unlocked.secrets.refreshToken).not.toBe(firstToken);
  vault.lock();
  expect((await vault.unlock({ profileId })).secrets.refreshToken).not.toBe(firstToken);
  expect(deviceId).toMatch(/^dev_/);
});

test("a spent refresh token makes the enrolled device open a new session", async () => {
  const vault = new AccountProfileVault();
  const { profile } = await createAccount("device");
  const unlocked = await vault.createProfile(profile);
  const { accountId, profileId } = unlocked.header;
  await whose(unlocked, vault);
  const spent = { refreshToken: profile.secrets.refreshToken };
  await vault.updateSecretsWithSessionKey(profileId, unlocked.exportSessionKey(), spent);
  expect(await whose(unlocked, vault)).toMatchObject({ accountId });
});

test("the server refuses a proof that is replayed or made for another request", async () => {
  const vault = new AccountProfileVault();
  const unlocked = await vault.createProfile((await createAccount("device")).profile);
  const agent = new NativeAccountSessionAgent(unlocked, vault);
  const url = `${server.origin}/whose`;
  const request = async () => ({ headers: await agent.authorizationHeaders("/whose") });

  const sent = await request();
  expect((await fetch(url, sent)).status).toBe(200);
  expect((await fetch(url, sent)).status).toBe(401);
  expect((await fetch(url, { ...(await request()), method: "POST" })).status).toBe(401);
  expect((await fetch(`${server.origin}/other/whose`, await request())).status).toBe(401);

  const stranger = await vault.createProfile((await createAccount("device")).profile);
  const strangerAgent = new NativeAccountSessionAgent(stranger, vault);
  const headers = await strangerAgent.authorizationHeaders("/whose");
  headers.set("Authorization", sent.headers.get("Authorization") ?? "");
  expect((await fetch(url, { headers })).status).toBe(401);
});
