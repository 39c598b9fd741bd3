import { withTimeLimit } from "@zanvo/zoda/lib/abort";

const MAXIMUM_BYTES = 64 * 1024;
const DRAIN_MILLISECONDS = 1000;
const CANCEL_MILLISECONDS = 100;

/**
 * Frees the connection of a response that will not be read. A short body is drained, so that the
 * connection can be reused; a long or slow one is cancelled. Never rejects.
 */
export async function discardResponseBody(response: Response): Promise<void> {
  if (response.bodyUsed || !response.body) return;
  let reader: ReadableStreamDefaultReader<Uint8Array>;
  try {
    reader = response.body.getReader();
  } catch {
    // Another reader has locked the stream and is responsible for it.
    return;
  }
  const deadline = Date.now() + DRAIN_MILLISECONDS;
  try {
    let received = 0;
    while (received <= MAXIMUM_BYTES) {
      const left = deadline - Date.now();
      if (left <= 0) throw timedOut();
      const { done, value } = await withTimeLimit(reader.read(), left, timedOut);
      if (done) return;
      received += value.byteLength;
    }
    await cancel(reader, "discarded response exceeded 64 KiB");
  } catch {
    await cancel(reader, "discarded response drain failed");
  } finally {
    release(reader);
  }
}

function timedOut(): Error {
  return new Error("discarded response drain timed out");
}

async function cancel(
  reader: ReadableStreamDefaultReader<Uint8Array>,
  reason: string,
): Promise<void> {
  await withTimeLimit(reader.cancel(reason), CANCEL_MILLISECONDS, timedOut).catch(() => undefined);
}

function release(reader: ReadableStreamDefaultReader<Uint8Array>): void {
  try {
    reader.releaseLock();
  } catch {
    // `releaseLock` can throw while a read is still pending.
  }
}
