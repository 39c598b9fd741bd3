/** Signs the signaling handshake with the account's key, and uses it to fetch TURN relays. */
import { abortError, linkAbort } from "@zanvo/zoda/lib/abort";
import { encodeBase64Url, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { isRecord } from "@zanvo/zoda/lib/records";
import {
  buildHandshakeMessage,
  HANDSHAKE_QUERY,
  type SignalingHandshake,
} from "./signalingProtocol";

export const PAIRED_ICE_SERVERS_PATH = "/ice-servers";

const ICE_REQUEST_MS = 10_000;
/**
 * Limits both the servers in a response and the addresses within one server.
 */
const MAX_ICE_ENTRIES = 16;
const MAX_ICE_URL_LENGTH = 2048;
const MAX_CREDENTIAL_LENGTH = 512;

/**
 * Maps the scheme of the signaling endpoint to that of the HTTP request. The colons match
 * URL.protocol, which includes one; a scheme not listed here is rejected.
 */
const ENDPOINT_SCHEMES: Readonly<Record<string, string>> = {
  "wss:": "https:",
  "ws:": "http:",
  "https:": "https:",
  "http:": "http:",
};

/** Returns a detached Ed25519 signature. */
export type SignBytes = (message: Uint8Array) => Promise<Uint8Array> | Uint8Array;

/** The account's paired signaling key: its public half and a function that signs with it. */
export interface SignalingSigner {
  readonly accountPublicKey: Uint8Array;
  /**
   * Gets handed on as a bare function, so it must not depend on being called as a method of the
   * signer.
   */
  readonly sign: SignBytes;
}

export interface PreparedSignalingAuth {
  readonly handshake: SignalingHandshake;
  readonly identitySign: SignBytes;
}

/** A STUN or TURN server in the shape that `RTCPeerConnection` expects. */
export interface IceServer {
  readonly urls: string | string[];
  readonly username?: string;
  readonly credential?: string;
}

export async function preparePairedSignalingAuth(
  signer: SignalingSigner,
  timestampMs = Date.now(),
): Promise<PreparedSignalingAuth> {
  const accountPublicKey = encodeBase64Url(signer.accountPublicKey);
  // The signed text holds the encoded key and the same timestamp that the handshake returns; a
  // different value in either place would break verification.
  const signature = await signer.sign(
    encodeUtf8(buildHandshakeMessage(accountPublicKey, timestampMs)),
  );
  return {
    handshake: { accountPublicKey, timestampMs, signature: encodeBase64Url(signature) },
    identitySign: signer.sign,
  };
}

/** The handshake as URL query parameters. */
export function handshakeQuery(handshake: SignalingHandshake): Record<string, string> {
  return {
    [HANDSHAKE_QUERY.publicKey]: handshake.accountPublicKey,
    [HANDSHAKE_QUERY.timestamp]: String(handshake.timestampMs),
    [HANDSHAKE_QUERY.signature]: handshake.signature,
  };
}

export function pairedIceServersUrl(
  signalingEndpoint: string,
  handshake: SignalingHandshake,
): string {
  const endpoint = URL.canParse(signalingEndpoint) ? new URL(signalingEndpoint) : null;
  // Null when the endpoint does not parse, undefined when its scheme is not listed; both end in
  // the same error.
  const scheme = endpoint && ENDPOINT_SCHEMES[endpoint.protocol];
  if (!scheme) throw new Error("WebRTC signaling endpoint is invalid.");
  const query = new URLSearchParams(handshakeQuery(handshake));
  // Takes only the host and port from the endpoint, dropping its path, query and fragment.
  return `${scheme}//${endpoint.host}${PAIRED_ICE_SERVERS_PATH}?${query}`;
}

/** Fetches relays from the signaling service. The timeout covers the headers, not the body. */
export async function fetchPairedIceServers(
  signalingEndpoint: string,
  handshake: SignalingHandshake,
  fetchImpl: typeof fetch = fetch,
): Promise<IceServer[]> {
  const limit = linkAbort([], { milliseconds: ICE_REQUEST_MS, reason: () => abortError() });
  let response: Response;
  try {
    response = await fetchImpl(pairedIceServersUrl(signalingEndpoint, handshake), {
      headers: { Accept: "application/json" },
      cache: "no-store",
      credentials: "omit",
      signal: limit.signal,
    });
  } finally {
    limit.release();
  }
  if (!response.ok) {
    throw new Error(`WebRTC ICE configuration is unavailable (${response.status}).`);
  }
  return parsePairedIceServers(await response.json());
}

/**
 * Accepts the list as a whole or throws: one invalid entry rejects it, as does the lack of a TURN
 * server. The order is kept.
 */
export function parsePairedIceServers(body: unknown): IceServer[] {
  const entries = isRecord(body) ? body.iceServers : null;
  if (!Array.isArray(entries) || entries.length < 1 || entries.length > MAX_ICE_ENTRIES) {
    throw new Error("WebRTC ICE configuration is invalid.");
  }
  const servers = entries.map(readIceServer);
  if (!servers.some(isRelay)) {
    throw new Error("WebRTC ICE configuration contains no TURN relay.");
  }
  return servers;
}

function readIceServer(entry: unknown): IceServer {
  if (!isRecord(entry) || !isIceUrls(entry.urls)) {
    throw new Error("WebRTC ICE configuration is invalid.");
  }
  const { username, credential } = entry;
  // Spreading false or an empty string adds no property, so an unusable name or credential is left
  // out. Other fields of the entry are not copied.
  const server: IceServer = {
    urls: entry.urls,
    ...(typeof username === "string" && username && { username }),
    ...(typeof credential === "string" && credential && { credential }),
  };
  // An entry that mixes STUN and TURN addresses counts as a relay and needs both a name and a
  // credential. A missing one is undefined here and fails like an overlong one.
  if (isRelay(server) && !(isCredential(server.username) && isCredential(server.credential))) {
    throw new Error("WebRTC TURN credentials are invalid.");
  }
  return server;
}

function isIceUrls(urls: unknown): urls is string | string[] {
  // A single address is checked as a list of one; an empty list is rejected.
  const list = Array.isArray(urls) ? urls : [urls];
  return list.length >= 1 && list.length <= MAX_ICE_ENTRIES && list.every(isIceUrl);
}

/**
 * The scheme may be in upper or lower case, and whitespace anywhere in the address rejects it.
 */
function isIceUrl(url: unknown): boolean {
  return (
    typeof url === "string" &&
    url.length <= MAX_ICE_URL_LENGTH &&
    /^(?:stun|turns?):\S*$/i.test(url)
  );
}

function isRelay(server: IceServer): boolean {
  // Wrapping and then flattening turns both forms, a single address and a list, into one flat
  // list.
  return [server.urls].flat().some((url) => /^turns?:/i.test(url));
}

/**
 * Empty strings do not reach this check, because readIceServer has already left them out.
 */
function isCredential(value: string | undefined): boolean {
  return value !== undefined && value.length <= MAX_CREDENTIAL_LENGTH;
}
