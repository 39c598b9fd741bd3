/**
 * Byte helpers and strict base64, hex and UTF-8 codecs. Decoders return null unless the input
 * follows their alphabet and padding rule exactly. The decoders of the same name in `@zanvo/sync`
 * and `@zanvo/signaling` are more lenient, and throw instead.
 */

import { deviceBase64 } from "@zanvo/zoda/platform/base64";

const STANDARD_ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
const URL_SAFE_ALPHABET = `${STANDARD_ALPHABET.slice(0, 62)}-_`;
const INVALID = 255;

const textEncoder = new TextEncoder();
const strictTextDecoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

const standardCodes = characterCodes(STANDARD_ALPHABET);
const urlSafeCodes = characterCodes(URL_SAFE_ALPHABET);
const standardValues = valuesByCode(STANDARD_ALPHABET);
const urlSafeValues = valuesByCode(URL_SAFE_ALPHABET);
const eitherValues = standardValues.map((value, code) =>
  Math.min(value, urlSafeValues[code] ?? INVALID),
);

export function encodeBase64(bytes: Uint8Array): string {
  if (deviceBase64) return deviceBase64.encode(bytes);
  const text = encodeSextets(bytes, standardCodes);
  return text.padEnd(Math.ceil(text.length / 4) * 4, "=");
}

/** URL-safe alphabet, without padding. */
export function encodeBase64Url(bytes: Uint8Array): string {
  return encodeSextets(bytes, urlSafeCodes);
}

/** Reads standard base64 with its full padding. */
export function decodeBase64(text: string): Uint8Array<ArrayBuffer> | null {
  if (deviceBase64) return deviceBase64.decode(text);
  if (text.length % 4 !== 0) return null;
  return decodeSextets(text, text.length - paddingLength(text), standardValues);
}

/** Reads unpadded URL-safe base64. */
export function decodeBase64Url(text: string): Uint8Array<ArrayBuffer> | null {
  return decodeSextets(text, text.length, urlSafeValues);
}

/** Reads both alphabets, with or without padding: stored keys come in either form. */
export function decodeAnyBase64(text: string): Uint8Array<ArrayBuffer> | null {
  const padding = paddingLength(text);
  if (padding > 0 && text.length % 4 !== 0) return null;
  return decodeSextets(text, text.length - padding, eitherValues);
}

export function encodeHex(bytes: Uint8Array): string {
  let text = "";
  for (const byte of bytes) text += byte.toString(16).padStart(2, "0");
  return text;
}

/** Reads hexadecimal digits of either case. */
export function decodeHex(text: string): Uint8Array<ArrayBuffer> | null {
  if (text.length % 2 !== 0 || !/^[0-9a-fA-F]*$/.test(text)) return null;
  const bytes = new Uint8Array(text.length / 2);
  for (let index = 0; index < bytes.length; index += 1) {
    bytes[index] = Number.parseInt(text.slice(index * 2, index * 2 + 2), 16);
  }
  return bytes;
}

export function encodeUtf8(text: string): Uint8Array<ArrayBuffer> {
  return textEncoder.encode(text) as Uint8Array<ArrayBuffer>;
}

/** Returns null for invalid UTF-8. A leading byte order mark is kept. */
export function decodeUtf8(bytes: Uint8Array): string | null {
  try {
    return strictTextDecoder.decode(bytes);
  } catch {
    return null;
  }
}

export function concatBytes(...parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  return joinBytes(parts);
}

/**
 * Use for lists of any length: spreading a very long one into `concatBytes` overflows the stack.
 */
export function joinBytes(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let offset = 0;
  for (const part of parts) {
    whole.set(part, offset);
    offset += part.length;
  }
  return whole;
}

/** Constant-time comparison: the duration does not reveal where the bytes differ. */
export function equalBytes(left: Uint8Array, right: Uint8Array): boolean {
  if (left.length !== right.length) return false;
  let difference = 0;
  for (let index = 0; index < left.length; index += 1) {
    difference |= (left[index] as number) ^ (right[index] as number);
  }
  return difference === 0;
}

/** Zero-fills key material that is no longer needed. */
export function wipe(...secrets: readonly (Uint8Array | null | undefined)[]): void {
  for (const secret of secrets) secret?.fill(0);
}

function characterCodes(alphabet: string): Uint8Array {
  return Uint8Array.from(alphabet, (character) => character.charCodeAt(0));
}

function valuesByCode(alphabet: string): Uint8Array {
  const values = new Uint8Array(128).fill(INVALID);
  for (let value = 0; value < alphabet.length; value += 1)
    values[alphabet.charCodeAt(value)] = value;
  return values;
}

function paddingLength(text: string): number {
  if (text.endsWith("==")) return 2;
  return text.endsWith("=") ? 1 : 0;
}

const asciiDecoder = new TextDecoder();

function encodeSextets(bytes: Uint8Array, codes: Uint8Array): string {
  const characters = new Uint8Array(Math.ceil((bytes.length * 4) / 3));
  let written = 0;
  let index = 0;
  for (; index + 2 < bytes.length; index += 3) {
    const group =
      ((bytes[index] as number) << 16) |
      ((bytes[index + 1] as number) << 8) |
      (bytes[index + 2] as number);
    characters[written] = codes[group >> 18] as number;
    characters[written + 1] = codes[(group >> 12) & 63] as number;
    characters[written + 2] = codes[(group >> 6) & 63] as number;
    characters[written + 3] = codes[group & 63] as number;
    written += 4;
  }
  const left = bytes.length - index;
  if (left > 0) {
    const group =
      ((bytes[index] as number) << 16) | ((left > 1 ? (bytes[index + 1] as number) : 0) << 8);
    characters[written] = codes[group >> 18] as number;
    characters[written + 1] = codes[(group >> 12) & 63] as number;
    if (left > 1) characters[written + 2] = codes[(group >> 6) & 63] as number;
  }
  return asciiDecoder.decode(characters);
}

function decodeSextets(
  text: string,
  length: number,
  values: Uint8Array,
): Uint8Array<ArrayBuffer> | null {
  const left = length % 4;
  if (left === 1) return null;
  const bytes = new Uint8Array(Math.floor((length * 3) / 4));
  let written = 0;
  let index = 0;
  const value = (at: number): number => values[text.charCodeAt(at)] ?? INVALID;
  for (; index + 3 < length; index += 4) {
    const first = value(index);
    const second = value(index + 1);
    const third = value(index + 2);
    const fourth = value(index + 3);
    if ((first | second | third | fourth) > 63) return null;
    bytes[written] = (first << 2) | (second >> 4);
    bytes[written + 1] = (second << 4) | (third >> 2);
    bytes[written + 2] = (third << 6) | fourth;
    written += 3;
  }
  if (left > 0) {
    const first = value(index);
    const second = value(index + 1);
    const third = left > 2 ? value(index + 2) : 0;
    // Bits beyond the last byte must be zero, or several strings would decode to the same bytes.
    const spare = left > 2 ? third & 3 : second & 15;
    if ((first | second | third) > 63 || spare !== 0) return null;
    bytes[written] = (first << 2) | (second >> 4);
    if (left > 2) bytes[written + 1] = (second << 4) | (third >> 2);
  }
  return bytes;
}
