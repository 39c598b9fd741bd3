/**
 * The client's cryptographic primitives. Browsers and tests use libsodium.js and Web Crypto; the
 * phone uses native modules with the same API.
 *
 * The `open…` functions return null when the key, the data or the context is wrong.
 */
import { x25519 } from "@noble/curves/ed25519.js";
import { sha256 as sha256Now } from "@noble/hashes/sha2.js";
import { encodeHex } from "@zanvo/zoda/lib/bytes";
import { loadSodium, secureRandomBytes as randomBytes, sodium } from "./sodium";
import { argon2id, type PasswordHash, subtle } from "./subtle";

export { argon2id, type PasswordHash, randomBytes };

type Bytes = Uint8Array<ArrayBuffer>;

export interface KeyPair {
  readonly publicKey: Uint8Array;
  readonly privateKey: Uint8Array;
}

export const BOX_NONCE_BYTES = 24;
export const AEAD_NONCE_BYTES = 24;
export const AEAD_TAG_BYTES = 16;

/** Await this once before any other call here. */
export { loadSodium as cryptoReady };

export function randomUuid(): string {
  const bytes = randomBytes(16);
  bytes[6] = ((bytes[6] as number) & 0x0f) | 0x40;
  bytes[8] = ((bytes[8] as number) & 0x3f) | 0x80;
  return encodeHex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}

/** Ed25519. The private key is the 64-byte form: the seed followed by the public key. */
export function signingKeyPair(seed: Uint8Array): KeyPair {
  return sodium.crypto_sign_seed_keypair(seed);
}

/** Returns the detached 64-byte signature. */
export function sign(message: Uint8Array, privateKey: Uint8Array): Uint8Array {
  return sodium.crypto_sign_detached(message, privateKey);
}

export function verifySignature(
  signature: Uint8Array,
  message: Uint8Array,
  publicKey: Uint8Array,
): boolean {
  return attempt(() => sodium.crypto_sign_verify_detached(signature, message, publicKey)) ?? false;
}

/** A fresh X25519 key pair. */
export function exchangeKeyPair(): KeyPair {
  return sodium.crypto_box_keypair();
}

/** The box key pair of a seed: its private key is the first half of the seed's SHA-512. */
export function exchangeKeyPairFromSeed(seed: Uint8Array): KeyPair {
  return sodium.crypto_box_seed_keypair(seed);
}

export function exchangePublicKey(privateKey: Uint8Array): Uint8Array {
  return x25519.getPublicKey(privateKey);
}

/** Returns null for a low-order public key, which would yield an all-zero secret. */
export function exchangeSecret(privateKey: Uint8Array, publicKey: Uint8Array): Uint8Array | null {
  return attempt(() => x25519.getSharedSecret(privateKey, publicKey));
}

/** X25519 with XSalsa20-Poly1305: the 16-byte tag comes first. */
export function sealBox(
  message: Uint8Array,
  nonce: Uint8Array,
  recipientPublicKey: Uint8Array,
  senderPrivateKey: Uint8Array,
): Uint8Array {
  return sodium.crypto_box_easy(message, nonce, recipientPublicKey, senderPrivateKey);
}

export function openBox(
  box: Uint8Array,
  nonce: Uint8Array,
  senderPublicKey: Uint8Array,
  recipientPrivateKey: Uint8Array,
): Uint8Array | null {
  return attempt(() =>
    sodium.crypto_box_open_easy(box, nonce, senderPublicKey, recipientPrivateKey),
  );
}

/** XSalsa20-Poly1305 under a shared key: the 16-byte tag comes first. */
export function sealSecretBox(message: Uint8Array, nonce: Uint8Array, key: Uint8Array): Uint8Array {
  return sodium.crypto_secretbox_easy(message, nonce, key);
}

export function openSecretBox(
  box: Uint8Array,
  nonce: Uint8Array,
  key: Uint8Array,
): Uint8Array | null {
  return attempt(() => sodium.crypto_secretbox_open_easy(box, nonce, key));
}

/**
 * XChaCha20-Poly1305 (IETF): the 16-byte tag comes last. The associated data is a string, because
 * the phone's library accepts nothing else.
 */
export function sealAead(
  message: Uint8Array,
  associatedData: string,
  nonce: Uint8Array,
  key: Uint8Array,
): Uint8Array {
  return sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(
    message,
    associatedData,
    null,
    nonce,
    key,
  );
}

export function openAead(
  sealed: Uint8Array,
  associatedData: string,
  nonce: Uint8Array,
  key: Uint8Array,
): Uint8Array | null {
  return attempt(() =>
    sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(null, sealed, associatedData, nonce, key),
  );
}

/** Keyed BLAKE2b. */
export function keyedHash(message: Uint8Array, key: Uint8Array, length = 32): Uint8Array {
  return sodium.crypto_generichash(length, message, key);
}

/** Uses the native implementation; prefer it to `sha256Sync` for large inputs. */
export async function sha256(message: Uint8Array): Promise<Bytes> {
  // On a plain http page, browsers offer no Web Crypto.
  if (!subtle) return sha256Sync(message);
  return new Uint8Array(await subtle.digest("SHA-256", message as Bytes));
}

export function sha256Sync(message: Uint8Array): Bytes {
  return sha256Now(message) as Bytes;
}

export async function sha256Hex(message: Uint8Array): Promise<string> {
  return encodeHex(await sha256(message));
}

/** Gives the same digits at once, without the platform's own hashing. */
export function sha256HexPure(message: Uint8Array): string {
  return encodeHex(sha256Sync(message));
}

export async function hmacSha512(key: Uint8Array, message: Uint8Array): Promise<Bytes> {
  // Web Crypto rejects an empty key. One zero byte is equivalent, since HMAC pads keys with zeros.
  const material = (key.length === 0 ? new Uint8Array(1) : key) as Bytes;
  const imported = await subtle.importKey(
    "raw",
    material,
    { name: "HMAC", hash: "SHA-512" },
    false,
    ["sign"],
  );
  return new Uint8Array(await subtle.sign("HMAC", imported, message as Bytes));
}

function attempt<Result>(operation: () => Result): Result | null {
  try {
    return operation() ?? null;
  } catch {
    return null;
  }
}
