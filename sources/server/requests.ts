/**
 * Requests to the code server, with shared and cached reads and one retry when the server is busy.
 */
import {
  getDefaultZanvoZodaHost,
  getOptionalDefaultZanvoZodaHost,
} from "@zanvo/zoda/host/defaultHost";
import { discardResponseBody, zanvoZodaFetch } from "@zanvo/zoda/host/http";
import { captureOwner } from "@zanvo/zoda/host/readOwnerScope";
import { delay } from "@zanvo/zoda/lib/abort";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import { STATUSES_WITHOUT_BODY } from "@zanvo/zoda/lib/responseBody";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import { coalesceInFlight, invalidateInFlight } from "@zanvo/zoda/sync/inFlightCoalescing";
import {
  invalidateSettledReads,
  isExplicitRefresh,
  raceAbort,
  readSettled,
  settledGroupsInvalidatedByWrite,
  settledReadGroup,
} from "@zanvo/zoda/sync/settledReads";
import { type FailedResponse, responseFailure } from "./httpResponseError";

export { discardResponseBody } from "@zanvo/zoda/host/http";
export {
  HttpResponseError,
  type HttpRuntimeDependency,
  SERVER_BUSY_MESSAGE,
  safeServerErrorDetail,
  type WorkspaceConflict,
} from "./httpResponseError";

/** Lists that many screens request at the same moment. */
const SHARED_READS =
  /^\/v1\/(?:account\/defaults|integrations|llm\/providers|llm\/models|workspaces|kv)(?:[/?]|$)/;

const DEFAULT_RETRY_MILLISECONDS = 1000;
const MAXIMUM_RETRY_MILLISECONDS = 10_000;

/** A response whose body has been read once, so that callers can share it. */
interface SettledResponse extends FailedResponse {
  readonly ok: boolean;
  readonly contentType: string | null;
}

const identityReads = createSharedOperations<string, unknown>();

/** The requests of shared and cached reads that are waiting for a response, invalidated or not. */
const pendingReads = new Set<{ readonly path: string }>();

/**
 * Resolves with the parsed JSON, or undefined for a 204. Rejects with HttpResponseError for a
 * non-2xx status.
 */
export async function requestJson(path: string, init: RequestInit = {}): Promise<unknown> {
  const headers = requestHeaders(init);
  const shared = readSettledBody(path, headers, init) ?? readSharedBody(path, headers, init);
  if (shared) {
    const settledResponse = await shared;
    if (!settledResponse.ok) throw responseFailure(settledResponse);
    return settledResponse.status === 204 ? undefined : JSON.parse(settledResponse.text);
  }
  const writes = isWrite(path, init);
  if (writes) dropReadsBeforeWrite(path);
  const response = await raceAbort(fetchRetryingBusyRead(path, { ...init, headers }), init.signal);
  // A read that overlapped the write may have cached the old state.
  if (writes && response.ok) invalidateSettledReads(settledGroupsInvalidatedByWrite(path));
  return readJson(await throwIfFailed(response));
}

/** Resolves with the response, whatever its status. */
export async function requestOk(path: string, init: RequestInit = {}): Promise<Response> {
  const headers = requestHeaders(init);
  const settled = readSettledBody(path, headers, init);
  if (settled) return toResponse(await settled);

  if (isWrite(path, init)) dropReadsBeforeWrite(path);
  const refreshesModels = isExplicitRefresh(path);
  if (refreshesModels) invalidateSettledReads(["llm"]);
  const response = await raceAbort(fetchRetryingBusyRead(path, { ...init, headers }), init.signal);
  if (refreshesModels) invalidateSettledReads(["llm"]);
  return response;
}

/** Like `requestJson`, but bound to one account and server: see the host's `fetchForIdentity`. */
export async function requestJsonForIdentity(
  identity: RequestIdentity,
  path: string,
  init: RequestInit = {},
): Promise<unknown> {
  if ((init.method ?? "GET") !== "GET" || init.body || init.headers) {
    return readJson(await requestOkForIdentity(identity, path, init));
  }
  const read = identityReads.run(JSON.stringify([identity, path]), async () =>
    readJson(await requestOkForIdentity(identity, path)),
  );
  return structuredClone(await raceAbort(read, init.signal));
}

/** Resolves with a successful response; rejects with HttpResponseError for any other. */
export async function requestOkForIdentity(
  identity: RequestIdentity,
  path: string,
  init: RequestInit = {},
): Promise<Response> {
  const { api } = getDefaultZanvoZodaHost();
  if (!api.fetchForIdentity) {
    throw new Error("This Zanvo Zoda host does not support identity-bound API requests.");
  }
  const headers = requestHeaders(init);
  const request = api.fetchForIdentity(identity, path, { ...init, headers });
  return throwIfFailed(await raceAbort(request, init.signal));
}

function requestHeaders(init: RequestInit): Headers {
  const headers = new Headers(init.headers);
  if (init.body && !headers.has("Content-Type")) headers.set("Content-Type", "application/json");
  return headers;
}

function isPlainGet(init: RequestInit): boolean {
  return (init.method ?? "GET").toUpperCase() === "GET" && !init.body;
}

/** An abortable read is never shared, so it counts as a write here. */
function isReadRequest(init: RequestInit): boolean {
  return isPlainGet(init) && !init.signal;
}

