/*
 * Checks when a redialing tunnel replaces its connection and what its callers see meanwhile. The
 * dialler is mocked: each successful dial adds a state object to a shared list and gives the
 * session agent a transport that works while that state is open. Before each test a fresh
 * in-memory profile is created and a first tunnel opened, so every test starts with one dial made.
 * The tests then break the connection by closing these states, or by aborting the lifetime that
 * the tunnel was opened with.
 */
import { createNativeExactPeerTunnel } from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import { AccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import { createTestTunnelChannel } from "@zanvo/zoda/host/multiDevice/testing/testTunnelChannel";
import { createTunnelTransportForChannel } from "@zanvo/zoda/host/multiDevice/tunnelTransport";
import { encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { cryptoReady, randomBytes } from "@zanvo/zoda/platform/crypto";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { isTunnelUp } from "@zanvo/zoda/realtime/tunnelState";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openRedialingTunnel, type RedialingTunnel } from "./redialingTunnel";

// Vitest hoists this call above the imports, so the module under test gets the mocked dialler too.
vi.mock("@zanvo/zoda/authV3/nativeExactPeerTunnel");

const dial = vi.mocked(createNativeExactPeerTunnel);
const identity = { accountId: "ada", serverUrl: "http://127.0.0.1:13040" };
/**
 * Must carry the id of the profile made in beforeEach, so it is set there anew.
 */
let authority: Parameters<RedialingTunnel["fetchForIdentity"]>[0];
let tunnel: RedialingTunnel;
let lifetime: AbortController;
/** The tunnels dialled so far. A closed one rejects every request. */
let tunnels: { isOpen: boolean }[];

beforeEach(async () => {
  await cryptoReady();
  memorySecureItems.clear();
  tunnels = [];
  // The reset also drops a queued one-time rejection and the call count, on which the last test
  // relies.
  dial.mockReset().mockImplementation(async ({ agent }) => {
    const state = { isOpen: true };
    tunnels.push(state);
    // The transport keeps the state of its own dial, so closing an old tunnel does not affect a
    // newer one. The answer holds tokens, so that it also serves when the agent asks for a session
    // first.
    agent.useTransport(async () => {
      if (!state.isOpen) throw new Error("The machine is not connected.");
      return Response.json({ accessToken: "access", refreshToken: "refresh" });
    });
    const close = (): void => {
      state.isOpen = false;
    };
    return { transport: createTunnelTransportForChannel(createTestTunnelChannel()), close };
  });
  const vault = new AccountProfileVault();
  const profile = await vault.createProfile({
    ...identity,
    serverId: "server",
    accountName: "Ada",
    protection: "device",
    secrets: {
      signingSeed: encodeBase64Url(randomBytes(32)),
      dpopSigningSeed: encodeBase64Url(randomBytes(32)),
      keyExchangePrivateKey: "exchange",
      refreshToken: "refresh",
      accountContentKey: "content",
      cacheEncryptionKey: "cache",
      transportTickets: {},
    },
  });
  authority = { ...identity, profileId: profile.header.profileId };
  lifetime = new AbortController();
  const agent = new NativeAccountSessionAgent(profile, vault);
  tunnel = await openRedialingTunnel({ profile, agent, machineId: "m", signal: lifetime.signal });
});

// The first request meets the dead tunnel and starts a dial, which is set to fail. The second
// waits for that dial, gets its error and starts another. The third waits for the new tunnel and
// gets 200. The failed dial adds no state, so the list ends with one closed and one open tunnel.
test.each([
  ["a request", () => tunnel.fetch("/v1/a")],
  ["an identity-bound request", () => tunnel.fetchForIdentity(authority, identity, "/v1/a")],
])("%s that fails replaces the tunnel, also after a failed dial", async (_name, request) => {
  for (const state of tunnels) state.isOpen = false;
  dial.mockRejectedValueOnce(new Error("The computer is off."));
  await expect(request()).rejects.toThrow("The machine is not connected.");
  await expect(request()).rejects.toThrow("The computer is off.");
  expect((await request()).status).toBe(200);
  expect(tunnels).toEqual([{ isOpen: false }, { isOpen: true }]);
});

test("a new tunnel is polled at once, since the old one lost what came in between", async () => {
  const updates = await tunnel.syncUpdates.create({
    getAccessToken: async () => null,
    getServerUrl: () => identity.serverUrl,
  });
  const onReconnect = vi.fn();
  updates?.onReconnect?.(onReconnect);
  await updates?.start?.();
  onTestFinished(() => updates?.stop?.());
  // Forgets calls made while starting, so that the later check sees just the replacement.
  onReconnect.mockClear();
  const states: boolean[] = [];
  onTestFinished(isTunnelUp.subscribe(() => states.push(isTunnelUp.getSnapshot())));

  for (const state of tunnels) state.isOpen = false;
  await expect(tunnel.fetch("/v1/a")).rejects.toThrow("The machine is not connected.");
  await vi.waitFor(() => expect(onReconnect).toHaveBeenCalled());
  // One drop and one return: the state is set to false at the redial and to true once the new
  // tunnel stands.
  expect(states).toEqual([false, true]);
});

test("a silent computer counts as out of reach until it is heard again", () => {
  // Takes the callback that the latest dial received, to play the part of the native tunnel.
  const onSilence = dial.mock.lastCall?.[0].onSilence;
  for (const isSilent of [true, false]) {
    onSilence?.(isSilent);
    expect(isTunnelUp.getSnapshot()).toBe(!isSilent);
  }
});

test("neither a cancelled request nor a closed account dials again", async () => {
  const signal = AbortSignal.abort(new Error("The request took too long."));
  await expect(tunnel.fetch("/v1/a", { signal })).rejects.toThrow("The request took too long.");
  lifetime.abort();
  await expect(tunnel.fetch("/v1/a")).rejects.toThrow("The machine is not connected.");
  // The one call is the dial in beforeEach.
  expect(dial).toHaveBeenCalledOnce();
});
