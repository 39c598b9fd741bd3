/** Requests that are sent, and whose responses are accepted, only for one account on one server. */
import {
  activeAccountId,
  getOptionalDefaultZanvoZodaHost,
  subscribeDefaultZanvoZodaHostChanges,
} from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost, ZanvoZodaHostApi } from "@zanvo/zoda/host/hostTypes";
import { linkAbort, throwIfAborted } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { parseJson } from "@zanvo/zoda/lib/records";
import { readBoundedBytes } from "@zanvo/zoda/lib/responseBody";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { type RequestIdentity, sameAccount } from "@zanvo/zoda/records/ownerScope";
import type { ZanvoZodaHostOptions } from "../hostOptions";
import type { HostTransport } from "./hostTransport";
import { requestError } from "./responseErrors";
import { sendWithLimit } from "./responseLimit";

/**
 * What fetchForIdentity borrows from its host. getHost is compared by reference with the default
 * host, and getAccessToken is asked only if the options carry no authenticatedFetchForIdentity.
 */
export interface RequestPlane {
  readonly options: ZanvoZodaHostOptions;
  readonly transport: HostTransport;
  getHost(): ZanvoZodaHost;
  getAccessToken(): Promise<string | null | undefined>;
}

/**
 * Exactly 2,097,152 bytes still pass, because the announced length is compared with a strict
 * "greater than".
 */
const MAX_IDENTITY_JSON_BYTES = 2 * 1024 * 1024;

/** Never retried. A change of account or host also aborts a request that is already on the wire. */
export async function fetchForIdentity(
  plane: RequestPlane,
  requested: RequestIdentity,
  path: string,
  init: RequestInit = {},
): Promise<Response> {
  const identity = normalizeIdentity(requested);
  // A path such as "//other.example/x" begins with a slash, yet URL rules read it as another host.
  // A broker or authenticatedFetchForIdentity gets the path unresolved, so it is refused here.
  if (!path.startsWith("/") || path.startsWith("//"))
    throw new Error("Identity-bound API requests require a relative path.");
  const headers = new Headers(init.headers);
  if (headers.has("Authorization"))
    throw new Error("Identity-bound API requests do not accept caller-supplied authorization.");

  const { signal, abort, release } = linkAbort([init.signal]);
  const changed = (): Error =>
    new Error("The active Zoda account or server changed during the identity-bound API request.");
  // The host is compared as an object, so a replacement host fails this check even for the same
  // account and server.
  const isCurrent = (): boolean =>
    getOptionalDefaultZanvoZodaHost() === plane.getHost() &&
    sameAccount(
      { accountId: activeAccountId(), serverUrl: plane.transport.getServerUrl() },
      identity,
    );
  // Repeated after each await, because the account can switch while the token or the response is
  // pending.
  const assertCurrent = (): void => {
    throwIfAborted(signal, "The identity-bound API request was aborted.");
    if (!isCurrent()) throw changed();
  };
  // Without this watcher a switch would go unnoticed until the response arrived. Changes that
  // leave host, account and server as they were do not abort.
  const stopWatching = subscribeDefaultZanvoZodaHostChanges(() => {
    if (!isCurrent()) abort(changed());
  });

  let response: Response | undefined;
  try {
    assertCurrent();
    let send: FetchFunction = plane.transport.send;
    const { authenticatedFetchForIdentity } = plane.options;
    if (authenticatedFetchForIdentity) {
      // No Authorization header is set on this branch: the host's own fetch receives the identity
      // instead. The limited init carries the signal that sendWithLimit may abort.
      send = (address, limited) => authenticatedFetchForIdentity(identity, address, limited);
    } else {
      const token = await plane.getAccessToken();
      // The token may already belong to the next account, so it is checked before it goes into a
      // header.
      assertCurrent();
      if (!token?.trim())
        throw new Error("Identity-bound API requests require an authenticated account session.");
      headers.set("Authorization", `Bearer ${token}`);
    }
    // The caller's init is spread first, so the checked headers and the linked signal replace its
    // own.
    response = await sendWithLimit(send, path, { ...init, headers, signal });
    assertCurrent();
    return response;
  } catch (error) {
    // A response is set here only if the check after sending failed. Its body is given up unread.
    if (response) cancelBody(response);
    // The phone's fetch rejects with its own abort error; the signal knows why it was aborted.
    throw signal.aborted && signal.reason instanceof Error ? signal.reason : error;
  } finally {
    // Once the response is handed over, a later account switch no longer aborts the reading of its
    // body.
    stopWatching();
    release();
  }
}

/** Null for an empty or non-JSON body. Never holds more than 2 MiB of it. */
export async function fetchJsonForIdentity(
  api: ZanvoZodaHostApi,
  identity: RequestIdentity,
  path: string,
  init?: RequestInit,
): Promise<unknown> {
  if (!api.fetchForIdentity)
    throw new Error("This Zanvo Zoda runtime does not provide identity-bound API requests.");
  const response = await api.fetchForIdentity(identity, path, init);
  if (!response.ok) {
    cancelBody(response);
    throw requestError(`Identity-bound API request failed (${response.status}).`, response.status);
  }
  // A missing header counts as 0 and an unreadable one as NaN. Neither exceeds the limit, so the
  // bounded read decides.
  const announcedTooLong = Number(response.headers.get("content-length")) > MAX_IDENTITY_JSON_BYTES;
  if (announcedTooLong) cancelBody(response);
  const bytes = announcedTooLong
    ? null
    : await readBoundedBytes(response, MAX_IDENTITY_JSON_BYTES, {
        signal: init?.signal ?? undefined,
      });
  if (!bytes) throw new Error("Identity-bound receipt response exceeded its size limit.");
  return parseJson(new TextDecoder().decode(bytes)) ?? null;
}

function normalizeIdentity(identity: RequestIdentity): RequestIdentity {
  const accountId = identity.accountId.trim();
  const serverUrl = withoutTrailingSlashes(identity.serverUrl.trim());
  if (!accountId || !serverUrl)
    throw new Error("The identity-bound API request has an invalid account or server identity.");
  return { accountId, serverUrl };
}

/**
 * Cancelling a locked body rejects. That rejection is swallowed so that the caller's own error is
 * the one that surfaces.
 */
function cancelBody(response: Response): void {
  response.body?.cancel().catch(() => undefined);
}
