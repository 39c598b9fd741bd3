import { abortReason, linkAbort } from "@zanvo/zoda/lib/abort";
import { parseJson } from "@zanvo/zoda/lib/records";

export interface PairingRequest extends Pick<RequestInit, "redirect" | "signal"> {
  readonly method: "GET" | "POST";
  readonly headers?: Readonly<Record<string, string>>;
  readonly json?: object;
}

/** The phone's own client waits without end for a computer that has gone to sleep. */
const SILENCE_MS = 30_000;

/**
 * A request to a server that holds no session of ours yet: no cookie goes out, nothing is cached. It
 * has a time limit of its own unless it comes with a signal.
 */
export async function pairingFetch(
  url: string,
  { json, headers, signal, ...request }: PairingRequest,
): Promise<Response> {
  const silence = linkAbort([], {
    milliseconds: SILENCE_MS,
    reason: () => new Error("The pairing service timed out."),
  });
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

/** Undefined when the answer is no JSON. */
export async function readJsonAnswer(response: Response): Promise<unknown> {
  return parseJson(await response.text());
}
