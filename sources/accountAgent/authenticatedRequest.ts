/** Brings a request's URL and body into the exact form that the worker signs and the window sends. */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { isRecord } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

export type RequestTarget = string | URL | Request;

const RECOVERY_CODES = [
  "invalid_browser_proof",
  "invalid_browser_session",
  "replayed_browser_proof",
] as const;

export type BrowserSessionRecoveryCode = (typeof RECOVERY_CODES)[number];

/** Throws for a target outside the server's origin, which must never see a signed request. */
export function resolveAuthenticatedUrl(serverUrl: string, target: RequestTarget): string {
  const base = new URL(`${withoutTrailingSlashes(serverUrl)}/`);
  const url = new URL(target instanceof Request ? target.url : target, base);
  // A "blob:" URL reports the origin of the URL inside it.
  if (url.origin !== base.origin || url.protocol !== base.protocol) {
    throw new Error("Authenticated account requests cannot leave the selected broker origin.");
  }
  return withUnreservedEscapesDecoded(url);
}

/** Servers and proxies decode these escapes, which would break a signature over the escaped form. */
export function withUnreservedEscapesDecoded(url: string | URL): string {
  const { origin, pathname, search, hash } = new URL(url);
  const target = (pathname + search).replace(/%[0-9a-f]{2}/gi, (sequence) => {
    const character = String.fromCharCode(Number.parseInt(sequence.slice(1), 16));
    return /[\w.~-]/.test(character) ? character : sequence;
  });
  return origin + target + hash;
}

export interface PreparedRequestBody {
  readonly body: RequestInit["body"];
  /** Set for a multipart form, whose boundary must match the signed bytes. */
  readonly contentType?: string;
}

/** Serializes a multipart form, since each serialization picks a new boundary. Other bodies pass. */
export async function prepareAuthenticatedRequestBody(
  body: RequestInit["body"],
): Promise<PreparedRequestBody> {
  if (!(body instanceof FormData)) return { body };
  const encoded = new Response(body);
  const contentType = encoded.headers.get("Content-Type");
  if (!contentType) {
    throw new Error("Unable to encode the attachment for the Auth V3 upload broker.");
  }
  return { body: new Uint8Array(await encoded.arrayBuffer()), contentType };
}

export interface SignableBody extends PreparedRequestBody {
  readonly bytes: Uint8Array;
}

/** The body to send, which can be sent twice, and its bytes to sign. */
export async function readSignableBody(
  target: RequestTarget,
  init: RequestInit,
): Promise<SignableBody> {
  const prepared = await prepareAuthenticatedRequestBody(init.body);
  if (prepared.body == null && target instanceof Request) {
    const bytes = new Uint8Array(await target.clone().arrayBuffer());
    return { body: bytes.length > 0 ? bytes : undefined, bytes };
  }
  return { ...prepared, bytes: await readRequestBodyBytes(prepared.body) };
}

async function readRequestBodyBytes(body: RequestInit["body"]): Promise<Uint8Array> {
  if (body == null) return new Uint8Array();
  if (typeof body === "string" || body instanceof URLSearchParams) return encodeUtf8(String(body));
  if (body instanceof Blob) return new Uint8Array(await body.arrayBuffer());
  if (body instanceof ArrayBuffer) return new Uint8Array(body);
  if (ArrayBuffer.isView(body)) {
    return new Uint8Array(body.buffer, body.byteOffset, body.byteLength);
  }
  if (body instanceof FormData) {
    throw new Error("Authenticated multipart bodies must be prepared before signing.");
  }
  throw new Error("This authenticated request body type is not supported.");
}

/** Why the server refused the browser session, or null. Leaves the response's body unread. */
export async function browserSessionRecoveryZoda(
  response: Response,
): Promise<BrowserSessionRecoveryCode | null> {
  if (response.status !== 401) return null;
  const body: unknown = await response
    .clone()
    .json()
    .catch(() => null);
  return RECOVERY_CODES.find((code) => isRecord(body) && body.error === code) ?? null;
}
