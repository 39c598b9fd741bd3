import { decodeAnyBase64 } from "@zanvo/zoda/lib/bytes";

export { encodeBase64Url } from "@zanvo/zoda/lib/bytes";

export function decodeBase64Url(text: string): Uint8Array<ArrayBuffer> {
  if (text.length % 4 === 1) throw new Error("invalid base64url length");
  const bytes = decodeAnyBase64(text);
  if (!bytes) throw new Error("invalid base64url text");
  return bytes;
}
