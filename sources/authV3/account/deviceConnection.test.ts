/*
 * Pairs a device through connectAuthV3Device against a server made of plain functions. fetchImpl
 * strips the origin, notes the path in `asked`, runs the matching route, and lets an entry in
 * `changes` replace the answer. The claim route stores the request body in `claim`; later routes
 * seal the bundle to that body's key and compare the sign-in with it, so they work only after a
 * claim. The first tests cover success and the account name, the later ones an offer that is
 * refused before any claim and failures after the session work has begun.
 */
import { createHash } from "node:crypto";
import { encryptBox } from "@zanvo/sync";
import { decodeBase64, encodeBase64, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { buildDevicePairingBundle } from "@zanvo/zoda/pairing/devicePairingBundle";
import { derivePairingTranscriptZoda } from "@zanvo/zoda/pairing/pairingCodes";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestSessionAgent, type TestSessionAgent } from "../testing/testSessionAgent";
import { connectAuthV3Device } from "./deviceConnection";

const SERVER = "https://host.example";
/**
 * The slash in the id "pairing/1" has to arrive as %2F, so that the id stays one path segment;
 * otherwise no route matches.
 */
const PAIRING_PATH = "/v3/device-pairings/pairing%2F1";
const CONTENT_KEY = new Uint8Array(32).fill(7);
const pairing = {
  serverUrl: `${SERVER}/`,
  serverIdentity: "server",
  protocolVersion: 3,
  pairingId: "pairing/1",
  claimSecret: "secret",
} as const;
const machine = {
  id: "machine-1",
  active: true,
  metadata: { signingPublicKey: "s", keyExchangePublicKey: "x", displayName: "Desk" },
};

/** The server's record of the claim, and per-path overrides for its responses. */
let claim: UnknownRecord;
/**
 * An override receives the route's answer. A returned Response is served as it is, status
 * included; another object is sent as JSON with status 200.
 */
let changes: Record<string, (answer: UnknownRecord) => object>;
/**
 * Besides recording the order of requests, its length decides when the claim-status route
 * approves.
 */
let asked: string[];
let agent: TestSessionAgent;

