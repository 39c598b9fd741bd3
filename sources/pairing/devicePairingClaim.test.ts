import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { encodeBase64, encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { exchangeKeyPair } from "@zanvo/zoda/platform/crypto";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createAccountServer } from "../../dev/platform/accountServer";
import {
  type ComputerAccount,
  createComputerAccount,
  createDevicePairings,
  offerDevicePairing,
  type PairingOffer,
} from "../../dev/platform/devicePairings";
import { createPairingRelay } from "../../dev/platform/pairingRelay";
import { type RunningServer, serve } from "../../dev/platform/serve";
import { claimCloudPairingMailbox } from "./cloudPairingRelay";
import {
  claimDevicePairing,
  type DevicePairingStatus,
  type OpenPairedTunnel,
  parseDevicePairingPayload,
} from "./devicePairingClaim";
import type { DevicePairingOobPayload } from "./devicePairingOffer";

// Skip the delay between approval polls.
vi.mock("@zanvo/zoda/lib/abort", async (original) => ({
  ...(await original<typeof import("@zanvo/zoda/lib/abort")>()),
  delay: async () => undefined,
}));

const machineKeys = {
  signingPublicKey: encodeBase64Url(new Uint8Array(32).fill(1)),
  keyExchangePublicKey: encodeBase64Url(new Uint8Array(32).fill(2)),
};
const machine = { id: "mach_1", active: true, metadata: { ...machineKeys, displayName: "Studio" } };

let server: RunningServer;
let account: ComputerAccount;
let alterClaim: (claimant: UnknownRecord) => UnknownRecord;
let closeTunnel: ReturnType<typeof vi.fn<() => void>>;

beforeEach(async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  alterClaim = (claimant) => claimant;
  closeTunnel = vi.fn();
  openTunnel.mockClear();
  const accountServer = createAccountServer({
    capabilities: () => ({
      pairedTransports: ["webrtc"],
      pairedSignalingEndpoint: buildSettings.signalingEndpoint,
    }),
  });
  server = await serve([
    accountServer,
    createDevicePairings(accountServer),
    createPairingRelay({ alterClaim: (claimant) => alterClaim(claimant) }),
  ]);
  account = await createComputerAccount(server.origin);
});

afterEach(async () => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  clearDefaultZanvoZodaHost();
  await server.close();
});

/** A fake tunnel that reaches the computer's server without WebRTC. */
const openTunnel = vi.fn<OpenPairedTunnel>(async () => ({
  transport: {
    fetch: (input, init) => fetch(server.origin + new URL(String(input)).pathname, init),
  },
  close: closeTunnel,
}));

describe("a phone joins the computer's account", () => {
  it.each([
    ["by a typed code", ({ code }) => claimCloudPairingMailbox(code.toLowerCase(), server.origin)],
    ["by a link", ({ link }) => parseDevicePairingPayload(link)],
  ] satisfies [string, (offer: Awaited<ReturnType<typeof offerDevicePairing>>) => unknown][])(
    "%s",
    async (_name, findOffer) => {
      const offered = await offerDevicePairing(account, machine, server.origin);
      expect(await offered.verificationCode()).toBeNull();
      const statuses: DevicePairingStatus[] = [];
      const paired = await claimDevicePairing(
        (await findOffer(offered)) as DevicePairingOobPayload,
        (status) => statuses.push(status),
        async ({ verificationZoda }) => {
          expect(await offered.verificationCode()).toBe(verificationZoda);
          await offered.approve();
        },
        openTunnel,
      );

      expect(statuses.map(({ phase }) => phase)).toEqual(
        ["claiming", "verifying"].concat("connecting", "connecting", "connecting", "approved"),
      );
      expect(paired).toMatchObject({
        serverIdentity: "local-platform",
        accountId: account.accountId,
        accountContentKey: encodeBase64Url(account.accountContentKey),
        pairedMachine: { machineId: "mach_1", displayName: "Studio" },
        pairedWebRtc: {
          machineId: "mach_1",
          signalingEndpoint: buildSettings.signalingEndpoint,
          machineSigningPublicKey: machineKeys.signingPublicKey,
          machineExchangePublicKey: machineKeys.keyExchangePublicKey,
        },
      });
      const ends = openTunnel.mock.lastCall?.[0];
      expect(ends?.clientDeviceId).toBe(paired.pairedWebRtc.clientDeviceId);
      expect(closeTunnel).toHaveBeenCalledOnce();
      // The claim has wiped the keys it still held; the tunnel wipes its own copies.
      expect(ends?.machineSigningPublicKey).toEqual(new Uint8Array(32));
    },
  );
});

