/** Requests for Shift, bound to the account that was signed in when they started. */
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { type RequestIdentity, sameAccount } from "@zanvo/zoda/records/ownerScope";
import { requestJsonForIdentity } from "./requests";

/** The account that a Shift request must still belong to when its response arrives. */
export interface ShiftRequestIdentity extends RequestIdentity {
  /** Incremented each time the account's data is cleared. Absent when the host has no store. */
  readonly epoch?: number;
}

export interface ShiftRequestOptions {
  readonly method?: string;
  readonly signal?: AbortSignal;
  /** Sent as JSON. */
  readonly body?: unknown;
  /** Defaults to the current identity. */
  readonly identity?: ShiftRequestIdentity;
}

export function captureShiftIdentity(): ShiftRequestIdentity {
  const host = getDefaultZanvoZodaHost();
  const session = host.ui?.accountSession;
  if (!session?.accountId || !session.serverUrl) throw new Error("Sign in to open Shift.");
  return {
    accountId: session.accountId,
    serverUrl: session.serverUrl,
    epoch: host.store?.getSnapshot().accountEpoch,
  };
}

/**
 * Resolves with the parsed JSON, or undefined for a 204. Rejects if the account changed in the
 * meantime.
 */
export async function shiftRequest(
  path: string,
  { method, signal, body, identity = captureShiftIdentity() }: ShiftRequestOptions = {},
): Promise<unknown> {
  assertShiftIdentity(identity);
  const result = await requestJsonForIdentity(identity, path, {
    method,
    signal,
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  assertShiftIdentity(identity);
  return result;
}

function assertShiftIdentity(identity: ShiftRequestIdentity): void {
  const current = captureShiftIdentity();
  if (!sameAccount(current, identity) || current.epoch !== identity.epoch) {
    throw new Error("The active Shift account changed.");
  }
}