beforeEach(() => {
  // Skip the delays between polls.
  vi.useFakeTimers();
  // Each pending timer fires without a real wait, and the faked Date moves along with it. The
  // deadline in claimUntilApproved is therefore reached in fake time.
  vi.setTimerTickMode("nextTimerAsync");
  claim = {};
  changes = {};
  asked = [];
  agent = createTestSessionAgent({ account: { displayName: " Ada " } });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Seals to the public key sent in the claim, so that only the private key this connection
 * generated opens the result. The empty fallback merely satisfies the type when the key does not
 * decode.
 */
function sealForClaimant(message: Uint8Array): string {
  const key = decodeBase64(String(claim.keyExchangePublicKey)) ?? new Uint8Array();
  return encodeBase64(encryptBox(message, key));
}

const routes: Record<string, (body: UnknownRecord) => UnknownRecord> = {
  "/v3/capabilities": () => ({ serverIdentity: "server", protocolVersions: [3] }),
  [`${PAIRING_PATH}/claim`]: (body) => {
    claim = body;
    // The leading and trailing spaces show that the code is passed on untrimmed. Counting only the
    // 800 ms poll delays, the 5000 ms run out after the seventh poll, at 5600 ms.
    return { verificationZoda: " server's code ", expiresAtMs: Date.now() + 5000 };
  },
  // fetchImpl records the path before it runs the route. Capabilities and claim make two entries,
  // the polls at lengths 3 and 4 answer "claimed", and the third poll, at length 5, is approved.
  [`${PAIRING_PATH}/claim-status`]: () =>
    asked.length < 5
      ? { state: "claimed" }
      : {
          state: "approved",
          encryptedContentKey: sealForClaimant(
            buildDevicePairingBundle(CONTENT_KEY, { [machine.id]: machine }),
          ),
        },
  "/v3/auth/browser-sessions": (body) => {
    // The signing key and label must equal those of the claim, while the other three values come
    // from the agent's proof. A mismatch throws inside fetchImpl and so fails the connection.
    expect(body).toEqual({
      signingPublicKey: claim.signingPublicKey,
      proofPublicKey: "proof key",
      timestampMs: 1234,
      signature: "signed",
      label: claim.label,
    });
    return { serverIdentity: "server", accountId: "acct_1", principalId: "p", deviceId: "d" };
  },
};

const fetchImpl: typeof fetch = async (input, init) => {
  const path = String(input).slice(SERVER.length);
  asked.push(path);
  const isPairing = path.startsWith(PAIRING_PATH);
  // Pairing requests go out without cookies, whereas the sign-in includes them. Discovery is a GET
  // and is not checked here.
  if (init?.method === "POST") expect(init.credentials).toBe(isPairing ? "omit" : "include");
  const answer = routes[path]?.(JSON.parse(String(init?.body ?? "{}"))) ?? {};
  // The route runs before its override, so an overridden claim is still stored in `claim`.
  const changed = changes[path]?.(answer) ?? answer;
  return changed instanceof Response ? changed : Response.json(changed);
};

const connect = (options: Partial<Parameters<typeof connectAuthV3Device>[0]> = {}) =>
  connectAuthV3Device({ pairing, protection: "device", agent, fetchImpl, ...options });

test("the computer admits this installation to its account", async () => {
  const onVerificationZoda = vi.fn();
  const onPairingClaimed = vi.fn(async () => undefined);
  const { profile, material } = await connect({ onVerificationZoda, onPairingClaimed });

  expect(claim).toMatchObject({ claimSecret: "secret", product: "zanvo-code", platform: "web" });
  // The user compares the code that both devices derive, never the one that the server sends.
  expect(onVerificationZoda).toHaveBeenCalledWith(
    derivePairingTranscriptZoda(pairing, claim as never),
  );
  // The server's code goes only to this callback, with its spaces intact.
  expect(onPairingClaimed).toHaveBeenCalledWith({
    pairing,
    approvalVerificationZoda: " server's code ",
  });

  const pairedMachine = { machineId: "machine-1", displayName: "Desk" };
  // The trailing slash of the offer's address is gone, but the spaces around the name remain. The
  // hash covers "paired:" followed by the account id, the confirmation text that
  // connectAuthV3Device builds.
  expect(profile).toMatchObject({
    serverIdentity: "server",
    serverUrl: SERVER,
    accountId: "acct_1",
    accountName: " Ada ",
    pairedMachine,
    recoveryConfirmationHash: createHash("sha256").update("paired:acct_1").digest("base64"),
    recoveryAlreadyEstablished: true,
    secrets: { accountContentKey: encodeBase64(CONTENT_KEY), pairedMachine },
  });
  const unnamed = { ...material, accountName: "Connected account" };
  // The session is prepared before the account id is known, hence the placeholders. The first
  // adoption yields the bootstrap with the name, and the second passes that name on. Comparing the
  // whole list also proves that success aborts nothing.
  expect(agent.asked).toEqual([
    ["prepareSession", { ...unnamed, profileId: "pending:server", accountId: "pending" }],
    ["adoptCreatedAccount", unnamed],
    ["adoptCreatedAccount", material],
  ]);
});

test.each([undefined, [], { account: { displayName: " " } }])(
  "an account whose bootstrap is %j keeps the default name",
  async (bootstrap) => {
    agent = createTestSessionAgent(bootstrap);
    expect((await connect()).profile.accountName).toBe("Connected account");
  },
);

// Each round spoils one field, so either mismatch alone must stop the pairing. One discovery
// request per round and an untouched agent show that the check comes before the claim and the
// session work.
test("an offer of another server or protocol is not claimed", async () => {
  for (const wrong of [{ serverIdentity: "another" }, { protocolVersion: 2 as never }]) {
    await expect(connect({ pairing: { ...pairing, ...wrong } })).rejects.toThrow(
      "Pairing stopped because the server identity or protocol does not match the Connect payload.",
    );
  }
  expect(asked).toEqual(["/v3/capabilities", "/v3/capabilities"]);
  expect(agent.asked).toEqual([]);
});

const CLAIM = `${PAIRING_PATH}/claim`;
const STATUS = `${PAIRING_PATH}/claim-status`;
const INVALID_BUNDLE = "The sealed pairing bundle is invalid.";
const CLOSED_BUNDLE = "The pairing bundle could not be decrypted for this device.";
const approvedWith = (encryptedContentKey: unknown) => ({ state: "approved", encryptedContentKey });
/**
 * Returns a function because the claimant's key exists only once the claim has been made. The
 * given members come last and so replace the valid ones.
 */
const bundleWith = (members: object) => () =>
  approvedWith(
    sealForClaimant(
      encodeUtf8(
        JSON.stringify({
          format: "zanvo-device-pairing-bundle-v1",
          accountContentKey: encodeBase64(CONTENT_KEY),
          machineId: "m",
          machineSigningPublicKey: "s",
          machineExchangePublicKey: "x",
          ...members,
        }),
      ),
    ),
  );

// The rows follow the order of the steps: claim, polling, opening the bundle, sign-in. An expiry
// of 1 is already past, so the loop ends without a poll. For the sealed bundle, 56 bytes count as
// too short, while 57 pass the length check and then fail to open. An empty machineId gives the
// same error as a bundle that cannot be decrypted.
test.each<[path: string, change: (answer: UnknownRecord) => object, message: string]>([
  [CLAIM, () => ({ verificationZoda: " " }), "Pairing did not return a verification code."],
  [
    CLAIM,
    () => Response.json("x".repeat(2_000_000)),
    "The pairing service sent too long an answer.",
  ],
  [CLAIM, () => Response.json([]), "Server returned an invalid device-pairing response."],
  [
    CLAIM,
    () => Response.json({ message: "The computer said no." }, { status: 403 }),
    "The computer said no.",
  ],
  [CLAIM, (answer) => ({ ...answer, expiresAtMs: 1 }), "Device pairing expired before approval."],
  [STATUS, () => ({ state: "claimed" }), "Device pairing expired before approval."],
  [STATUS, () => ({ state: "cancelled" }), "Device pairing was cancelled."],
  [STATUS, () => ({ state: "expired" }), "Device pairing was expired."],
  [STATUS, () => approvedWith(" "), "Approved pairing did not include the sealed account key."],
  [STATUS, () => approvedWith("*"), "Encoded key material is invalid."],
  [STATUS, () => approvedWith(encodeBase64(new Uint8Array(56))), INVALID_BUNDLE],
  [STATUS, () => approvedWith(encodeBase64(new Uint8Array(57))), CLOSED_BUNDLE],
  [STATUS, bundleWith({ machineId: "" }), CLOSED_BUNDLE],
  [STATUS, bundleWith({ accountContentKey: "*" }), "Encoded key material is invalid."],
  [
    STATUS,
    bundleWith({ accountContentKey: encodeBase64(new Uint8Array(16)) }),
    "The paired account key has an invalid length.",
  ],
  [
    "/v3/auth/browser-sessions",
    () => Response.json({}, { status: 401 }),
    "Paired browser sign-in failed: HTTP 401",
  ],
  [
    "/v3/auth/browser-sessions",
    (answer) => ({ ...answer, serverIdentity: "another" }),
    "Server identity changed while completing device pairing.",
  ],
])("%s: the connection fails and aborts the session (%#)", async (path, change, message) => {
  changes[path] = change;
  // Given an Error, toThrow compares the whole message; a string would also match a longer message
  // that contains it.
  await expect(connect()).rejects.toThrow(new Error(message));
  // This holds even for a refused claim, which fails before prepareSession is reached.
  expect(agent.asked.at(-1)).toEqual(["abortPreparedSession"]);
});
