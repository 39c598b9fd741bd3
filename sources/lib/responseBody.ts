import { raceWithSignal } from "./abort";
import { joinBytes } from "./bytes";
import { parseJson } from "./records";

/** These statuses have no body, and the `Response` constructor throws if given one. */
export const STATUSES_WITHOUT_BODY: readonly number[] = [204, 205, 304];

export interface BoundedReading {
  /** Called with the number of bytes received so far. */
  readonly onReceived?: (received: number) => void;
  /** Aborts the read, which then rejects. */
  readonly signal?: AbortSignal;
}

/** Reads the whole body; resolves to null as soon as it exceeds `maximum` bytes. */
export async function readBoundedBytes(
  response: Response,
  maximum: number,
  { onReceived, signal }: BoundedReading = {},
): Promise<Uint8Array<ArrayBuffer> | null> {
  if (!response.body) {
    if (Number(response.headers.get("content-length")) > maximum) return null;
    const bytes = new Uint8Array(await raceWithSignal(response.arrayBuffer(), signal));
    onReceived?.(bytes.length);
    return bytes.length > maximum ? null : bytes;
  }
  const reader = response.body.getReader();
  const chunks: Uint8Array[] = [];
  let received = 0;
  try {
    for (;;) {
      const { done, value } = await raceWithSignal(reader.read(), signal);
      if (done) return joinBytes(chunks);
      chunks.push(value);
      received += value.length;
      if (received > maximum) return null;
      onReceived?.(received);
    }
  } finally {
    // A no-op if the stream has already ended.
    reader.cancel().catch(() => undefined);
    reader.releaseLock();
  }
}

/** Like `readBoundedBytes`, but a declared length above the limit is refused before any byte is read. */
export async function readBytesWithin(
  response: Response,
  maximum: number,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer> | null> {
  const declared = Number(response.headers.get("content-length"));
  if (Number.isFinite(declared) && declared > maximum) {
    response.body?.cancel().catch(() => undefined);
    return null;
  }
  return readBoundedBytes(response, maximum, { signal });
}

export type BoundedJson =
  | { readonly outcome: "parsed"; readonly value: unknown }
  | { readonly outcome: "oversized" | "no-body" | "malformed" };

/** Reads a JSON body of at most `maximum` bytes. Each caller has its own error for each outcome. */
export async function readJsonWithin(
  response: Response,
  maximum: number,
  signal?: AbortSignal,
): Promise<BoundedJson> {
  const bytes = await readBytesWithin(response, maximum, signal);
  if (!bytes) return { outcome: "oversized" };
  // The phone's own Response class has no stream even when it has content.
  if (!response.body && bytes.length === 0) return { outcome: "no-body" };
  const value = parseJson(new TextDecoder().decode(bytes));
  return value === undefined ? { outcome: "malformed" } : { outcome: "parsed", value };
}
