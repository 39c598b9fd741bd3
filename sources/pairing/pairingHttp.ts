import { abortReason, type LinkedAbort, linkAbort } from "@zanvo/zoda/lib/abort";
import { isRecord, parseJson } from "@zanvo/zoda/lib/records";
import { readBoundedBytes } from "@zanvo/zoda/lib/responseBody";

export interface PairingRequest extends Pick<RequestInit, "redirect" | "signal"> {
  readonly method: "GET" | "POST";
  readonly headers?: Readonly<Record<string, string>>;
  readonly json?: object;
}

/** The phone's own client waits without end for a computer that has gone to sleep. */
const SILENCE_MS = 30_000;
/** Whoever made the offer chose the server that answers. */
const MAX_ANSWER_BYTES = 1_048_576;

/**
 * A request to a server that holds no session of ours yet: no cookie goes out, nothing is cached. It
 * has a time limit of its own unless it comes with a signal.
 */
export async function pairingFetch(
  url: string,
  { json, headers, signal, ...request }: PairingRequest,
): Promise<Response> {
  const silence = limitSilence();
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
      signal: signal ?? silence.signal,
    });
  } catch (error) {
    // An aborted request fails in the client's own words.
    throw silence.signal.aborted ? abortReason(silence.signal) : error;
  } finally {
    silence.release();
  }
}

export async function readAnswerText(response: Response): Promise<string> {
  const { signal, release } = limitSilence();
  try {
    const bytes = await readBoundedBytes(response, MAX_ANSWER_BYTES, { signal });
    if (!bytes) throw new Error("The pairing service sent too long an answer.");
    return new TextDecoder().decode(bytes);
  } finally {
    release();
  }
}

/** Undefined when the answer is no JSON. */
export async function readJsonAnswer(response: Response): Promise<unknown> {
  return parseJson(await readAnswerText(response));
}

/** Why the server refused, in its own words where it has any. */
export function refusalOf({ status }: Response, answer: unknown): string {
  return isRecord(answer) && typeof answer.message === "string" ? answer.message : `HTTP ${status}`;
}

function limitSilence(): LinkedAbort {
  const reason = (): Error => new Error("The pairing service timed out.");
  return linkAbort([], { milliseconds: SILENCE_MS, reason });
}
