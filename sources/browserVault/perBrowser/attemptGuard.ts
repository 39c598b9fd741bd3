/** Limits unlock attempts. A MAC keeps the stored failure count and block time from being edited. */
import { PROFILE_ATTEMPT_STATE_TAG } from "@zanvo/zoda/authV3/crypto/contextTags";
import { assertNotBlocked } from "@zanvo/zoda/authV3/vault/unlockBlock";
import { decodeBase64, encodeBase64, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { subtle } from "@zanvo/zoda/platform/crypto/subtle";
import type { BrowserProfileHeader } from "../profileTypes";
import type { BrowserProfileRecord } from "./profileRecord";

export const MAX_FAILED_ATTEMPTS = 10;
const UNBLOCKED_FAILURES = 2;
const MAX_BLOCK_MS = 900_000;
const FIRST_ANNOUNCED_FAILURE = 7;
const NO_ATTEMPTS_LEFT = "This profile requires account recovery after too many failed attempts.";

export async function signAttemptState(
  header: BrowserProfileHeader,
  guardKey: CryptoKey,
): Promise<string> {
  return encodeBase64(new Uint8Array(await subtle.sign("HMAC", guardKey, attemptState(header))));
}

export async function verifyAttemptGuard(
  { header, attemptGuard }: BrowserProfileRecord,
  guardKey: CryptoKey,
): Promise<boolean> {
  const mac = decodeBase64(attemptGuard);
  return mac
    ? subtle.verify("HMAC", guardKey, mac, attemptState(header)).catch(() => false)
    : false;
}

/** A passkey cannot be guessed, so its failures, mostly cancelled prompts, neither count nor block. */
export function countsAttempts({ protector }: BrowserProfileRecord): boolean {
  return protector.kind !== "passkey";
}

export function assertAttemptAllowed({ failedAttempts, blockedUntil }: BrowserProfileHeader): void {
  if (failedAttempts >= MAX_FAILED_ATTEMPTS) throw new Error(NO_ATTEMPTS_LEFT);
  assertNotBlocked(blockedUntil, MAX_BLOCK_MS);
}

/** For an attempt that does not count: only the list of profiles, newest first, reflects it. */
export function headerAfterUse(header: BrowserProfileHeader): BrowserProfileHeader {
  return { ...header, updatedAt: Date.now() };
}

/** The third failure blocks for 2 seconds, and each further one doubles that. */
export function headerAfterFailure(header: BrowserProfileHeader): BrowserProfileHeader {
  const now = Date.now();
  const failedAttempts = header.failedAttempts + 1;
  const doublings = failedAttempts - UNBLOCKED_FAILURES;
  const blockedUntil = doublings > 0 ? now + Math.min(MAX_BLOCK_MS, 1000 * 2 ** doublings) : null;
  return { ...header, failedAttempts, blockedUntil, updatedAt: now };
}

/** Says how many PINs can still be tried, once they are few. */
export function withAttemptsLeft(
  failure: unknown,
  { failedAttempts }: BrowserProfileHeader,
): unknown {
  // Errors of the browser's cryptography are told apart by their names.
  const isPlain = failure instanceof Error && failure.name === "Error";
  if (!isPlain || failedAttempts < FIRST_ANNOUNCED_FAILURE) return failure;
  const left = MAX_FAILED_ATTEMPTS - failedAttempts;
  const tries = left === 1 ? "1 try is" : `${left} tries are`;
  const outlook =
    left > 0 ? `${tries} left before only the recovery key opens this account.` : NO_ATTEMPTS_LEFT;
  return new Error(`${failure.message} ${outlook}`, { cause: failure });
}

function attemptState(header: BrowserProfileHeader): Uint8Array<ArrayBuffer> {
  const { profileId, failedAttempts, blockedUntil } = header;
  return encodeUtf8(
    [PROFILE_ATTEMPT_STATE_TAG, profileId, failedAttempts, blockedUntil ?? ""].join("\n"),
  );
}
