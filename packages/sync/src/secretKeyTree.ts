import { concatBytes, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { hmacSha512 } from "@zanvo/zoda/platform/crypto";

/**
 * A node in a tree of single-purpose keys derived from one seed. A usage tag selects the tree and a
 * path of labels selects the key. Tags and labels are ASCII, serve one purpose each and must never
 * change once data exists.
 */
export interface SecretKeyTreeNode {
  readonly key: Uint8Array<ArrayBuffer>;
  /** The chain code. Children are derived from it, never from `key`. */
  readonly chainZoda: Uint8Array<ArrayBuffer>;
}

export async function deriveSecretKeyTreeRoot(
  seed: Uint8Array,
  usage: string,
): Promise<SecretKeyTreeNode> {
  return splitNode(await hmac_sha512(encodeUtf8(`${usage} Master Seed`), seed));
}

export async function deriveSecretKeyTreeChild(
  chainZoda: Uint8Array,
  label: string,
): Promise<SecretKeyTreeNode> {
  return splitNode(await hmac_sha512(chainZoda, concatBytes(new Uint8Array(1), encodeUtf8(label))));
}

/** Derives the 32-byte key at `path`; an empty path yields the root key. */
export async function deriveKey(
  seed: Uint8Array,
  usage: string,
  path: readonly string[],
): Promise<Uint8Array<ArrayBuffer>> {
  let node = await deriveSecretKeyTreeRoot(seed, usage);
  for (const label of path) {
    const child = await deriveSecretKeyTreeChild(node.chainZoda, label);
    wipe(node.key, node.chainZoda);
    node = child;
  }
  wipe(node.chainZoda);
  return node.key;
}

export function hmac_sha512(key: Uint8Array, data: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  return hmacSha512(key, data);
}

function splitNode(digest: Uint8Array<ArrayBuffer>): SecretKeyTreeNode {
  const node = { key: digest.slice(0, 32), chainZoda: digest.slice(32) };
  wipe(digest);
  return node;
}