/** Offers and claims a pairing, then calls `decide` in place of the user once the code is shown. */
async function pair(
  decide: (offered: PairingOffer, shown: string) => Promise<void>,
  tunnel: OpenPairedTunnel = openTunnel,
) {
  const offered = await offerDevicePairing(account, machine, server.origin);
  const offer = parseDevicePairingPayload(offered.link) as DevicePairingOobPayload;
  return claimDevicePairing(
    offer,
    undefined,
    ({ verificationZoda }) => decide(offered, verificationZoda),
    tunnel,
  );
}

async function approve(offered: PairingOffer): Promise<void> {
  await offered.verificationCode();
  await offered.approve();
}

it("every pairing gives the phone new keys", async () => {
  const keys = [await pair(approve), await pair(approve)].flatMap((paired) => [
    paired.deviceSigningSeed,
    paired.dpopSigningSeed,
    paired.keyExchangePrivateKey,
  ]);
  expect(new Set(keys).size).toBe(6);
});

describe("a relay that substitutes its own keys for the phone's", () => {
  beforeEach(() => {
    const keyExchangePublicKey = encodeBase64(exchangeKeyPair().publicKey);
    alterClaim = (claimant) => ({ ...claimant, keyExchangePublicKey });
  });

  it("is exposed by two different codes", async () => {
    const refused = pair(async (offered, shown) => {
      expect(await offered.verificationCode()).toMatch(/^[A-Z2-9]{5}-[A-Z2-9]{5}$/);
      expect(await offered.verificationCode()).not.toBe(shown);
      await offered.cancel();
    });
    await expect(refused).rejects.toThrow("This pairing code has expired or is unknown.");
    expect(openTunnel).not.toHaveBeenCalled();
  });

  it("leaves the phone without an account, even if the user approves anyway", async () => {
    await expect(pair(approve)).rejects.toThrow(
      "Pairing failed during decrypt-approved-bundle: Could not decrypt the exact-machine WebRTC pairing bundle.",
    );
    expect(openTunnel).not.toHaveBeenCalled();
  });
});

describe("the sign-in through the tunnel", () => {
  const answering = (respond: () => Promise<Response>): OpenPairedTunnel => {
    return async () => ({ transport: { fetch: respond }, close: closeTunnel });
  };
  const session = { accessToken: "a", refreshToken: "r", accountId: "acct", deviceId: "other" };

  it.each([
    [
      "is refused",
      async () => new Response(null, { status: 401 }),
      "Pairing failed during open-auth-session: Paired device sign-in failed with HTTP 401.",
    ],
    [
      "gives no refresh token",
      async () => Response.json({ ...session, refreshToken: " " }),
      "Paired device sign-in did not return complete Auth V3 credentials.",
    ],
    [
      "names another device",
      async () => Response.json(session),
      "The WebRTC session returned a different paired device identity.",
    ],
    [
      "breaks, with secrets in the failure",
      async () => Promise.reject(new Error(`No route to wss://h/?sig=1 for ${"k".repeat(43)}`)),
      "Pairing failed during open-auth-session: No route to [url redacted] for [redacted]",
    ],
  ])("fails when it %s, and the tunnel is closed", async (_name, respond, sentence) => {
    await expect(pair(approve, answering(respond))).rejects.toThrow(sentence);
    expect(closeTunnel).toHaveBeenCalledOnce();
    expect(JSON.stringify(vi.mocked(console.error).mock.calls)).not.toContain("kkk");
  });
});

it("logs the tunnel's reports, even those without an error", async () => {
  await pair(approve, async (ends) => {
    ends.onError?.("Signaling error: rate_limited later", { zoda: "rate_limited" });
    return openTunnel(ends);
  });
  expect(console.error).toHaveBeenCalledWith(
    "[zanvo-code pairing]",
    expect.stringContaining("Signaling error: rate_limited later"),
  );
});

