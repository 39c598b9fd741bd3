/*
 * Carries update requests from the engine to whoever subscribed to `onRequest`, and carries the
 * answers back. `start` must come first, since it creates the token that each request has to send.
 * requestFromLoopback then parks a promise in `waiting` under a new id and emits the request;
 * `respond` settles it by that id, and `stop` fails those still open.
 */
import { abortError } from "@zanvo/zoda/lib/abort";
import { decodeBase64, encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { createListeners } from "@zanvo/zoda/lib/store";
import {
  BRIDGE_TOKEN_HEADER,
  MOBILE_UPDATES_LOOPBACK_ORIGIN,
  MOBILE_UPDATES_PATH_PREFIX,
} from "./updateProtocol";

/**
 * The browser's version of the loopback endpoint: the engine's requests arrive through a function
 * call instead of a socket. Otherwise it behaves as on the phone.
 */
export const LOOPBACK_UPDATE_URL = MOBILE_UPDATES_LOOPBACK_ORIGIN + MOBILE_UPDATES_PATH_PREFIX;

export interface LoopbackAnswer {
  readonly status: number;
  /** Names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array<ArrayBuffer>;
}

interface WaitingRequest {
  answer(answer: LoopbackAnswer): void;
  fail(error: Error): void;
}

const requests = createListeners<[unknown]>();
const waiting = new Map<string, WaitingRequest>();
let token: string | null = null;
/**
 * Not reset by `stop`, so a late answer to an old request cannot reach a newer one with the same
 * id.
 */
let lastRequestId = 0;

export const loopbackEndpoint = {
  onRequest: requests.subscribe,

  async start(): Promise<{ url: string; token: string }> {
    token = encodeBase64Url(globalThis.crypto.getRandomValues(new Uint8Array(32)));
    return { url: LOOPBACK_UPDATE_URL, token };
  },

  async respond(
    requestId: string,
    status: number,
    headers: Readonly<Record<string, string>>,
    body: string | null,
  ): Promise<void> {
    // Decoded before the request is looked up: a malformed body throws and leaves the request
    // waiting. A null body becomes an empty one.
    const bytes = decodeBase64(body ?? "");
    if (!bytes) throw new Error("The body is no base64 text.");
    // An id that is unknown or already answered is ignored.
    waiting.get(requestId)?.answer({ status, headers, body: bytes });
    waiting.delete(requestId);
  },

  stop(): void {
    // Without a token, later requests fail as if nothing were listening, until `start` is called
    // again.
    token = null;
    for (const request of waiting.values()) request.fail(abortError("The endpoint was closed."));
    waiting.clear();
  },
};

/** Performs one GET request for the update engine. */
export async function requestFromLoopback(
  address: string,
  headers: Readonly<Record<string, string>>,
): Promise<LoopbackAnswer> {
  const url = new URL(address);
  if (!token || url.origin !== MOBILE_UPDATES_LOOPBACK_ORIGIN) {
    throw new Error(`Failed to connect to ${url.host}`);
  }
  // A wrong token gets an answer instead of an error, and subscribers never see the request.
  if (headers[BRIDGE_TOKEN_HEADER] !== token) {
    return { status: 403, headers: {}, body: new Uint8Array() };
  }
  lastRequestId += 1;
  const requestId = String(lastRequestId);
  return new Promise((answer, fail) => {
    // Stored before the request is emitted, because a subscriber may respond during `emit`. There
    // is no timeout here: the promise stays open until `respond` or `stop`.
    waiting.set(requestId, { answer, fail });
    requests.emit({ requestId, method: "GET", pathAndQuery: url.pathname + url.search, headers });
  });
}
