/*
 * Reads a response body under a size limit and a time limit, so that a huge or stalled body cannot
 * hold up its caller. Each read goes through `inTime`, which applies the abort signal and the time
 * that is left.
 */
import { raceWithSignal, throwIfAborted, withTimeLimit } from "@zanvo/zoda/lib/abort";
import { concatBytes, encodeUtf8 } from "@zanvo/zoda/lib/bytes";

const MAXIMUM_BYTES = 8192;
const READ_MILLISECONDS = 1000;

/** The body's text, or null when it is longer than 8 KiB. Fails when it does not arrive in time. */
export async function readBoundedBody(
  response: Response,
  signal: AbortSignal,
): Promise<string | null> {
  // One deadline covers all reads. If the first chunks take 700 ms, the next read gets 300 ms, not
  // a fresh second.
  const deadline = Date.now() + READ_MILLISECONDS;
  const inTime = async <Result>(read: () => Promise<Result>): Promise<Result> => {
    throwIfAborted(signal);
    const left = deadline - Date.now();
    if (left <= 0) throw timedOut();
    return withTimeLimit(raceWithSignal(read(), signal), left, timedOut);
  };

  if (response.body) return readStream(response.body, inTime);
  // A missing header counts as 0 and a malformed one as NaN, so both pass here and the size is
  // checked again after reading.
  if (Number(response.headers.get("content-length")) > MAXIMUM_BYTES) return null;
  const text = await inTime(() => response.text());
  // UTF-8 needs at least one byte per UTF-16 unit, so a string that is too long is refused without
  // encoding it.
  const fits = text.length <= MAXIMUM_BYTES && encodeUtf8(text).length <= MAXIMUM_BYTES;
  return fits ? text : null;
}

async function readStream(
  body: ReadableStream<Uint8Array>,
  inTime: <Result>(read: () => Promise<Result>) => Promise<Result>,
): Promise<string | null> {
  const reader = body.getReader();
  const chunks: Uint8Array[] = [];
  let received = 0;
  try {
    // Exactly 8192 bytes still lead to another read, which must find the end; one byte more ends
    // the loop with null.
    while (received <= MAXIMUM_BYTES) {
      const { done, value } = await inTime(() => reader.read());
      if (done) return new TextDecoder().decode(concatBytes(...chunks));
      chunks.push(value);
      received += value.byteLength;
    }
    return null;
  } finally {
    // After the end of the stream this does nothing.
    reader.cancel().catch(() => undefined);
    // Must follow the cancel, which fails on a reader that has already given up its lock.
    reader.releaseLock();
  }
}

function timedOut(): Error {
  return new Error("The error body did not arrive in time.");
}