it("times out after 25 seconds", async () => {
  const silent: OpenPairedTunnel = async () => ({
    transport: {
      fetch: (_input, init) => {
        const answer = new Promise<never>((_resolve, reject) => {
          init?.signal?.addEventListener("abort", () => reject(new Error("Aborted")));
        });
        vi.advanceTimersByTime(25_000);
        return answer;
      },
    },
    close: closeTunnel,
  });
  const pairing = pair(async (offered) => {
    await approve(offered);
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  }, silent);
  await expect(pairing).rejects.toThrow(
    "Pairing failed during open-auth-session: Timed out waiting for the paired desktop to finish sign-in.",
  );
  expect(closeTunnel).toHaveBeenCalledOnce();
});

describe("before anything is claimed", () => {
  const offer: DevicePairingOobPayload = {
    serverUrl: "",
    serverIdentity: "local-platform",
    protocolVersion: 3,
    pairingId: "unknown",
    claimSecret: "secret",
  };
  const claim = (change: Partial<DevicePairingOobPayload>) =>
    claimDevicePairing({ ...offer, serverUrl: server.origin, ...change });

  it("a server that does not know the offer ends the pairing", async () => {
    await expect(claim({ serverUrl: `${server.origin}/v2/sessions/gone` })).rejects.toThrow(
      "Could not verify the pairing server (HTTP 404).",
    );
  });

  it.each([
    [
      "from the start",
      (signal: AbortSignal) =>
        new Promise<never>((_resolve, reject) => signal.addEventListener("abort", reject)),
    ],
    ["within its answer", async () => new Response(new ReadableStream())],
  ])("a server that is silent %s ends the pairing", async (_name, respond) => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    vi.stubGlobal("fetch", (_address: string, { signal }: { signal: AbortSignal }) =>
      respond(signal),
    );
    const ended = expect(claim({})).rejects.toThrow("The pairing service timed out.");
    await vi.advanceTimersByTimeAsync(30_000);
    await ended;
  });

  it("an oversized response ends the pairing", async () => {
    const capabilities = () => ({ padding: "a".repeat(1_048_576) });
    const endless = await serve([createAccountServer({ capabilities })]);
    await expect(claim({ serverUrl: endless.origin })).rejects.toThrow(
      "The pairing service sent too long an answer.",
    );
    await endless.close();
  });

  it.each([
    { serverIdentity: "other", protocolVersions: [3] },
    { serverIdentity: "local-platform", protocolVersions: [2] },
  ])("a server with %j ends the pairing, and gets no cookies", async (capabilities) => {
    const fetch = vi.spyOn(globalThis, "fetch").mockResolvedValue(Response.json(capabilities));
    await expect(claim({})).rejects.toThrow(
      "Pairing stopped because the server identity or protocol does not match the Connect payload.",
    );
    expect(fetch.mock.calls).toMatchObject([[expect.any(String), { credentials: "omit" }]]);
  });

  it("a server with another signaling service is rejected", async () => {
    const other = createAccountServer({
      capabilities: () => ({
        pairedTransports: ["webrtc"],
        pairedSignalingEndpoint: `${buildSettings.signalingEndpoint}/`,
      }),
    });
    const otherServer = await serve([other]);
    await expect(claim({ serverUrl: otherServer.origin })).rejects.toThrow(
      "This pairing server does not advertise the production WebRTC transport.",
    );
    await otherServer.close();
  });

  it("an unknown pairing fails with the server's message", async () => {
    await expect(claim({})).rejects.toThrow("This pairing request expired or was cancelled.");
  });
});

it("times out when the pairing is not approved", async () => {
  const offered = await offerDevicePairing(account, machine, server.origin);
  const offer = parseDevicePairingPayload(offered.link) as DevicePairingOobPayload;
  const tooLate = claimDevicePairing(offer, undefined, () => {
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 120_000 });
  });
  await expect(tooLate).rejects.toThrow("Device pairing expired before it was approved.");
});