function isWrite(path: string, init: RequestInit): boolean {
  return !isReadRequest(init) && path.startsWith("/v1/");
}

function dropReadsBeforeWrite(path: string): void {
  invalidateInFlight(resourceFamily(path));
  invalidateSettledReads(settledGroupsInvalidatedByWrite(path));
}

/**
 * Maps any path under "/v1/workspaces" to that prefix; account and LLM resources keep one more
 * segment.
 */
function resourceFamily(path: string): string {
  return /^\/v1\/(?:(?:account|llm)\/)?[^/?]+/.exec(path)?.[0] ?? path;
}

function readSettledBody(
  path: string,
  headers: Headers,
  init: RequestInit,
): Promise<SettledResponse> | null {
  const group = isPlainGet(init) ? settledReadGroup(path) : null;
  if (!group) return null;
  const read = (): Promise<SettledResponse> => fetchBody(path, headers);
  const shouldCache = ({ ok }: SettledResponse): boolean => ok;
  return raceAbort(readSettled(group, path, read, { shouldCache }), init.signal);
}

function readSharedBody(
  path: string,
  headers: Headers,
  init: RequestInit,
): Promise<SettledResponse> | null {
  return isReadRequest(init) && SHARED_READS.test(path) ? shareRead(path, headers) : null;
}

/**
 * Shares an in-flight read. A host may have no token, so the key includes the server and account
 * too.
 */
async function shareRead(path: string, headers: Headers): Promise<SettledResponse> {
  const host = getOptionalDefaultZanvoZodaHost();
  const [serverUrl, token] = await Promise.all([
    stringOrEmpty(async () => host?.api.getServerUrl()),
    stringOrEmpty(async () => host?.auth.getAccessToken()),
  ]);
  // The request will use the current default host, so start over if that changed while we awaited.
  if (getOptionalDefaultZanvoZodaHost() !== host) return shareRead(path, headers);
  const accountId = host?.ui?.accountSession?.accountId ?? "";
  const reader = JSON.stringify([serverUrl, accountId, token]);
  return coalesceInFlight(reader, path, () => fetchBody(path, headers));
}

async function stringOrEmpty(read: () => Promise<string | null | undefined>): Promise<string> {
  try {
    return (await read()) ?? "";
  } catch {
    return "";
  }
}

async function fetchBody(path: string, headers: Headers): Promise<SettledResponse> {
  const response = await fetchSharedRead(path, headers);
  return {
    ok: response.ok,
    status: response.status,
    statusText: response.statusText,
    // A truncated success must reject, or its empty body would be cached as the result.
    text: response.ok ? await response.text() : await failureText(response),
    contentType: response.headers.get("content-type"),
    retryAfter: response.headers.get("retry-after"),
  };
}

/**
 * A second request for a pending path starts only after the first was invalidated. The host would
 * merge the two GETs and we would cache the stale response, so "no-store" keeps them apart.
 */
async function fetchSharedRead(path: string, headers: Headers): Promise<Response> {
  const overlaps = [...pendingReads].some((read) => read.path === path);
  const read = { path };
  pendingReads.add(read);
  try {
    return await fetchRetryingBusyRead(path, { headers, ...(overlaps && { cache: "no-store" }) });
  } finally {
    pendingReads.delete(read);
  }
}

/** Retries a GET once after a 503, waiting for the time given in Retry-After. */
async function fetchRetryingBusyRead(path: string, init: RequestInit): Promise<Response> {
  const owner = captureOwner();
  const response = await zanvoZodaFetch(path, init);
  const retryAfter = response.headers.get("retry-after");
  if (response.status !== 503 || retryAfter === null || !isPlainGet(init)) return response;

  await discardResponseBody(response);
  await delay(busyRetryDelayMs(retryAfter), init.signal);
  if (!owner.isSameAccount()) {
    // The account changed while we waited: return the original 503, whose body was already
    // discarded, instead of retrying as the new account.
    const { status, statusText, headers } = response;
    return new Response(null, { status, statusText, headers });
  }
  return zanvoZodaFetch(path, init);
}

function busyRetryDelayMs(retryAfter: string): number {
  const seconds = Number(retryAfter);
  const known = Number.isFinite(seconds) && seconds >= 0;
  return Math.min(known ? seconds * 1000 : DEFAULT_RETRY_MILLISECONDS, MAXIMUM_RETRY_MILLISECONDS);
}

async function throwIfFailed(response: Response): Promise<Response> {
  if (response.ok) return response;
  throw responseFailure({
    status: response.status,
    statusText: response.statusText,
    text: await failureText(response),
    retryAfter: response.headers.get("retry-after"),
  });
}

async function failureText(response: Response): Promise<string> {
  try {
    return await response.text();
  } catch {
    return "";
  }
}

async function readJson(response: Response): Promise<unknown> {
  if (response.status !== 204) return response.json();
  await discardResponseBody(response);
  return undefined;
}

function toResponse({ status, statusText, text, contentType }: SettledResponse): Response {
  const hasBody = !STATUSES_WITHOUT_BODY.includes(status);
  // Pass a string: the phone's Response class would decode bytes as one character each.
  const response = new Response(hasBody ? text : null, { status, statusText });
  // A string body sets a default content type, so restore the original.
  if (contentType === null) response.headers.delete("content-type");
  else response.headers.set("content-type", contentType);
  return response;
}
