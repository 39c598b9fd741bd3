/** Requests to pairing servers, which are untrusted: every wait and every body is bounded. */
import { abortReason, type LinkedAbort, linkAbort } from "@zanvo/zoda/lib/abort";
import { isRecord, parseJson } from "@zanvo/zoda/lib/records";
import { readBoundedBytes } from "@zanvo/zoda/lib/responseBody";

export interface PairingRequest extends Pick<RequestInit, "redirect" | "signal"> {
  readonly method: "GET" | "POST";
  readonly headers?: Readonly<Record<string, string>>;
  readonly json?: object;
}

/** The phone's HTTP client would wait forever for a computer that has gone to sleep. */
const TIMEOUT_MS = 30_000;
/** The offer's author chooses the server, so its responses are untrusted. */
const MAX_RESPONSE_BYTES = 1_048_576;

/**
 * Sends a request without cookies or caching, since we have no session on this server yet. A
 * default timeout applies unless the caller passes a signal.
 */
export async function pairingFetch(
  url: string,
  { json, headers, signal, ...request }: PairingRequest,
): Promise<Response> {
  const timeout = startTimeout();
  try {
    return await fetch(url, {
      ...request,
      headers: {
        Accept: "application/json",
        ...(json && { "Content-Type": "application/json" }),
        ...headers,
      },
      body: json && JSON.stringify(json),
      cache: "no-store",
      credentials: "omit",
      signal: signal ?? timeout.signal,
    });
  } catch (error) {
    // Replace the HTTP client's own abort error with our timeout error.
    throw timeout.signal.aborted ? abortReason(timeout.signal) : error;
  } finally {
    timeout.release();
  }
}

export async function readAnswerText(response: Response): Promise<string> {
  const { signal, release } = startTimeout();
  try {
    const bytes = await readBoundedBytes(response, MAX_RESPONSE_BYTES, { signal });
    if (!bytes) throw new Error("The pairing service sent too long an answer.");
    return new TextDecoder().decode(bytes);
  } finally {
    release();
  }
}

/** Resolves to undefined when the body is not JSON. */
export async function readJsonAnswer(response: Response): Promise<unknown> {
  return parseJson(await readAnswerText(response));
}

/** Returns the server's error message, or else the HTTP status. */
export function refusalOf({ status }: Response, responseBody: unknown): string {
  return isRecord(responseBody) && typeof responseBody.message === "string"
    ? responseBody.message
    : `HTTP ${status}`;
}

function startTimeout(): LinkedAbort {
  const reason = (): Error => new Error("The pairing service timed out.");
  return linkAbort([], { milliseconds: TIMEOUT_MS, reason });
}
