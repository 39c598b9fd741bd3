/** The account's storage and memory providers. */
import { abortError, linkAbort } from "@zanvo/zoda/lib/abort";
import { asArray, asRecord, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { requestJson } from "@zanvo/zoda/server/requests";

/**
 * Five minutes, since 300,000 ms is 300 seconds. The request stays open while the sign-in takes
 * place.
 */
const SIGN_IN_TIME_LIMIT_MS = 300_000;

export async function listStorageProviders(): Promise<readonly unknown[]> {
  // A response without a `providers` list gives an empty array, not an error.
  return asArray(asRecord(await requestJson("/v1/storage/providers")).providers);
}

/** The result holds an access token. This client keeps no copy of it. */
export async function connectInstalledStorageProviderOAuth(
  packageId: string,
  body: unknown = {},
): Promise<UnknownRecord> {
  // The empty list means that no signal of a caller is linked in, so only the time limit can abort
  // this request.
  const { signal, release } = linkAbort([], {
    milliseconds: SIGN_IN_TIME_LIMIT_MS,
    reason: abortError,
  });
  try {
    const response = asRecord(
      await requestJson(
        requestPath`/v1/storage/packages/${packageId}/oauth/connect`,
        withJson("POST", body, signal),
      ),
    );
    const oauth = asRecord(response.oauth);
    // Both conditions must hold: { ok: true, oauth: {} } throws although the server reported
    // success. The `||` in the message below also replaces an empty `error` string, which `??`
    // would let through.
    if (response.ok && nullableString(oauth.access_token)) return oauth;
    throw new Error(
      nullableString(response.error) || "Storage provider sign-in did not return an access token",
    );
  } finally {
    // This runs after success, refusal and abort alike, so the time limit does not outlive the
    // call.
    release();
  }
}

/** The credential is encoded twice: the server expects it as one string field. */
export function formatStorageOAuthPayload(oauth: UnknownRecord): string {
  // For { access_token: "t" } the inner call gives {"access_token":"t"}, and the outer one stores
  // that text as the value of `oauth`. A reader has to parse twice.
  return JSON.stringify({ oauth: JSON.stringify(oauth) });
}

export async function listMemoryProviders(): Promise<readonly unknown[]> {
  return asArray(asRecord(await requestJson("/v1/memory/providers")).providers);
}

export async function getMemorySettings(): Promise<unknown> {
  return requestJson("/v1/memory/settings");
}

export async function saveMemorySettings(settings: unknown): Promise<unknown> {
  return requestJson("/v1/memory/settings", withJson("PUT", settings));
}

export async function getMemoryHealth(): Promise<unknown> {
  return requestJson("/v1/memory/health");
}

export async function repairMemoryProvider(): Promise<unknown> {
  return requestJson("/v1/memory/repair", { method: "POST" });
}
