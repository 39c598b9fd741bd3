/**
 * Admits a computer to the account, from a machine link or, for the desktop app's own,
 * automatically.
 */
import {
  getDefaultZanvoZodaHost,
  getOptionalDefaultZanvoZodaHost,
} from "@zanvo/zoda/host/defaultHost";
import { delay } from "@zanvo/zoda/lib/abort";
import { MAX_LINK_LENGTH, ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import { isRecord, parseJson, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { filledText, requireValid } from "@zanvo/zoda/lib/schemas";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { discardResponseBody, requestJson, requestOk } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { type DevicePairingOobPayload, readOffer } from "./devicePairingOffer";

/** The offer that a computer shows so that the user can admit it to the account. */
export type MachinePairingPayload = DevicePairingOobPayload;

const approvableSchema = v.object({
  pairingId: filledText,
  verificationZoda: filledText,
  /** X25519, standard base64. */
  keyExchangePublicKey: v.string(),
});

/** A pairing as the account server sent it. Its approval checks what it needs. */
export type MachinePairingRecord = UnknownRecord;

export type LocalMachineEnrollmentState = "approved" | "activating" | "unavailable";

export interface LocalMachineEnrollmentOptions {
  readonly request?: typeof requestOk;
  readonly approve?: (pairing: MachinePairingRecord) => Promise<unknown>;
}

const ACTIVATION_RETRIES = 4;

export function parseMachinePairingPayload(text: string): MachinePairingPayload {
  const link = text.trim();
  if (link.length > MAX_LINK_LENGTH || !URL.canParse(link)) {
    throw new Error("Paste the complete machine-link payload shown by zanvo machine link.");
  }
  const { protocol, pathname, searchParams } = new URL(link);
  if (protocol !== `${ZANVO_ZODA_SCHEME}:` || pathname !== "/pair/machine") {
    throw new Error("This is not a Zanvo Auth V3 machine-link payload.");
  }
  const payload = readOffer(searchParams);
  if (!payload) {
    throw new Error("The machine-link payload is incomplete or uses an unsupported protocol.");
  }
  return payload;
}

export async function claimMachinePairing(
  payload: MachinePairingPayload,
): Promise<MachinePairingRecord> {
  const serverUrl = await getDefaultZanvoZodaHost().api.getServerUrl();
  if (comparableUrl(serverUrl) !== comparableUrl(payload.serverUrl)) {
    throw new Error(
      `This pairing belongs to ${payload.serverUrl}. Switch to that server before approving it.`,
    );
  }
  const capabilities = await requestJson("/v3/capabilities");
  if (
    !isRecord(capabilities) ||
    capabilities.serverIdentity !== payload.serverIdentity ||
    !Array.isArray(capabilities.protocolVersions) ||
    !capabilities.protocolVersions.includes(payload.protocolVersion)
  ) {
    throw new Error("The server identity does not match the machine-link payload.");
  }
  return (await requestJson(requestPath`/v3/machine-pairings/${payload.pairingId}/claim`, {
    method: "POST",
    body: JSON.stringify({ claimSecret: payload.claimSecret }),
  })) as MachinePairingRecord;
}

/** Sends the account's content key, sealed to the machine's exchange key. */
export async function approveMachinePairing(
  pairing: MachinePairingRecord,
  remoteCapabilities: readonly string[] = [],
): Promise<unknown> {
  if (!pairing?.keyExchangePublicKey) {
    throw new Error("The machine pairing omitted its exchange key.");
  }
  const { pairingId, verificationZoda, keyExchangePublicKey } = requireValid(
    approvableSchema,
    pairing,
    "The account server sent an invalid machine pairing.",
  );
  const { auth } = getDefaultZanvoZodaHost();
  if (!auth.sealAccountContentKey) {
    throw new Error("This client cannot authorize machine memberships.");
  }
  const encryptedContentKey = await auth.sealAccountContentKey(keyExchangePublicKey);
  return requestJson(requestPath`/v3/machine-pairings/${pairingId}/approve`, {
    method: "POST",
    body: JSON.stringify({ verificationZoda, encryptedContentKey, remoteCapabilities }),
  });
}

const enrollments = createSharedOperations<string, LocalMachineEnrollmentState>();
const retriedEnrollments = createSharedOperations<string, LocalMachineEnrollmentState>();

/**
 * Enrolls the machine that comes with the desktop app. The user is not prompted: the content key
 * goes to whichever machine the server names. Call this only for an account whose server is on this
 * computer's loopback address; any other server could take the key for itself.
 */
export async function ensureBundledLocalMachineEnrollment(
  options?: LocalMachineEnrollmentOptions,
): Promise<LocalMachineEnrollmentState> {
  const account = options ? null : openAccountKey();
  return account ? enrollments.run(account, enrollLocalMachine) : enrollLocalMachine(options);
}

/**
 * Like `ensureBundledLocalMachineEnrollment`, with the same restriction, but retries while the
 * server is starting.
 */
export async function ensureBundledLocalMachineEnrollmentWithRetry(
  options?: LocalMachineEnrollmentOptions & {
    readonly waitForActivation?: (retry: number) => Promise<void>;
  },
): Promise<LocalMachineEnrollmentState> {
  const waitForActivation = options?.waitForActivation ?? ((retry) => delay((retry + 1) * 1000));
  const account = openAccountKey();
  const enroll = async (): Promise<LocalMachineEnrollmentState> => {
    let state = await ensureBundledLocalMachineEnrollment(options);
    for (let retry = 0; state === "activating" && retry < ACTIVATION_RETRIES; retry += 1) {
      await waitForActivation(retry);
      // The caller checked the loopback restriction only for the account that was open at the
      // start.
      if (openAccountKey() !== account) break;
      state = await ensureBundledLocalMachineEnrollment(options);
    }
    return state;
  };
  return account && !options ? retriedEnrollments.run(account, enroll) : enroll();
}

async function enrollLocalMachine({
  request = requestOk,
  approve = approveMachinePairing,
}: LocalMachineEnrollmentOptions = {}): Promise<LocalMachineEnrollmentState> {
  const account = openAccountKey();
  const response = await request("/v3/local/machine-pairing/claim", { method: "POST" });
  if (response.status === 404) {
    await discardResponseBody(response);
    return "unavailable";
  }
  if (!response.ok) throw new Error(refusal(response, await response.text()));
  const claim: unknown = await response.json();
  if (!isRecord(claim)) return "unavailable";
  if (claim.activating === true) return "activating";
  if (claim.available !== true) return "unavailable";
  if (!isRecord(claim.pairing)) {
    throw new Error("The local cell omitted its machine-pairing claim.");
  }
  // The approval seals the key of whichever account is open now.
  if (openAccountKey() !== account) throw new Error("The account changed during the enrollment.");
  if (claim.pairing.state !== "approved") await approve(claim.pairing);
  return "approved";
}

/**
 * The key under which concurrent calls are shared. Null when no account is open, so each call runs
 * separately.
 */
function openAccountKey(): string | null {
  const session = getOptionalDefaultZanvoZodaHost()?.ui?.accountSession;
  const serverUrl = session?.serverUrl.trim();
  const accountId = session?.accountId.trim();
  return serverUrl && accountId ? JSON.stringify([serverUrl, accountId]) : null;
}

function refusal({ status, statusText }: Response, text: string): string {
  const summary = `${status} ${statusText}`.trimEnd();
  if (!text) return summary;
  const responseBody = parseJson(text);
  if (!isRecord(responseBody)) return `${summary}: ${text}`;
  const message = textOf(responseBody, "message");
  if (message) return message;
  return responseBody.error ? `${responseBody.error}: ${text}` : text;
}

/** Normalizes a URL so that two spellings of the same server compare equal. */
function comparableUrl(address: string): string {
  const { protocol, host, pathname } = new URL(address);
  return `${protocol}//${host}${withoutTrailingSlashes(pathname)}`;
}
