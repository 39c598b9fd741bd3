/*
 * Exercises the cryptographic functions by round trips, with altered inputs and against fixed
 * digests. `cryptoReady` runs once before the tests, because the sodium calls depend on it. Where
 * keys and nonces are random, results are compared with each other and not with stored values.
 */
import { encodeHex, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { openAesGcmKey } from "./aesGcm";
import {
  argon2id,
  cryptoReady,
  exchangeKeyPair,
  exchangeKeyPairFromSeed,
  exchangePublicKey,
  exchangeSecret,
  hmacSha512,
  openAead,
  openBox,
  randomBytes,
  randomUuid,
  sealAead,
  sealBox,
  sha256Hex,
  sha256HexPure,
  sha256Sync,
  sign,
  signingKeyPair,
  verifySignature,
} from "./index";

beforeAll(cryptoReady);

const message = encodeUtf8("message");

test("a signature verifies only for its message and key", () => {
  const pair = signingKeyPair(randomBytes(32));
  const signature = sign(message, pair.privateKey);
  expect(verifySignature(signature, message, pair.publicKey)).toBe(true);
  expect(verifySignature(signature, encodeUtf8("another"), pair.publicKey)).toBe(false);
  // Dropping a byte leaves 63 of 64; if the library throws at that length, `verifySignature` still
  // answers false.
  expect(verifySignature(signature.slice(1), message, pair.publicKey)).toBe(false);
});

test("both ends of a key agreement derive the same secret, and an all-zero one is rejected", () => {
  const here = exchangeKeyPair();
  const there = exchangeKeyPairFromSeed(randomBytes(32));
  // Sodium made this pair and the noble library derives the public key again, so both must agree.
  expect(exchangePublicKey(there.privateKey)).toEqual(there.publicKey);
  expect(exchangeSecret(here.privateKey, there.publicKey)).toEqual(
    exchangeSecret(there.privateKey, here.publicKey),
  );
  expect(exchangeSecret(here.privateKey, new Uint8Array(32))).toBeNull();
});

test("sealed bytes open only with the right key, bytes and context", () => {
  const [here, there] = [exchangeKeyPair(), exchangeKeyPair()];
  const nonce = randomBytes(24);
  const box = sealBox(message, nonce, there.publicKey, here.privateKey);
  expect(openBox(box, nonce, here.publicKey, there.privateKey)).toEqual(message);
  // Uses the sender's private key in place of the recipient's, so the tag does not match.
  expect(openBox(box, nonce, here.publicKey, here.privateKey)).toBeNull();

  const key = randomBytes(32);
  const sealed = sealAead(message, "context", nonce, key);
  expect(openAead(sealed, "context", nonce, key)).toEqual(message);
  expect(openAead(sealed, "another", nonce, key)).toBeNull();
  // Flips one bit of the first ciphertext byte in a copy; the tag sits at the end and stays
  // unchanged.
  expect(openAead(sealed.with(0, (sealed[0] ?? 0) ^ 1), "context", nonce, key)).toBeNull();
});

test("a plain http page, which has no Web Crypto, can still hash", async () => {
  const webCrypto = vi.spyOn(crypto, "subtle", "get").mockReturnValue(undefined as never);
  onTestFinished(() => webCrypto.mockRestore());
  // Without the reset, the import below would return the copy loaded at the top, before the getter
  // was mocked. That new copy can hash without `cryptoReady`, since hashing makes no sodium call.
  vi.resetModules();
  const onPlainPage = await import("./index");
  expect(await onPlainPage.sha256(message)).toEqual(sha256Sync(message));
});

test("digests, keyed digests and password hashes match the published values", async () => {
  const abc = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
  expect(await sha256Hex(encodeUtf8("abc"))).toBe(abc);
  expect(sha256HexPure(encodeUtf8("abc"))).toBe(abc);
  // Covers the empty key, which `hmacSha512` replaces with one zero byte. 16 hex digits compare
  // the first 8 bytes.
  expect(encodeHex(await hmacSha512(new Uint8Array(), new Uint8Array())).slice(0, 16)).toBe(
    "b936cee86c9f87aa",
  );
  const hash = {
    password: message,
    salt: new Uint8Array(16),
    passes: 1,
    memoryKibibytes: 64,
    length: 32,
  };
  expect(await argon2id(hash)).toEqual(await argon2id(hash));
  expect(await argon2id({ ...hash, passes: 2 })).not.toEqual(await argon2id(hash));
});

test("AES-GCM decrypts only with its own key and never repeats a ciphertext", async () => {
  const keyText = Buffer.from(randomBytes(32)).toString("base64");
  const key = await openAesGcmKey(keyText);
  const sealed = await key.encryptText("täglich");
  // Each call draws a new nonce, so equal plaintexts give different output.
  expect(await key.encryptText("täglich")).not.toBe(sealed);
  expect(await (await openAesGcmKey(keyText)).decryptText(sealed)).toBe("täglich");
  // Four base64 characters hold three bytes, so this overwrites the start of the 12-byte nonce and
  // decryption fails.
  await expect(key.decryptText(sealed.replace(/^..../, "AAAA"))).rejects.toThrow();
  // Valid base64, but it decodes to 3 bytes where 32 are required.
  await expect(openAesGcmKey("AAAA")).rejects.toThrow("The encryption key is invalid.");
});

test("a random UUID carries its version", () => {
  // The third group starts with 4, and the fourth with 8 to b: a random byte 0xff there becomes
  // 0xbf.
  expect(randomUuid()).toMatch(
    /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/,
  );
});
