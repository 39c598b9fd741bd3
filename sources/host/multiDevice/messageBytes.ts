import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";

/** What a message channel hands over: a buffer, a view on one, or text. */
export type ChannelMessage = string | ArrayBuffer | ArrayBufferView;

/** The bytes themselves, not a copy; null for anything else. */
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
