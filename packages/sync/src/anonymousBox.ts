import { concatBytes, wipe } from "@zanvo/zoda/lib/bytes";
import {
  BOX_NONCE_BYTES,
  exchangeKeyPair,
  exchangeKeyPairFromSeed,
  openBox,
  randomBytes,
  sealBox,
} from "@zanvo/zoda/platform/crypto";

const PUBLIC_KEY_BYTES = 32;

/** Encrypts a message to an X25519 public key. Output: ephemeral public key, nonce, box. */
export function encryptBox(message: Uint8Array, recipientPublicKey: Uint8Array): Uint8Array {
  const sender = exchangeKeyPair();
  const nonce = randomBytes(BOX_NONCE_BYTES);
  try {
    const box = sealBox(message, nonce, recipientPublicKey, sender.privateKey);
    return concatBytes(sender.publicKey, nonce, box);
  } finally {
    wipe(sender.privateKey);
  }
}

/** Returns null when the box was altered or made for another key pair. */
export function decryptBox(box: Uint8Array, recipientSecretKey: Uint8Array): Uint8Array | null {
  const boxStart = PUBLIC_KEY_BYTES + BOX_NONCE_BYTES;
  return openBox(
    box.subarray(boxStart),
    box.subarray(PUBLIC_KEY_BYTES, boxStart),
    box.subarray(0, PUBLIC_KEY_BYTES),
    recipientSecretKey,
  );
}

export function getPublicKeyForBox(seed: Uint8Array): Uint8Array {
  const pair = exchangeKeyPairFromSeed(seed);
  wipe(pair.privateKey);
  return pair.publicKey;
}
