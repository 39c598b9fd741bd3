export { encodeBase64Url } from "@zanvo/zoda/lib/bytes";

/** Ignores the bits beyond the last byte, unlike the decoders in `lib/bytes`. */
export function decodeBase64Url(text: string): Uint8Array<ArrayBuffer> {
  if (text.length % 4 === 1) throw new Error("invalid base64url length");
  const binary = atob(text.replaceAll("-", "+").replaceAll("_", "/"));
  return Uint8Array.from(binary, (character) => character.charCodeAt(0));
}
