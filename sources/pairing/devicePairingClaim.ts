/**
 * The phone's side of device pairing: claims an offer, waits for approval and signs in through the
 * tunnel.
 */
import { DEFAULT_STANDALONE_SERVER_URL } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import { PRODUCT } from "@zanvo/zoda/authV3/crypto/signedStatement";
import {
  createNativePairedRawTunnel,
  type PairedRawTunnelOptions,
} from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import type { PairedWebRtcSecrets } from "@zanvo/zoda/authV3/vault/profileRecords";
import { delay } from "@zanvo/zoda/lib/abort";
import {
  decodeAnyBase64,
  decodeBase64,
  encodeBase64,
  encodeBase64Url,
  wipe,
} from "@zanvo/zoda/lib/bytes";
import { isFiniteNumber, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { redactedFailure } from "@zanvo/zoda/lib/redaction";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import {
  cryptoReady,
  exchangeKeyPair,
  randomBytes,
  signingKeyPair,
} from "@zanvo/zoda/platform/crypto";
import { openDevicePairingBundle, pairedMachineIdentityFromBundle } from "./devicePairingBundle";
import type { DevicePairingOobPayload } from "./devicePairingOffer";
import { getStandaloneInstallId } from "./installId";
import {
  openDeviceSession,
  type PairedDeviceSession,
  requestPairing,
  verifyPairingServer,
} from "./pairingClaimRequests";
import { type ClaimantTranscript, derivePairingTranscriptZoda } from "./pairingCodes";
import { logPairingDiagnostic } from "./pairingDiagnostics";
import type { PairedMachineIdentity } from "./pairingIdentity";

export { parseDevicePairingPayload } from "./devicePairingOffer";

export interface DevicePairingStatus {
  /**
   * A successful claim reports "claiming" and "verifying" once each, "connecting" once for each of
   * the three stages, and "approved" last. A failure has no phase of its own; the claim's promise
   * rejects instead.
   */
  readonly phase: "claiming" | "verifying" | "connecting" | "approved";
  readonly message: string;
  /** The code to compare with the one on the computer. Set only in the "verifying" phase. */
  readonly verificationZoda?: string;
}

export interface DevicePairingVerification {
  readonly verificationZoda: string;
  /** The server's code for this claim. It proves nothing, so never show it to the user. */
  readonly approvalVerificationZoda: string;
}

/** The data that a newly paired profile stores. Keys are unpadded base64url. */
export interface DevicePairingClaimResult {
  readonly serverIdentity: string;
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly accountId: string;
  readonly accountContentKey: string;
  readonly deviceSigningSeed: string;
  readonly dpopSigningSeed: string;
  readonly keyExchangePrivateKey: string;
  readonly pairedMachine: PairedMachineIdentity;
  readonly pairedWebRtc: PairedWebRtcSecrets;
}

/** The URL of the computer's own account server, as seen through the tunnel. */
export const COMPUTER_SERVER = DEFAULT_STANDALONE_SERVER_URL;

const POLL_MS = 800;
/**
 * Used only when the claim's answer carries no usable expiry time.
 */
const CLAIM_LIFETIME_MS = 120_000;

/**
 * The keys also name the stage in diagnostics and in error messages, while the values are the
 * status messages passed to onStatus.
 */
const STAGES = {
  "decrypt-approved-bundle": "Approval received. Verifying the encrypted pairing bundle.",
  "open-native-webrtc": "Connecting to your computer.",
  "open-auth-session": "Signing in.",
} as const;

/** The part of the tunnel's API that the claim uses. */
export type OpenPairedTunnel = (options: PairedRawTunnelOptions) => Promise<{
  readonly transport: { readonly fetch: typeof fetch };
  close(): void;
}>;

type OnStatus = (status: DevicePairingStatus) => void;
type OnVerification = (codes: DevicePairingVerification) => Promise<void> | void;

/**
 * Joins this phone to the offer's account. The user compares the code on both devices and approves
 * on the computer; the claim awaits `onVerification` and then polls for that approval.
 */
export async function claimDevicePairing(
  offer: DevicePairingOobPayload,
  onStatus: OnStatus = () => undefined,
  onVerification: OnVerification = () => undefined,
  openTunnel: OpenPairedTunnel = createNativePairedRawTunnel,
): Promise<DevicePairingClaimResult> {
  // Must finish before the key pairs below are generated.
  await cryptoReady();
  const { signalingEndpoint } = buildSettings;
  // The server is checked before keys are made or the claim secret is used in a claim, so a
  // mismatch ends the pairing with the offer still unclaimed.
  const { pairedTransports, pairedSignalingEndpoint } = await verifyPairingServer(offer);
  // The endpoints are compared as exact strings, so even an extra trailing slash counts as a
  // different signaling service.
  if (!pairedTransports.includes("webrtc") || pairedSignalingEndpoint !== signalingEndpoint) {
    throw new Error("This pairing server does not advertise the production WebRTC transport.");
  }

  // Each call makes fresh keys, so two pairings of the same phone share none. The seeds are kept
  // beside the key pairs because the result stores the seeds.
  const signingSeed = randomBytes(32);
  const signing = signingKeyPair(signingSeed);
  const dpopSeed = randomBytes(32);
  const dpop = signingKeyPair(dpopSeed);
  const exchange = exchangeKeyPair();
  // Holds every buffer to be zeroed in the finally block. Add any new secret here as soon as it
  // exists, so that a later failure wipes it too.
  const secrets = [signingSeed, signing.privateKey, dpopSeed, dpop.privateKey, exchange.privateKey];
  // Registers each decoded key for wiping before returning it, so a failure on a later key still
  // clears the earlier ones.
  const decodeSecret = (text: string, name: string): Uint8Array => {
    const key = decodeRequiredKey(text, name);
    secrets.push(key);
    return key;
  };
  try {
    // This one object is both sent to the server and used to derive the code shown on the phone.
    // If a relay swaps a key on the way, the computer derives its code from different data and the
    // two codes differ.
    const claimant: ClaimantTranscript = {
      signingPublicKey: encodeBase64(signing.publicKey),
      keyExchangePublicKey: encodeBase64(exchange.publicKey),
      product: PRODUCT,
      label: `Zanvo Zoda Android · ${(await getStandaloneInstallId()).slice(0, 8)}`,
      platform: "android",
    };
    const approval = await claimUntilApproved(offer, claimant, onStatus, onVerification);
    const { deviceId } = approval;

    // Text that is not valid base64 becomes an empty array. Its length of 0 is within the 56-byte
    // envelope head, so it fails with the "truncated" message.
    const bundle = await runPairingStage("decrypt-approved-bundle", onStatus, () =>
      openDevicePairingBundle(
        decodeBase64(approval.encryptedContentKey) ?? new Uint8Array(),
        exchange.privateKey,
        {
          tooShort: "The sealed pairing bundle is truncated.",
          unreadable: "Could not decrypt the exact-machine WebRTC pairing bundle.",
        },
      ),
    );
    const { machineId } = bundle;
    const accountContentKey = decodeSecret(bundle.accountContentKey, "account content key");
    const machineExchangePublicKey = decodeSecret(
      bundle.machineExchangePublicKey,
      "paired machine exchange key",
    );
    const machineSigningPublicKey = decodeSecret(
      bundle.machineSigningPublicKey,
      "paired machine signing key",
    );

    // The account key and the private exchange key are passed as copies because the result still
    // needs them after the tunnel has wiped its own. The machine keys need no copy: the result
    // takes them from the bundle's text.
    const session = await signInThroughTunnel(
      {
        // The tunnel wipes the keys that it is given.
        accountContentKey: accountContentKey.slice(),
        clientExchangePrivateKey: exchange.privateKey.slice(),
        clientDeviceId: deviceId,
        machineId,
        machineSigningPublicKey,
        machineExchangePublicKey,
        signalingEndpoint,
        // A report can come with a plain object, such as one holding only a "rate_limited" code.
        // The message is then wrapped in an Error so that its text reaches the log.
        onError: (message, error) =>
          logPairingDiagnostic(
            "native-webrtc-event",
            error instanceof Error ? error : new Error(message),
          ),
      },
      (tunnelFetch) =>
        openDeviceSession(COMPUTER_SERVER, signing, dpop.publicKey, claimant.label, tunnelFetch),
      onStatus,
      openTunnel,
    );
    // The approval and the sign-in must name the same device. Otherwise the stored profile would
    // combine the tokens of one device with the tunnel identity of another.
    if (session.deviceId !== deviceId) {
      throw new Error("The WebRTC session returned a different paired device identity.");
    }

    onStatus({ phase: "approved", message: "Device connected. Opening Zanvo Zoda." });
    // The strings are encoded before the finally block runs, so zeroing the buffers does not
    // affect the returned keys.
    return {
      serverIdentity: offer.serverIdentity,
      accessToken: session.accessToken,
      refreshToken: session.refreshToken,
      accountId: session.accountId,
      accountContentKey: encodeBase64Url(accountContentKey),
      deviceSigningSeed: encodeBase64Url(signingSeed),
      dpopSigningSeed: encodeBase64Url(dpopSeed),
      keyExchangePrivateKey: encodeBase64Url(exchange.privateKey),
      pairedMachine: pairedMachineIdentityFromBundle(bundle),
      pairedWebRtc: {
        clientDeviceId: deviceId,
        machineId,
        signalingEndpoint,
        machineSigningPublicKey: bundle.machineSigningPublicKey,
        machineExchangePublicKey: bundle.machineExchangePublicKey,
        machineDisplayName: bundle.machineDisplayName,
        hostInstanceId: bundle.hostInstanceId,
      },
    };
  } finally {
    wipe(...secrets);
  }
}

interface Approval {
  readonly deviceId: string;
  /** The sealed bundle, in standard base64. */
  readonly encryptedContentKey: string;
}

async function claimUntilApproved(
  offer: DevicePairingOobPayload,
  claimant: ClaimantTranscript,
  onStatus: OnStatus,
  onVerification: OnVerification,
): Promise<Approval> {
  const { claimSecret } = offer;
  onStatus({ phase: "claiming", message: "Claiming one-time device pairing." });
  // Sends the one-time secret together with the phone's public keys and label; the later status
  // requests send the secret alone.
  const claim = await requestPairing(offer, "claim", { claimSecret, ...claimant });
  const approvalVerificationZoda = textOf(claim, "verificationZoda");
  if (!approvalVerificationZoda) {
    throw new Error("Pairing claim did not return a verification code.");
  }
  // Derived on the phone from its own data and the offer, not read from the server's answer, which
  // is why comparing it with the computer's code is meaningful.
  const verificationZoda = derivePairingTranscriptZoda(offer, claimant);
  onStatus({
    phase: "verifying",
    message: "Compare this code on both devices, then approve on the existing device.",
    verificationZoda,
  });
  // Polling starts only once this settles, and a rejection ends the claim. Time spent here counts
  // against an expiry set by the server, but not against the fallback lifetime, which starts
  // afterwards.
  await onVerification({ verificationZoda, approvalVerificationZoda });

  const deadline = expiryOf(claim) ?? Date.now() + CLAIM_LIFETIME_MS;
  // The deadline is tested before the wait, not after it. With 500 ms left, the loop still waits
  // 800 ms and polls once more, about 300 ms past the deadline. If the deadline has already
  // passed, there is no poll at all.
  while (Date.now() < deadline) {
    await delay(POLL_MS);
    // A failed request is not retried: its error leaves the loop, which is how a pairing cancelled
    // on the computer ends the claim early.
    const status = await requestPairing(offer, "claim-status", { claimSecret });
    // Any other state counts as still waiting.
    if (status.state !== "approved") continue;
    const encryptedContentKey = textOf(status, "encryptedContentKey");
    const deviceId = textOf(status, "deviceId");
    if (encryptedContentKey && deviceId) return { encryptedContentKey, deviceId };
    // An approval without both fields ends the claim at once and is not polled again.
    throw new Error("Approved pairing did not include the sealed WebRTC identity bundle.");
  }
  throw new Error("Device pairing expired before it was approved.");
}

/** Opens a tunnel for the sign-in request only; the profile opens its own later. */
async function signInThroughTunnel(
  ends: PairedRawTunnelOptions,
  signIn: (tunnelFetch: typeof fetch) => Promise<PairedDeviceSession>,
  onStatus: OnStatus,
  openTunnel: OpenPairedTunnel,
): Promise<PairedDeviceSession> {
  // Both close and transport.fetch are used detached from their objects, so an implementation of
  // OpenPairedTunnel must not rely on "this" in them.
  const { transport, close } = await runPairingStage("open-native-webrtc", onStatus, () =>
    openTunnel(ends),
  );
  try {
    return await runPairingStage("open-auth-session", onStatus, () => signIn(transport.fetch));
  } finally {
    // Runs whether the sign-in succeeds or fails. If opening the tunnel fails, this point is not
    // reached.
    close();
  }
}

/**
 * A zero, missing or non-numeric expiry yields null, so the caller falls back to 120 seconds from
 * now.
 */
function expiryOf({ expiresAtMs }: UnknownRecord): number | null {
  return isFiniteNumber(expiresAtMs) && expiresAtMs !== 0 ? expiresAtMs : null;
}

/**
 * Reports the stage before starting its work. Because the call sits inside the try block, a
 * synchronous throw is handled like a rejected promise.
 */
async function runPairingStage<Result>(
  stage: keyof typeof STAGES,
  onStatus: OnStatus,
  work: () => Promise<Result> | Result,
): Promise<Result> {
  onStatus({ phase: "connecting", message: STAGES[stage] });
  try {
    return await work();
  } catch (error) {
    logPairingDiagnostic(stage, error);
    const reason = redactedFailure(error);
    // The message carries the redacted reason, as in "Pairing failed during open-auth-session:
    // Paired device sign-in failed with HTTP 401." The original error stays in cause, so show
    // users the message and not the cause.
    throw new Error(`Pairing failed during ${stage}: ${reason || "unknown runtime error"}`, {
      cause: error,
    });
  }
}

function decodeRequiredKey(text: string, name: string): Uint8Array {
  // Accepts only keys that decode to exactly 32 bytes. A result of another length is wiped before
  // the error is thrown, because decodeSecret has not registered it yet.
  const key = decodeAnyBase64(text);
  if (key?.length === 32) return key;
  wipe(key);
  throw new Error(`The ${name} is invalid.`);
}
