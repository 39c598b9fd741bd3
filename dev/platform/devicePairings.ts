/*
 * Covers both ends of pairing a phone with an account: the server's endpoints, and the computer's
 * side that makes an offer and approves it. A pairing lives in memory and moves from open to
 * claimed to approved. The phone authorizes itself with the claim secret, the computer with its
 * account session. The computer creates the pairing and publishes the offer, the phone claims it,
 * both codes are compared, and the approval leaves the encrypted content key for the phone to
 * fetch with its next status request.
 */
import { encryptBox } from "@zanvo/sync";
import { createNativeAuthV3Account } from "@zanvo/zoda/authV3/account/nativeAccount";
import { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import { AccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import { setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { decodeAnyBase64, decodeBase64, encodeBase64 } from "@zanvo/zoda/lib/bytes";
import {
  approveDevicePairing,
  buildDevicePairingOobPayload,
  cancelDevicePairing,
  createDevicePairing,
  createPairingRelaySession,
  derivePairingTranscriptZoda,
  getDevicePairing,
  pairingPayloadToDeepLink,
  publishCloudPairingMailbox,
} from "@zanvo/zoda/pairing";
import {
  buildDevicePairingBundle,
  type PairableMachine,
} from "@zanvo/zoda/pairing/devicePairingBundle";
import * as v from "valibot";
import type { AccountServer } from "./accountServer";
import { refuse, token } from "./pairingRelay";
import { provideWebSocket, type Service } from "./serve";

/**
 * Compared with the clock at each request; no timer removes a pairing.
 */
const PAIRING_LIFETIME_MS = 120_000;

const claimantSchema = v.object({
  signingPublicKey: v.string(),
  keyExchangePublicKey: v.string(),
  product: v.string(),
  label: v.string(),
  platform: v.string(),
});
const claimSchema = v.object({ claimSecret: v.string(), ...claimantSchema.entries });
const statusSchema = v.object({ claimSecret: v.string() });
const approvalSchema = v.object({
  verificationZoda: v.string(),
  encryptedContentKey: v.string(),
  remoteCapabilities: v.array(v.string()),
});

/**
 * The optional fields fill up as the state advances: the claimant and verification code at the
 * claim, the content key and device id at the approval. JSON leaves out undefined fields, so an
 * answer shows what has been reached.
 */
interface DevicePairing {
  readonly accountId: string;
  readonly pairingId: string;
  readonly claimSecret: string;
  readonly expiresAtMs: number;
  state: "open" | "claimed" | "approved";
  claimant?: v.InferOutput<typeof claimantSchema>;
  /** The server's own verification code for the claim. */
  verificationZoda?: string;
  encryptedContentKey?: string;
  deviceId?: string;
}

/** The account server's device pairing endpoints. */
export function createDevicePairings(
  accountServer: Pick<AccountServer, "serverIdentity" | "authenticate" | "enrolDevice">,
): Service {
  const { serverIdentity } = accountServer;
  const pairings = new Map<string, DevicePairing>();

  // The answer includes the claim secret, without which no device can claim the pairing.
  function create(accountId: string): Response {
    const pairing: DevicePairing = {
      accountId,
      pairingId: token(18),
      claimSecret: token(32),
      expiresAtMs: Date.now() + PAIRING_LIFETIME_MS,
      state: "open",
    };
    pairings.set(pairing.pairingId, pairing);
    return Response.json({ ...pairing, serverIdentity });
  }

  function claim(pairing: DevicePairing, body: unknown): Response {
    // The first claim wins, so the claimant cannot change while the user compares codes.
    if (pairing.state !== "open") return refuse(409, "This pairing was claimed by another device.");
    // The body also holds the claim secret. Parsing with the narrower schema keeps it out of the
    // stored claimant.
    pairing.claimant = v.parse(claimantSchema, body);
    pairing.verificationZoda = token(8);
    pairing.state = "claimed";
    return claimStatus(pairing);
  }

  function approve(pairing: DevicePairing, body: unknown): Response {
    const { verificationZoda, encryptedContentKey } = v.parse(approvalSchema, body);
    // The approval must quote the code that the server made for the claim, which ties it to the
    // claimant that the computer has read.
    if (!pairing.claimant || verificationZoda !== pairing.verificationZoda) {
      return refuse(409, "Another device has claimed this pairing.");
    }
    const { accountId } = pairing;
    const { signingPublicKey } = pairing.claimant;
    // Enrolled before anything is recorded: if this throws, the pairing stays claimed and hands
    // out no content key.
    pairing.deviceId = accountServer.enrolDevice({ accountId, signingPublicKey });
    pairing.encryptedContentKey = encryptedContentKey;
    pairing.state = "approved";
    return Response.json({ state: pairing.state });
  }

  return {
    async fetch(request) {
      // "/v3/device-pairings/ab/claim" gives the id "ab" and the action "claim". The bare path
      // leaves both undefined, and a path that does not match leaves `root` undefined too.
      const [, root, pairingId, action] =
        /^(\/v3\/device-pairings)(?:\/([\w-]+)(?:\/([\w-]+))?)?$/.exec(
          new URL(request.url).pathname,
        ) ?? [];
      if (!root) return null;

      // A request without an action keeps the space after its method, hence "POST " and "GET "
      // below.
      const route = `${request.method} ${action ?? ""}`;
      // A malformed body becomes null, which none of the schemas accepts.
      const body = request.method === "POST" ? await request.json().catch(() => null) : null;
      const pairing = pairings.get(pairingId ?? "");
      const isLive = pairing !== undefined && pairing.expiresAtMs > Date.now();

      // Handled before authentication, because the phone has no session for the account yet.
      if (route === "POST claim" || route === "POST claim-status") {
        const schema = route === "POST claim" ? claimSchema : statusSchema;
        // An unknown or expired pairing, a malformed body and a wrong secret all get the same
        // answer.
        if (!isLive || !v.is(schema, body) || body.claimSecret !== pairing.claimSecret) {
          return refuse(410, "This pairing request expired or was cancelled.");
        }
        return route === "POST claim" ? claim(pairing, body) : claimStatus(pairing);
      }

      const accountId = accountServer.authenticate(request)?.accountId;
      if (!accountId) return refuse(401, "Sign in to this account again.");
      // Comes before the lookup below, which would refuse a request that names no pairing.
      if (route === "POST " && !pairingId) return create(accountId);
      // A pairing of another account is reported as unknown, so its existence is not revealed.
      if (!isLive || pairing.accountId !== accountId) return refuse(404, "Unknown pairing.");
      switch (route) {
        case "GET ":
          return Response.json({ ...pairing, serverIdentity });
        case "POST approve":
          return approve(pairing, body);
        case "DELETE ":
          // From now on the phone's status requests are refused with a 410.
          pairings.delete(pairing.pairingId);
          return new Response(null, { status: 204 });
        default:
          return null;
      }
    },
  };
}

/**
 * Picks the fields meant for the phone. The account id, the claim secret and the claimant's
 * details stay out.
 */
function claimStatus(pairing: DevicePairing): Response {
  const { state, expiresAtMs, verificationZoda, encryptedContentKey, deviceId } = pairing;
  return Response.json({ state, expiresAtMs, verificationZoda, encryptedContentKey, deviceId });
}

/** The account that is open at the computer. */
export interface ComputerAccount {
  readonly serverUrl: string;
  readonly accountId: string;
  readonly accountContentKey: Uint8Array;
  /** Sends an authorized request to the account server. */
  authorizedFetch(path: string, init?: RequestInit): Promise<Response>;
}

/** Creates an account on the server and unlocks it. */
export async function createComputerAccount(serverUrl: string): Promise<ComputerAccount> {
  const { profile } = await createNativeAuthV3Account({
    serverUrl,
    accountName: "Computer",
    protection: "device",
  });
  const accountContentKey = decodeAnyBase64(profile.secrets.accountContentKey) ?? new Uint8Array();
  const items = new Map<string, string>();
  // The vault writes to a map, so the profile is gone when the process ends.
  const vault = new AccountProfileVault({
    get: async (key) => items.get(key) ?? null,
    set: async (key, value) => void items.set(key, value),
    remove: async (key) => void items.delete(key),
  });
  const agent = new NativeAccountSessionAgent(await vault.createProfile(profile), vault);
  return {
    serverUrl,
    accountId: profile.accountId,
    accountContentKey,
    authorizedFetch: (path, init) => agent.authorizedFetch(path, init),
  };
}

/** A pairing offer as the user at the computer sees it. */
export interface PairingOffer {
  /** To be typed on the phone. */
  readonly code: string;
  readonly link: string;
  /** To be compared with the one on the phone; null until a device has claimed the offer. */
  verificationCode(): Promise<string | null>;
  /** Approves the device whose code was shown last. */
  approve(): Promise<void>;
  cancel(): Promise<void>;
}

/**
 * Creates an offer, via the relay, to pair a phone with the account and the machine. As a side
 * effect, the account becomes that of this process's default host. A `direct` offer names the account
 * server instead of the relay.
 */
export async function offerDevicePairing(
  account: ComputerAccount,
  machine: PairableMachine,
  relayUrl: string,
  { direct = false } = {},
): Promise<PairingOffer> {
  provideWebSocket();
  // The host comes first because createDevicePairing is given no account and has to find it there.
  // A later offer for another account replaces the host for the whole process.
  setDefaultZanvoZodaHost(hostOf(account, machine));
  const pairing = await createDevicePairing();
  const payload = await buildDevicePairingOobPayload(pairing);
  const { pairingId } = payload;
  const expiresAtMs = Number(pairing.expiresAtMs);
  // A direct offer gets a stand-alone session with the same shape and nothing to close, so the
  // steps below need no second path.
  const session = direct
    ? { payload, expiresAtMs, close: () => undefined }
    : await createPairingRelaySession(payload, expiresAtMs, undefined, relayUrl);
  // The mailbox, the link and the code to compare must all be made from this payload, the one that
  // the phone receives. The original payload serves for its pairing id.
  const offer = session.payload;
  // Needed for a direct offer too, since the code to be typed comes from the mailbox.
  const mailbox = await publishCloudPairingMailbox(offer, session.expiresAtMs, relayUrl);

  // The claim whose code was last displayed. The approval uses it rather than reading the pairing
  // again, so the user approves exactly what was compared.
  let shown: Pick<Required<DevicePairing>, "claimant" | "verificationZoda"> | null = null;
  return {
    code: mailbox.zoda,
    link: pairingPayloadToDeepLink(offer),
    async verificationCode() {
      const { claimant, verificationZoda } = await getDevicePairing(pairingId);
      if (!v.is(claimantSchema, claimant)) return null;
      shown = { claimant, verificationZoda: String(verificationZoda) };
      // Derived here from the offer and the claimant's details. The server's own code is kept for
      // the approval and not displayed.
      return derivePairingTranscriptZoda(offer, claimant);
    },
    async approve() {
      if (!shown) throw new Error("No code was compared yet.");
      await approveDevicePairing(
        pairingId,
        shown.verificationZoda,
        shown.claimant.keyExchangePublicKey,
      );
    },
    async cancel() {
      // If the server cannot cancel the pairing, this throws and the session stays open.
      await cancelDevicePairing(pairingId);
      session.close();
    },
  };
}

function hostOf(account: ComputerAccount, machine: PairableMachine): ZanvoZodaHost {
  const { serverUrl, accountId, accountContentKey } = account;
  const fetch = (path: string, init?: RequestInit) => account.authorizedFetch(path, init);
  // Encrypts for the holder of the recipient key. A key that cannot be decoded fails the length
  // check just like one that is not 32 bytes long.
  const seal = (recipientKey: string, message: Uint8Array): string => {
    const key = decodeBase64(recipientKey);
    if (key?.length !== 32) throw new Error("The recipient supplied an invalid key-exchange key.");
    return encodeBase64(encryptBox(message, key));
  };
  return {
    api: {
      getServerUrl: () => serverUrl,
      fetch,
      // The host serves one account, so the identity makes no difference.
      fetchForIdentity: (_identity, path, init) => fetch(path, init),
    },
    auth: {
      // No token is handed out; requests through this host get their authorization from
      // `authorizedFetch`.
      getAccessToken: async () => null,
      sealAccountContentKey: async (key) => seal(key, accountContentKey),
      sealDevicePairingBundle: async (key, machineId) =>
        seal(
          key,
          buildDevicePairingBundle(accountContentKey, { [machine.id]: machine }, machineId),
        ),
    },
    ui: { accountSession: { accountId, serverUrl } },
  };
}
