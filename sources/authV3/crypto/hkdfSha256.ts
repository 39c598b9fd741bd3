import { concatBytes, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";

/** HMAC and HKDF wait for each digest, because the phone's SHA-256 is asynchronous. */
export type Sha256 = (message: Uint8Array) => Uint8Array | Promise<Uint8Array>;

const BLOCK_BYTES = 64;

/** HMAC-SHA256 (RFC 2104). */
export async function hmacSha256(
  key: Uint8Array,
  message: Uint8Array,
  sha256: Sha256,
): Promise<Uint8Array> {
  const blockKey = key.length > BLOCK_BYTES ? await sha256(key) : key;
  const innerDigest = await digestBehindKey(blockKey, 0x36, message, sha256);
  try {
    return await digestBehindKey(blockKey, 0x5c, innerDigest, sha256);
  } finally {
    wipe(innerDigest);
    if (blockKey !== key) wipe(blockKey);
  }
}

/** HKDF-SHA256 (RFC 5869) with 32 bytes of output. */
export async function hkdfSha256(
  material: Uint8Array,
  salt: Uint8Array,
  info: string,
  sha256: Sha256,
): Promise<Uint8Array> {
  const pseudorandomKey = await hmacSha256(salt, material, sha256);
  try {
    const block = concatBytes(encodeUtf8(info), Uint8Array.of(1));
    return await hmacSha256(pseudorandomKey, block, sha256);
  } finally {
    wipe(pseudorandomKey);
  }
}

/**
 * Hashes the padded key followed by the message. A single buffer is used and wiped, so that no copy
 * of the key remains.
 */
async function digestBehindKey(
  key: Uint8Array,
  pad: number,
  message: Uint8Array,
  sha256: Sha256,
): Promise<Uint8Array> {
  const buffer = new Uint8Array(BLOCK_BYTES + message.length).fill(pad, 0, BLOCK_BYTES);
  for (const [index, byte] of key.entries()) buffer[index] = byte ^ pad;
  buffer.set(message, BLOCK_BYTES);
  try {
    return await sha256(buffer);
  } finally {
    wipe(buffer);
  }
}
