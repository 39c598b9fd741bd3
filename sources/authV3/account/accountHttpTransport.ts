/**
 * A page that the desktop shell serves from its own scheme shares no origin, and so no cookies,
 * with the account server. For such a page the shell sends the account requests and holds the
 * cookies.
 */
import {
  getZanvoNativeAccountHttpTransport,
  isDesktopShell,
  type NativeAccountHttpRequest,
  type NativeAccountHttpResult,
  type NativeAccountHttpTransport,
  zanvoNativeAccountHttpFetch,
} from "@zanvo/zoda/desktop/desktopShell";
import { raceWithSignal, throwIfAborted } from "@zanvo/zoda/lib/abort";
import { decodeBase64, encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { STATUSES_WITHOUT_BODY } from "@zanvo/zoda/lib/responseBody";

const MAX_BODY_BYTES = 64 * 1024 * 1024;
const MAX_BODY_BASE64_LENGTH = Math.ceil(MAX_BODY_BYTES / 3) * 4;
const SECRET_HEADERS = ["set-cookie", "cookie", "authorization"];

const ABORTED = "Account request aborted.";
const RESPONSE_TOO_LARGE = "Account response exceeds the native transport limit.";

let shellTransport: Promise<NativeAccountHttpTransport | null> | undefined;

/** Resolves to null when the page's own `fetch` should be used. The shell's answer is kept. */
export async function getAccountHttpTransport(): Promise<NativeAccountHttpTransport | null> {
  const scheme = pageLocation()?.protocol;
  if (!isDesktopShell() || scheme === "http:" || scheme === "https:") return null;
  shellTransport ??= getZanvoNativeAccountHttpTransport().catch((error: unknown) => {
    // The shell may not have been ready yet, and the window opens only with its answer.
    shellTransport = undefined;
    throw error;
  });
  return shellTransport;
}

/**
 * Returns the shell's raw response, including cookies. Pass it to the session worker; never log it.
 * Neither show nor log a failure of the shell, which can name the request's address.
 */
export async function sendNativeAccountHttp(
  request: NativeAccountHttpRequest,
): Promise<NativeAccountHttpResult> {
  const transport = await getAccountHttpTransport();
  if (!transport || new URL(request.url).origin !== transport.origin) {
    throw new Error("Native account requests cannot leave the configured cell origin.");
  }
  return zanvoNativeAccountHttpFetch(request);
}

/** Builds the `Response` that the page may see, without cookie and authorization headers. */
export function nativeAccountHttpResponse({
  status,
  headers,
  bodyBase64,
}: NativeAccountHttpResult): Response {
  if (bodyBase64.length > MAX_BODY_BASE64_LENGTH) throw new Error(RESPONSE_TOO_LARGE);
  const body = decodeBase64(bodyBase64);
  if (!body) throw new Error("Account response is not valid base64.");
  if (body.length > MAX_BODY_BYTES) throw new Error(RESPONSE_TOO_LARGE);
  return new Response(STATUSES_WITHOUT_BODY.includes(status) ? null : body, {
    status,
    headers: headers
      .filter(([name]) => !SECRET_HEADERS.includes(name.toLowerCase()))
      .map(([name, value]): [string, string] => [name, value]),
  });
}

/** Like `fetch`, but routes account requests through the desktop shell where that is required. */
export async function accountFetch(
  input: RequestInfo | URL,
  init: RequestInit = {},
): Promise<Response> {
  const transport = await getAccountHttpTransport();
  const url = new URL(input instanceof Request ? input.url : input, pageLocation()?.href);
  if (url.origin !== transport?.origin) return fetch(input, init);

  const request = new Request(input instanceof Request ? input : url, init);
  try {
    return await fetchThroughShell(request);
  } catch (error) {
    // Match `fetch`: an aborted request rejects with the signal's reason, even if it is not an
    // Error.
    throw request.signal.aborted ? (request.signal.reason ?? error) : error;
  }
}

async function fetchThroughShell(request: Request): Promise<Response> {
  throwIfAborted(request.signal, ABORTED);
  const body = new Uint8Array(await request.arrayBuffer());
  if (body.length > MAX_BODY_BYTES) {
    throw new Error("Account request exceeds the native transport limit.");
  }
  const answer = sendNativeAccountHttp({
    url: request.url,
    method: request.method,
    headers: [...request.headers],
    bodyBase64: body.length > 0 ? encodeBase64(body) : null,
    credentials: request.credentials === "include" ? "include" : "omit",
  }).catch((cause: unknown) => {
    // Like `fetch`: the request may have arrived. The shell's own text can name its address.
    throw new TypeError("Network request failed", { cause });
  });
  return nativeAccountHttpResponse(await raceWithSignal(answer, request.signal, ABORTED));
}

function pageLocation(): Location | undefined {
  return globalThis.location;
}
