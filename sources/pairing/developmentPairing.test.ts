/*
 * Runs development pairing against a small local server that offers a pairing and records its
 * approval, while the claim itself is replaced by a fake. The pair helper carries the main path
 * from capabilities through offer and claim to approval; tests vary the offer or the approval
 * answer. The remaining tests cover the loopback check and the one-time delivery of a pending
 * link.
 */
import { afterEach, expect, it, vi } from "vitest";
import { type RunningServer, serve } from "../../dev/platform/serve";
import { createDevTestPairedProfile, isDevTestPairingAvailable } from "./developmentPairing";
import type { claimDevicePairing } from "./devicePairingClaim";
import { consumePendingDevicePairing, rememberPendingDevicePairing } from "./pendingDevicePairing";

const claim = {
  accountId: "acct",
  refreshToken: "refresh",
  accountContentKey: "content",
  deviceSigningSeed: "signing",
  dpopSigningSeed: "dpop",
  keyExchangePrivateKey: "exchange",
  pairedWebRtc: { machineId: "mach" },
};

// The claim is tested elsewhere. This fake only receives the offer and triggers the approval.
const claimed = vi.hoisted(() => vi.fn());
// Vitest moves this call above the imports, so the factory must not read the constant claim while
// it runs; the fake reads it later, when called. COMPUTER_SERVER has to be supplied too, because
// the code under test imports it from the same module.
vi.mock("./devicePairingClaim", () => ({
  COMPUTER_SERVER: "http://127.0.0.1:13040",
  claimDevicePairing: (async (offer, _onStatus, onVerification) => {
    // The two codes differ so that the test can tell which one is sent to the server: it must be
    // "SERVER".
    await onVerification?.({ verificationZoda: "SHOWN", approvalVerificationZoda: "SERVER" });
    claimed(offer);
    return claim;
  }) as typeof claimDevicePairing,
}));

let server: RunningServer;

afterEach(() => server?.close());

/**
 * The spaces around p1 must be trimmed, or the approve path served below would not match.
 */
const pairing = {
  serverIdentity: "srv",
  protocolVersion: 3,
  pairingId: " p1 ",
  claimSecret: "secret",
};

async function pair(offered: object, approval: () => Response) {
  const approvals: unknown[] = [];
  server = await serve([
    {
      async fetch(request) {
        switch (new URL(request.url).pathname) {
          case "/v3/capabilities":
            return Response.json({ serverIdentity: "srv", protocolVersions: [3] });
          case "/v3/dev-test-pairings":
            return Response.json(offered);
          case "/v3/dev-test-pairings/p1/approve":
            approvals.push(await request.json());
            return approval();
          default:
            return null;
        }
      },
    },
  ]);
  // The trailing slash checks that the URL is normalized before paths are appended and before it
  // enters the offer.
  const serverUrl = `${server.origin}/`;
  const profile = await createDevTestPairedProfile({ serverUrl, protection: "device" });
  return { profile, approvals };
}

it("pairs with the development server without a second device", async () => {
  const { profile, approvals } = await pair(pairing, () => Response.json({}));
  expect(approvals).toEqual([{ verificationZoda: "SERVER" }]);
  expect(claimed).toHaveBeenCalledWith({ ...pairing, pairingId: "p1", serverUrl: server.origin });
  expect(profile).toMatchObject({
    serverId: "srv",
    serverUrl: "http://127.0.0.1:13040",
    accountId: "acct",
    accountName: "Dev paired device",
    transportPreference: "webrtc",
    secrets: { signingSeed: "signing", pairedWebRtc: { machineId: "mach" } },
  });
  // 32 bytes encode to 43 base64url characters without padding.
  expect(profile.secrets.cacheEncryptionKey).toMatch(/^[\w-]{43}$/);
});

// The second case shows that a secret made of spaces counts as missing.
it.each([
  [
    "an offer of another server",
    { ...pairing, serverIdentity: "other" },
    "returned an invalid development pairing response.",
  ],
  [
    "an offer without secret",
    { ...pairing, claimSecret: " " },
    "Development pairing response omitted pairing claim secret.",
  ],
])("rejects %s", async (_name, offered, sentence) => {
  await expect(pair(offered, () => Response.json({}))).rejects.toThrow(sentence);
});

// The plain text "busy" is expected as the error's detail although it is not JSON. A 204 is a
// success status, but it has no object in its body and is rejected as well.
it.each([
  [
    new Response("busy", { status: 503 }),
    "Local server pairing test request failed (HTTP 503): busy",
  ],
  [new Response(null, { status: 204 }), "Development pairing server returned an invalid response."],
])("rejects when the approval fails: %#", async (answer, sentence) => {
  await expect(pair(pairing, () => answer)).rejects.toThrow(sentence);
});

// The port does not matter, but the scheme and host do. HTTPS, the IPv6 loopback address and a
// bare host name without a scheme are all refused.
it.each([
  ["http://localhost:13040", true],
  ["http://127.0.0.1:8080/", true],
  ["https://127.0.0.1", false],
  ["http://[::1]:13040", false],
  ["http://10.0.2.2:13040", false],
  ["localhost", false],
])("is available only for loopback servers: %s is %s", async (serverUrl, available) => {
  expect(isDevTestPairingAvailable(serverUrl)).toBe(available);
  if (available) return;
  await expect(createDevTestPairedProfile({ serverUrl, protection: "device" })).rejects.toThrow(
    "Development test pairing is available only in a development build",
  );
});

// Remembering a second link replaces the first, and reading it clears the slot.
it("delivers a link only once", () => {
  rememberPendingDevicePairing("first");
  rememberPendingDevicePairing("link");
  expect([consumePendingDevicePairing(), consumePendingDevicePairing()]).toEqual(["link", null]);
});
