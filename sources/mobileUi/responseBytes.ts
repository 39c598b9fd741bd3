import { concatBytes } from "@zanvo/zoda/lib/bytes";

/**
 * The whole body, or null as soon as more than `maximum` bytes have come. `onReceived` hears how many
 * there are so far.
 */
export async function readBoundedBytes(
  response: Response,
  maximum: number,
  onReceived: (received: number) => void = () => undefined,
): Promise<Uint8Array<ArrayBuffer> | null> {
  if (!response.body) {
    const bytes = new Uint8Array(await response.arrayBuffer());
    onReceived(bytes.length);
    return bytes.length > maximum ? null : bytes;
  }
  const reader = response.body.getReader();
  const chunks: Uint8Array[] = [];
  let received = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return concatBytes(...chunks);
      chunks.push(value);
      received += value.length;
      if (received > maximum) return null;
      onReceived(received);
    }
  } finally {
    // After the end of the stream this does nothing.
    reader.cancel().catch(() => undefined);
  }
}
