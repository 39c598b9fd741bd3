/** Sends one request with headers that the worker made for it, and resends it once if they are refused. */
import { accountFetch } from "@zanvo/zoda/authV3/account/accountHttpTransport";
import { throwIfAborted } from "@zanvo/zoda/authV3/session/requestAbort";
import { linkAbort } from "@zanvo/zoda/lib/abort";
import { encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { AccountSessionNotReadyError } from "./agentErrors";
import {
  browserSessionRecoveryZoda,
  type RequestTarget,
  readSignableBody,
  resolveAuthenticatedUrl,
} from "./authenticatedRequest";
import {
  type AccountSessionTracker,
  assertSnapshotAuthority,
  type CapturedRequestAuthority,
} from "./requestAuthority";
import type {
  AccountAuthority,
  AccountSessionSnapshot,
  RequestToAuthorize,
} from "./workerProtocol";

/** What an authorized fetch needs from its agent. */
export interface RequestAuthorizer {
  readonly session: AccountSessionTracker;
  /** The snapshot once the account has stopped opening or renewing, whatever its state. */
  settledSnapshot(): Promise<AccountSessionSnapshot>;
  authorize(request: RequestToAuthorize): Promise<Record<string, string>>;
  renewSession(): Promise<void>;
}

/**
 * The order matters. The authority is captured before the first wait, checked against the settled
 * snapshot, and the request is tracked before its body is read, so a change of account at any
 * later point aborts it. A null authority skips the identity checks, but the request is tracked
 * all the same.
 */
export async function fetchWithWorkerAuthorization(
  authorizer: RequestAuthorizer,
  authority: AccountAuthority | null,
  target: RequestTarget,
  init: RequestInit,
): Promise<Response> {
  const { session } = authorizer;
  // Taken before the wait below, so a lock and a new unlock during that wait raise the epoch and
  // make the assertion after it throw.
  const captured = authority && session.capture(authority);
  const snapshot = await authorizer.settledSnapshot();
  if (snapshot.state !== "ready" || !snapshot.serverUrl) {
    throw new AccountSessionNotReadyError(snapshot);
  }
  if (captured) {
    session.assertCapturedAuthority(captured);
    assertSnapshotAuthority(snapshot, captured.identity);
  }

  const url = resolveAuthenticatedUrl(snapshot.serverUrl, target);
  // Only an undefined signal falls back to the one of the Request. An explicit null detaches the
  // call from it.
  const callerSignal =
    init.signal === undefined && target instanceof Request ? target.signal : init.signal;
  const request = linkAbort([callerSignal]);
  const stopTracking = session.track(request, captured);
  try {
    const prepared = await prepareRequest(url, target, init);
    return await sendWithOneResend(authorizer, prepared, captured, request.signal);
  } catch (error) {
    request.abort(error);
    throw error;
  } finally {
    stopTracking();
    request.release();
  }
}

interface PreparedRequest {
  readonly url: string;
  readonly init: RequestInit;
  readonly toAuthorize: RequestToAuthorize;
}

/**
 * Fixes what both sends share: the address, the body and the part of the request that the proof is
 * made for.
 */
async function prepareRequest(
  url: string,
  target: RequestTarget,
  init: RequestInit,
): Promise<PreparedRequest> {
  const source = target instanceof Request ? target : null;
  const method = (init.method ?? source?.method ?? "GET").toUpperCase();
  const { body, bytes, contentType } = await readSignableBody(target, init);
  const headers = new Headers(source?.headers);
  // `set` replaces, so a header from `init` wins over the same header of the Request, and the
  // content type of the body wins over both.
  for (const [name, value] of new Headers(init.headers)) headers.set(name, value);
  if (contentType) headers.set("Content-Type", contentType);
  const { pathname, search } = new URL(url);
  return {
    url,
    init: { ...init, method, headers, body, credentials: "include", cache: "no-store" },
    toAuthorize: { method, target: pathname + search, body: encodeBase64(bytes) },
  };
}

async function sendWithOneResend(
  authorizer: RequestAuthorizer,
  { url, init, toAuthorize }: PreparedRequest,
  captured: CapturedRequestAuthority | null,
  signal: AbortSignal,
): Promise<Response> {
  async function assertAuthority(): Promise<void> {
    if (captured) await authorizer.session.assertRequestAuthority(captured, signal);
  }

  // Asks for a new proof on every call, which is what makes the resend differ from the first send.
  // The authority is checked after each wait, so a response that arrives after a change of account
  // is dropped.
  async function send(): Promise<Response> {
    const proof = await authorizer.authorize({
      ...toAuthorize,
      ...(captured && { expectedAuthority: captured.identity }),
    });
    await assertAuthority();
    const headers = new Headers(init.headers);
    for (const [name, value] of Object.entries(proof)) headers.set(name, value);
    // Comes after the proof has been copied in, so an Authorization header is removed whether the
    // caller or the worker supplied it.
    headers.delete("Authorization");
    throwIfAborted(signal);
    const response = await accountFetch(url, { ...init, headers, signal });
    await assertAuthority();
    return response;
  }

  const response = await send();
  const refusal = await browserSessionRecoveryZoda(response);
  await assertAuthority();
  if (!refusal) return response;
  // A replayed proof needs no renewal, because `send` fetches a new one anyway. The second
  // response goes back to the caller even if it is a refusal too.
  if (refusal !== "replayed_browser_proof") await authorizer.renewSession();
  return send();
}
