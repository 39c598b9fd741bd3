/*
 * Pins the derived keys and the codecs to fixed values, and checks boxes and AES-GCM, whose keys
 * are random here, by round trips and damaged input. Bytes that do not decrypt are expected to
 * give null, while text that is not valid base64 or hexadecimal is expected to throw.
 */
import { cryptoReady, exchangeKeyPairFromSeed, randomBytes } from "@zanvo/zoda/platform/crypto";
import { beforeAll, expect, test } from "vitest";
import {
  decodeBase64,
  decodeHex,
  decodeUTF8,
  decryptAESGCM,
  decryptAESGCMString,
  decryptBox,
  deriveKey,
  encodeBase64,
  encodeHex,
  encodeUTF8,
  encryptAESGCM,
  encryptAESGCMString,
  encryptBox,
  getPublicKeyForBox,
} from "./index";

// Awaited before the first test, because the box functions are synchronous and could not wait for
// it themselves.
beforeAll(cryptoReady);

// Stored data depends on these derived keys, so the values must never change.
test.each([
  { path: [], key: "c8025f29c78908bde1eec64753fd7e8e9bc25ce0420894e2e6b4912a574f7a07" },
  {
    path: ["one", "two"],
    key: "bb27e15d19ec9a24f1c130cfaa07219c30709f1475efa96750be03935d815df0",
  },
])("the key tree derives a fixed key at path $path", async ({ path, key }) => {
  const seed = new Uint8Array(32).fill(7);
  expect(encodeHex(await deriveKey(seed, "Zanvo Test", path))).toBe(key);
  // deriveKey wipes the nodes it passes through, but the seed belongs to the caller and must come
  // back unchanged.
  expect(seed).toEqual(new Uint8Array(32).fill(7));
});

test("a box opens only for its recipient and only if unaltered", () => {
  const seed = randomBytes(32);
  const { privateKey } = exchangeKeyPairFromSeed(seed);
  const message = encodeUTF8("a data key");
  const box = encryptBox(message, getPublicKeyForBox(seed));

  expect(decryptBox(box, privateKey)).toEqual(message);
  expect(decryptBox(encryptBox(new Uint8Array(), getPublicKeyForBox(seed)), privateKey)).toEqual(
    new Uint8Array(),
  );
  expect(decryptBox(box, exchangeKeyPairFromSeed(randomBytes(32)).privateKey)).toBeNull();
  // Byte 0 lies in the sender key, byte 40 in the nonce (bytes 32 to 55) and the last byte in the
  // sealed text, so a change to either header field or to the text must be noticed.
  for (const position of [0, 40, box.length - 1]) {
    const altered = box.with(position, (box[position] as number) ^ 1);
    expect(decryptBox(altered, privateKey)).toBeNull();
  }
  // A cut box must yield null, not throw: 31 bytes end inside the sender key, and 56 end right
  // after the nonce.
  for (const length of [0, 31, 56, 71]) {
    expect(decryptBox(box.slice(0, length), privateKey)).toBeNull();
  }
});

test("every box has its own sender key and nonce", () => {
  const recipient = getPublicKeyForBox(randomBytes(32));
  const first = encryptBox(new Uint8Array(), recipient);
  const second = encryptBox(new Uint8Array(), recipient);
  expect(first.slice(0, 32)).not.toEqual(second.slice(0, 32));
  expect(first.slice(32, 56)).not.toEqual(second.slice(32, 56));
});

test("AES-GCM round-trips strings and bytes, and returns null for bytes that do not decrypt", async () => {
  const key = encodeBase64(randomBytes(32));
  expect(await decryptAESGCMString(await encryptAESGCMString('{"a":"ä"}', key), key)).toBe(
    '{"a":"ä"}',
  );
  const bytes = Uint8Array.of(0, 255, 10);
  const sealed = await encryptAESGCM(bytes, key);
  expect(await decryptAESGCM(sealed, key)).toEqual(bytes);
  expect(await decryptAESGCM(sealed, encodeBase64(randomBytes(32)))).toBeNull();
  expect(await decryptAESGCM(new Uint8Array(5), key)).toBeNull();
  // "AAAA" is valid base64 for three bytes. The string variant rejects where the byte variant
  // returns null.
  await expect(decryptAESGCMString("AAAA", key)).rejects.toThrow();
});

test("the codecs convert between bytes and strings", () => {
  // Whitespace is dropped, which leaves "AP8=": eight zero bits, eight one bits and two spare
  // ones.
  expect(decodeBase64(" AP\n8 =\t")).toEqual(Uint8Array.of(0, 255));
  expect(decodeBase64("-_8", "base64url")).toEqual(Uint8Array.of(251, 255));
  expect(encodeBase64(Uint8Array.of(251, 255), "base64url")).toBe("-_8");
  expect(() => decodeBase64("AA*=")).toThrow("The text is not valid base64.");

  expect(encodeHex(Uint8Array.of(10, 255), "mac")).toBe("0a:ff");
  expect(encodeHex(new Uint8Array(), "mac")).toBe("");
  expect(decodeHex("0a:FF", "mac")).toEqual(Uint8Array.of(10, 255));
  expect(() => decodeHex("0a:FF")).toThrow("The text is not valid hexadecimal.");

  // 0xc3 opens a two-byte character that is cut off here, so it becomes U+FFFD instead of an
  // error.
  expect(decodeUTF8(Uint8Array.of(0x61, 0xc3))).toBe("a\ufffd");
});
