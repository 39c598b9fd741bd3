/** The device's own base64 codec for the standard alphabet. */
export interface DeviceBase64 {
  encode(bytes: Uint8Array): string;
  /** Returns null unless the text follows the alphabet and the padding rule exactly. */
  decode(text: string): Uint8Array<ArrayBuffer> | null;
}

/** Newer browsers have one, which is about ten times as fast as JavaScript. */
export const deviceBase64: DeviceBase64 | null =
  "fromBase64" in Uint8Array && "toBase64" in Uint8Array.prototype
    ? { encode: (bytes) => bytes.toBase64(), decode }
    : null;

function decode(text: string): Uint8Array<ArrayBuffer> | null {
  try {
    const bytes = Uint8Array.fromBase64(text, { lastChunkHandling: "strict" });
    // The decoder skips whitespace; detect that by the input being too long for its bytes.
    return Math.ceil(bytes.length / 3) * 4 === text.length ? bytes : null;
  } catch {
    return null;
  }
}
