/** Pairs a browser or desktop installation with an existing account. */
import { delay } from "@zanvo/zoda/lib/abort";
import { decodeBase64 } from "@zanvo/zoda/lib/bytes";
import { isFilledText, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import {
  openDevicePairingBundle,
  pairedMachineIdentityFromBundle,
} from "@zanvo/zoda/pairing/devicePairingBundle";
import type { DevicePairingOobPayload } from "@zanvo/zoda/pairing/devicePairingOffer";
import {
  type ClaimantTranscript,
  derivePairingTranscriptZoda,
} from "@zanvo/zoda/pairing/pairingCodes";
import { pairingErrorMessage } from "@zanvo/zoda/pairing/pairingErrors";
import { readAnswerText } from "@zanvo/zoda/pairing/pairingHttp";
import { RELAY_SESSION_URL } from "@zanvo/zoda/pairing/pairingRelayAddress";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { PRODUCT } from "../crypto/signedStatement";
import { accountFetch } from "./accountHttpTransport";
import {
  type AuthV3AccountResult,
  abortSessionOnFailure,
  type BrowserAccountOptions,
  finalMaterial,
  newBrowserProfile,
  pendingMaterial,
  withBrowserDeviceKeys,
} from "./browserAccountRecords";
import {
  installationLabel,
  normalizeAccountServerUrl,
  postAccountJson,
  readCreatedAccount,
} from "./browserAccountRequests";
import { parseAnswerBody } from "./capabilities";
import { discoverAuthV3Capabilities } from "./capabilityDiscovery";
import { limitRequests } from "./requestLimit";

const POLL_MS = 800;
const CLAIM_LIFETIME_MS = 120_000;
const UNNAMED_ACCOUNT = "Connected account";

export interface DeviceConnectionOptions extends BrowserAccountOptions {
  readonly pairing: DevicePairingOobPayload;
  /** Another address of the account server that made the offer. */
  readonly serverUrl?: string;
  /** Gives up the connection, also while it waits for the approval. */
  readonly signal?: AbortSignal;
  /** Receives the code that the user compares with the one on the computer. */
  readonly onVerificationZoda?: ((verificationZoda: string) => void) | undefined;
  /**
   * Receives the server's code for this claim. The code proves nothing, so never show it to the
   * user; a development build uses it to approve its own claim.
   */
  readonly onPairingClaimed?:
    | ((claim: {
        readonly pairing: DevicePairingOobPayload;
        readonly approvalVerificationZoda: string;
      }) => Promise<void>)
    | undefined;
}

/** Joins this installation to the offer's account, once the computer has approved it. */
export async function connectAuthV3Device(
  options: DeviceConnectionOptions,
): Promise<AuthV3AccountResult> {
  await cryptoReady();
  const { pairing, agent, protection, signal } = options;
  const fetchImpl = limitRequests(options.fetchImpl ?? accountFetch, signal);
  const serverUrl = normalizeAccountServerUrl(options.serverUrl ?? pairing.serverUrl);
  // A relay has its own name for the offer, and forwards nothing but the claim.
  const isRelayed = RELAY_SESSION_URL.test(pairing.serverUrl);
  const reached = isRelayed ? pairing : { ...pairing, serverUrl };
  const { serverIdentity } = await discoverAuthV3Capabilities(
    reached.serverUrl,
    fetchImpl,
    pairing.claimSecret,
  );
  if (serverIdentity !== pairing.serverIdentity || pairing.protocolVersion !== 3) {
    throw new Error(
      "Pairing stopped because the server identity or protocol does not match the Connect payload.",
    );
  }

  return withBrowserDeviceKeys((device, secrets) => {
    const { signingPublicKey, keyExchangePublicKey } = device;
    const label = installationLabel();
    return abortSessionOnFailure(agent, async () => {
      const sealedBundle = await claimUntilApproved(options, reached, fetchImpl, {
        signingPublicKey,
        keyExchangePublicKey,
        product: PRODUCT,
        label,
        platform: "web",
      });
      const bundle = openDevicePairingBundle(
        decodeKeyMaterial(sealedBundle),
        device.exchange.privateKey,
        {
          tooShort: "The sealed pairing bundle is invalid.",
          unreadable: "The pairing bundle could not be decrypted for this device.",
        },
      );
      const contentKey = decodeKeyMaterial(bundle.accountContentKey);
      secrets.push(contentKey);
      if (contentKey.length !== 32) {
        throw new Error("The paired account key has an invalid length.");
      }

      const pending = pendingMaterial(device, contentKey, {
        serverUrl,
        serverIdentity,
        accountId: "pending",
        accountName: UNNAMED_ACCOUNT,
        protection,
      });
      const proof = await agent.prepareSession(pending);
      const url = `${serverUrl}/v3/auth/browser-sessions`;
      const response = await postAccountJson(fetchImpl, url, "include", {
        signingPublicKey,
        proofPublicKey: proof.proofPublicKey,
        timestampMs: proof.sessionTimestampMs,
        signature: proof.sessionSignature,
        label,
      });
      const session = await readCreatedAccount(response, "Paired browser sign-in failed");
      if (session.serverIdentity !== serverIdentity) {
        throw new Error("Server identity changed while completing device pairing.");
      }

      // The account's name is known only after adoption, so adopt again to pass it to the worker.
      const unnamed = finalMaterial(pending, session.accountId);
      const { bootstrap } = await agent.adoptCreatedAccount(unnamed);
      const material = { ...unnamed, accountName: displayNameOf(bootstrap) ?? UNNAMED_ACCOUNT };
      await agent.adoptCreatedAccount(material);

      const confirmation = `paired:${session.accountId}`;
      const profile = await newBrowserProfile(options, device, material, confirmation);
      const pairedMachine = pairedMachineIdentityFromBundle(bundle);
      return {
        profile: {
          ...profile,
          pairedMachine,
          recoveryAlreadyEstablished: true,
          secrets: { ...profile.secrets, pairedMachine },
        },
        material,
      };
    });
  });
}

/** Sends a pairing request. A refusal throws an error, which a form shows with `shownPairingError`. */
export async function requestDevicePairing(
  fetchImpl: typeof fetch,
  pairing: DevicePairingOobPayload,
  action: "claim" | "claim-status",
  body: object,
): Promise<UnknownRecord> {
  const path = requestPath`/v3/device-pairings/${pairing.pairingId}/${action}`;
  const url = normalizeAccountServerUrl(pairing.serverUrl) + path;
  const response = await postAccountJson(fetchImpl, url, "omit", body);
  const responseBody = parseAnswerBody(await readAnswerText(response));
  if (!response.ok) throw new Error(pairingErrorMessage(responseBody));
  if (!isRecord(responseBody))
    throw new Error("Server returned an invalid device-pairing response.");
  return responseBody;
}

/**
 * Claims the offer, polls until it is approved and returns the sealed pairing bundle in standard
 * base64. `reached` is the offer at the address that takes the requests; the codes name the offer's own.
 */
async function claimUntilApproved(
  { pairing, onVerificationZoda, onPairingClaimed }: DeviceConnectionOptions,
  reached: DevicePairingOobPayload,
  fetchImpl: typeof fetch,
  claimant: ClaimantTranscript,
): Promise<string> {
  const { claimSecret } = pairing;
  const claim = await requestDevicePairing(fetchImpl, reached, "claim", {
    claimSecret,
    ...claimant,
  });
  const { verificationZoda: approvalVerificationZoda, expiresAtMs } = claim;
  if (!isFilledText(approvalVerificationZoda)) {
    throw new Error("Pairing did not return a verification code.");
  }
  onVerificationZoda?.(derivePairingTranscriptZoda(pairing, claimant));
  await onPairingClaimed?.({ pairing, approvalVerificationZoda });

  const deadline = typeof expiresAtMs === "number" ? expiresAtMs : Date.now() + CLAIM_LIFETIME_MS;
  while (Date.now() < deadline) {
    await delay(POLL_MS);
    const status = await requestDevicePairing(fetchImpl, reached, "claim-status", { claimSecret });
    const { state, encryptedContentKey } = status;
    if (state === "cancelled" || state === "expired") {
      throw new Error(`Device pairing was ${state}.`);
    }
    if (state !== "approved") continue;
    if (isFilledText(encryptedContentKey)) return encryptedContentKey;
    throw new Error("Approved pairing did not include the sealed account key.");
  }
  throw new Error("Device pairing expired before approval.");
}

function decodeKeyMaterial(text: string): Uint8Array {
  const bytes = decodeBase64(text);
  if (!bytes) throw new Error("Encoded key material is invalid.");
  return bytes;
}

/** Reads the account's name from its bootstrap document. */
function displayNameOf(bootstrap: unknown): string | null {
  const account = isRecord(bootstrap) && bootstrap.account;
  const name = isRecord(account) && account.displayName;
  return isFilledText(name) ? name : null;
}
