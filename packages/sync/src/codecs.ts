/**
 * Base64, hex and UTF-8 codecs. Unlike those in `lib/bytes`, the base64 and hex decoders throw on
 * invalid input.
 */
import * as bytesOf from "@zanvo/zoda/lib/bytes";

type Bytes = Uint8Array<ArrayBuffer>;
type Base64Encoding = "base64" | "base64url";
/** "mac" separates the bytes with ":". */
type HexFormat = "normal" | "mac";

const lenientTextDecoder = new TextDecoder("utf-8", { ignoreBOM: true });

export function encodeBase64(bytes: Uint8Array, encoding: Base64Encoding = "base64"): string {
  return encoding === "base64url" ? bytesOf.encodeBase64Url(bytes) : bytesOf.encodeBase64(bytes);
}

/** Ignores whitespace anywhere in the input. */
export function decodeBase64(text: string, encoding: Base64Encoding = "base64"): Bytes {
  const decode = encoding === "base64url" ? bytesOf.decodeBase64Url : bytesOf.decodeBase64;
  const bytes = decode(text) ?? decode(text.replace(/\s+/g, ""));
  if (!bytes) throw new Error("The text is not valid base64.");
  return bytes;
}

export function encodeHex(bytes: Uint8Array, format: HexFormat = "normal"): string {
  const digits = bytesOf.encodeHex(bytes);
  return format === "mac" ? (digits.match(/../g) ?? []).join(":") : digits;
}

export function decodeHex(text: string, format: HexFormat = "normal"): Bytes {
  const bytes = bytesOf.decodeHex(format === "mac" ? text.replaceAll(":", "") : text);
  if (!bytes) throw new Error("The text is not valid hexadecimal.");
  return bytes;
}

export function encodeUTF8(text: string): Bytes {
  return bytesOf.encodeUtf8(text);
}

/** Invalid sequences become U+FFFD. */
export function decodeUTF8(bytes: Uint8Array): string {
  return lenientTextDecoder.decode(bytes);
}

export function normalizeNFKD(text: string): string {
  return text.normalize("NFKD");
}
