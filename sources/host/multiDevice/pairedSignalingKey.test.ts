/*
 * Checks that the signing key pair depends only on the account content key, by signing with one
 * derivation and verifying with another, and that keys of the wrong length are refused.
 */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { verifySignature } from "@zanvo/zoda/platform/crypto";
import { expect, it } from "vitest";
import { createPairedSignalingSigner, derivePairedSignalingKeypair } from "./pairedSignalingKey";

const accountContentKey = new Uint8Array(32).fill(1);

it("derives the same signing key on every device of an account", async () => {
  const { publicKey } = await derivePairedSignalingKeypair(accountContentKey);
  // The copy shows that equal bytes are enough; the array itself need not be the same.
  const { privateKey } = await derivePairedSignalingKeypair(accountContentKey.slice());
  const message = encodeUtf8("hello");
  const signature = await createPairedSignalingSigner(privateKey)(message);
  expect(verifySignature(signature, message, publicKey)).toBe(true);
  const other = await derivePairedSignalingKeypair(new Uint8Array(32));
  expect(verifySignature(signature, message, other.publicKey)).toBe(false);
});

it("wipes the derived seed, and rejects a short key", async () => {
  // One byte short of the 32-byte seed, and filled with nonzero values so that wiping is visible.
  const derived = new Uint8Array(31).fill(9);
  await expect(
    derivePairedSignalingKeypair(accountContentKey, { deriveKey: async () => derived }),
  ).rejects.toThrow("Paired signaling key derivation returned too few bytes.");
  // The derived bytes are wiped even though the derivation was rejected.
  expect(derived).toEqual(new Uint8Array(31));
  await expect(derivePairedSignalingKeypair(new Uint8Array(31))).rejects.toThrow(
    "Account content key must contain 32 bytes.",
  );
});
