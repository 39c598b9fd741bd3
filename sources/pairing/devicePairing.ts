/**
 * The computer's side of device pairing: requests to its account server. They need an open account.
 */
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { isFilledText, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { filledText, requireValid } from "@zanvo/zoda/lib/schemas";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import {
  HttpResponseError,
  requestJson,
  requestJsonForIdentity,
} from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import type { DevicePairingOobPayload } from "./devicePairingOffer";

/**
 * Lists just the fields that go into the offer, so anything else in the server's record is neither
 * required nor checked.
 */
const offeredSchema = v.object({
  serverIdentity: filledText,
  pairingId: filledText,
  claimSecret: filledText,
});

/** A pairing as the account server sent it, unchecked. */
export type DevicePairingRecord = UnknownRecord;

/**
 * The cast checks nothing at run time. Validate the record before reading its fields, as
 * buildDevicePairingOobPayload does with the three that it needs.
 */
export async function createDevicePairing(): Promise<DevicePairingRecord> {
  return (await requestJson("/v3/device-pairings", { method: "POST" })) as DevicePairingRecord;
}

export async function getDevicePairing(pairingId: string): Promise<DevicePairingRecord> {
  return (await requestJson(requestPath`/v3/device-pairings/${pairingId}`)) as DevicePairingRecord;
}

export async function cancelDevicePairing(pairingId: string): Promise<void> {
  await requestJson(requestPath`/v3/device-pairings/${pairingId}`, { method: "DELETE" });
}

/**
 * Seals the account's key for the claimant and admits it. First show the user the code derived from
 * this same claimant, and approve only if it matches the one on the new device.
 */
export async function approveDevicePairing(
  pairingId: string,
  verificationZoda: string,
  claimantExchangeKey: string,
  remoteCapabilities: readonly string[] = [],
): Promise<unknown> {
  const { ui, auth } = getDefaultZanvoZodaHost();
  const account = ui?.accountSession;
  // Stops before anything is sealed or sent when no account is open.
  if (!account) throw new Error("Open the account you started pairing from and try again.");
  if (!auth.sealDevicePairingBundle) {
    throw new Error("This client cannot seal an exact-machine WebRTC pairing bundle.");
  }
  // One snapshot serves both the machine lookup and the approval, so both requests name the same
  // account even if another one is opened during the awaits.
  const identity = { accountId: account.accountId, serverUrl: account.serverUrl };
  // The machine is looked up only when remote permissions are requested. With the default empty
  // list, machineId stays undefined and JSON.stringify leaves it out of the request body.
  const machineId =
    remoteCapabilities.length > 0 ? await resolveRemoteAccessMachine(identity) : undefined;
  // The sealing and the request receive the same machineId, so the permissions are requested for
  // the machine named to the sealing step. If sealing throws, no approval is sent.
  const encryptedContentKey = await auth.sealDevicePairingBundle(claimantExchangeKey, machineId);
  try {
    return await requestJsonForIdentity(
      identity,
      requestPath`/v3/device-pairings/${pairingId}/approve`,
      {
        method: "POST",
        body: JSON.stringify({
          verificationZoda,
          encryptedContentKey,
          machineId,
          remoteCapabilities,
        }),
      },
    );
  } catch (error) {
    // Only this one server code is reworded for the user. Other failures are rethrown unchanged,
    // so callers can still inspect the HttpResponseError.
    if (error instanceof HttpResponseError && error.zoda === "remote_access_machine_not_found") {
      throw new Error(
        "This machine is no longer connected to this account. Check Settings > Machines and try again.",
      );
    }
    throw error;
  }
}

/** Builds the offer that this computer shares for a pairing it has created. */
export async function buildDevicePairingOobPayload(
  pairing: DevicePairingRecord,
): Promise<DevicePairingOobPayload> {
  const { serverIdentity, pairingId, claimSecret } = requireValid(
    offeredSchema,
    pairing,
    "The account server sent an invalid device pairing.",
  );
  const serverUrl = resolveDevicePairingServerUrl(
    await getDefaultZanvoZodaHost().api.getServerUrl(),
  );
  // The protocol version is fixed here and not read from the server's record.
  return { serverUrl, serverIdentity, protocolVersion: 3, pairingId, claimSecret };
}

/**
 * Checks the trimmed text and returns that same text, not the form that URL would normalize it to.
 */
export function resolveDevicePairingServerUrl(serverUrl: string): string {
  const text = serverUrl.trim();
  if (!URL.canParse(text)) {
    throw new Error("Device pairing server URL must be an absolute HTTP(S) URL.");
  }
  // URL.canParse also accepts schemes such as ftp: and file:, so the scheme needs its own test.
  // The protocol property is lower case and includes the colon, so an address typed with HTTPS:
  // passes.
  if (!["http:", "https:"].includes(new URL(text).protocol)) {
    throw new Error("Device pairing server URL must use HTTP or HTTPS.");
  }
  return withoutTrailingSlashes(text);
}

/** Returns this computer's machine id; remote permissions are granted for that machine only. */
async function resolveRemoteAccessMachine(identity: RequestIdentity): Promise<string> {
  const bootstrap = await requestJsonForIdentity(identity, "/v3/bootstrap");
  // The answer counts only if it has the expected schema and names the account that was asked
  // about. A failed condition, or a blank machine id, falls through to the single error below.
  if (
    isRecord(bootstrap) &&
    bootstrap.authSchema === 3 &&
    bootstrap.accountId === identity.accountId &&
    isRecord(bootstrap.localMachine)
  ) {
    const { machineId } = bootstrap.localMachine;
    if (isFilledText(machineId)) return machineId;
  }
  throw new Error(
    "Zanvo could not identify this machine. Check Settings > Machines, or turn off the remote permissions to pair without them.",
  );
}
