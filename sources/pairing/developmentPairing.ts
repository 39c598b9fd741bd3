/*
 * Builds an account profile by pairing with a development server on the same machine, which plays
 * both the offering and the approving device. The flow is strictly ordered: check the URL,
 * discover the server's identity, request an offer, then claim it, with the approval posted from
 * inside the claim's verification callback. The claim's keys finally become the secrets of the
 * returned profile.
 */
import {
  discoverServerCapabilities,
  readAnswerBody,
} from "@zanvo/zoda/authV3/account/capabilities";
import type { NewAccountProfile } from "@zanvo/zoda/authV3/vault/profileVault";
import { isRecord, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import {
  COMPUTER_SERVER,
  claimDevicePairing,
  type DevicePairingStatus,
} from "./devicePairingClaim";
import { pairedProfileSecrets } from "./pairedProfileSecrets";
import { pairingFetch } from "./pairingHttp";

export interface DevTestPairingOptions
  extends Pick<NewAccountProfile, "protection" | "pin" | "biometricQuickUnlock"> {
  readonly serverUrl: string;
  readonly onStatus?: (status: DevicePairingStatus) => void;
}

/**
 * Checks only the URL. A caller that offers this to the user must also check that this is a
 * development build.
 */
export function isDevTestPairingAvailable(serverUrl: string): boolean {
  const url = URL.canParse(serverUrl) ? new URL(serverUrl) : null;
  return url?.protocol === "http:" && ["127.0.0.1", "localhost"].includes(url.hostname);
}

/**
 * Pairs without a second device: the development server on the loopback address creates the offer
 * and approves the claim at once.
 */
export async function createDevTestPairedProfile(
  options: DevTestPairingOptions,
): Promise<NewAccountProfile> {
  if (!isDevTestPairingAvailable(options.serverUrl)) {
    throw new Error(
      "Development test pairing is available only in a development build against the local loopback server.",
    );
  }
  await cryptoReady();
  const serverUrl = withoutTrailingSlashes(options.serverUrl.trim());
  const { serverIdentity } = await discoverServerCapabilities(serverUrl);
  const pairing = await devTestJson(`${serverUrl}/v3/dev-test-pairings`);
  // The offer must name the same server that answered the capabilities request, or the claim would
  // be bound to another identity.
  if (pairing.serverIdentity !== serverIdentity || pairing.protocolVersion !== 3) {
    throw new Error("Local server returned an invalid development pairing response.");
  }
  const pairingId = requiredField(pairing, "pairingId", "pairing ID");
  const claimSecret = requiredField(pairing, "claimSecret", "pairing claim secret");

  // The claim cannot finish without an approval, so the callback sends it while the claim is still
  // running. A refused approval makes devTestJson throw inside that callback.
  const claim = await claimDevicePairing(
    { serverUrl, serverIdentity, protocolVersion: 3, pairingId, claimSecret },
    options.onStatus,
    async ({ approvalVerificationZoda: verificationZoda }) => {
      const path = requestPath`/v3/dev-test-pairings/${pairingId}/approve`;
      await devTestJson(serverUrl + path, { verificationZoda });
    },
  );
  // The profile stores the fixed COMPUTER_SERVER address, even when the pairing went through
  // another loopback port.
  return {
    serverId: serverIdentity,
    serverUrl: COMPUTER_SERVER,
    accountId: claim.accountId,
    accountName: "Dev paired device",
    protection: options.protection,
    pin: options.pin,
    biometricQuickUnlock: options.biometricQuickUnlock,
    transportPreference: "webrtc",
    secrets: pairedProfileSecrets(claim),
  };
}

async function devTestJson(url: string, json?: object): Promise<UnknownRecord> {
  const response = await pairingFetch(url, { method: "POST", json });
  const responseBody = await readAnswerBody(response);
  if (!response.ok) {
    // The server's message is appended when there is one, as in "(HTTP 503): busy"; otherwise the
    // status stands alone.
    const detail =
      isRecord(responseBody) && typeof responseBody.message === "string"
        ? `: ${responseBody.message}`
        : "";
    throw new Error(`Local server pairing test request failed (HTTP ${response.status})${detail}`);
  }
  // A success status with an empty or non-object body is still an error, so callers can read
  // fields from the result directly.
  if (isRecord(responseBody)) return responseBody;
  throw new Error("Development pairing server returned an invalid response.");
}

function requiredField(pairing: UnknownRecord, name: string, label: string): string {
  // A value of spaces counts as missing. The label goes into the error, while the value itself is
  // never shown.
  const value = textOf(pairing, name);
  if (!value) throw new Error(`Development pairing response omitted ${label}.`);
  return value;
}
