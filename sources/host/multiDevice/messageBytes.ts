import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";

/** The forms in which a message channel carries data. */
export type ChannelMessage = string | ArrayBuffer | ArrayBufferView;

/** Returns a view of a buffer's bytes without copying; null for any other value. */
export function viewBytes(message: unknown): Uint8Array<ArrayBuffer> | null {
  if (message instanceof ArrayBuffer) return new Uint8Array(message);
  if (!ArrayBuffer.isView(message)) return null;
  return new Uint8Array(message.buffer as ArrayBuffer, message.byteOffset, message.byteLength);
}

export function messageBytes(message: unknown): Uint8Array<ArrayBuffer> {
  const bytes = typeof message === "string" ? encodeUtf8(message) : viewBytes(message);
  if (!bytes) throw new Error("Data-channel messages must be binary or UTF-8 strings.");
  return bytes;
}
