/*
 * Checks the promises that stored profiles rely on: secrets are bound to their profile id, each
 * sealing uses fresh keys and IVs, plaintext buffers are wiped, and PIN stretching keeps its cost.
 * The encryption tests use real cryptography, while the PIN test replaces Argon2id with a mock.
 */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import * as crypto from "@zanvo/zoda/platform/crypto";
import { afterEach, expect, test, vi } from "vitest";
import {
  derivePasswordKey,
  importWrappingKey,
  openSecrets,
  ProfileDecryptionError,
  sealSecrets,
} from "./profileEncryption";
import { newProfile } from "./testing/testProfiles";

const { secrets } = newProfile("ada");
const wrappingKey = () => importWrappingKey(new Uint8Array(32).fill(7));

afterEach(() => vi.restoreAllMocks());

test("sealed secrets open only under their own profile id", async () => {
  const key = await wrappingKey();
  const sealed = await sealSecrets("server::ada", secrets, key);
  expect(await openSecrets("server::ada", sealed, key)).toEqual(secrets);
  await expect(openSecrets("server::bob", sealed, key)).rejects.toThrow(ProfileDecryptionError);
});

test("each sealing has its own profile key and IVs", async () => {
  const key = await wrappingKey();
  const first = await sealSecrets("id", secrets, key);
  const second = await sealSecrets("id", secrets, key);
  // Two sealings with two IVs each must give four distinct values. The swapped payload below then
  // fails, because the first wrapped key does not belong to it.
  const ivs = [first, second].flatMap((each) => [each.payload.iv, each.wrappedProfileKey.iv]);
  expect(new Set(ivs).size).toBe(4);
  await expect(openSecrets("id", { ...first, payload: second.payload }, key)).rejects.toThrow(
    ProfileDecryptionError,
  );
});

test("the secrets and the profile key are wiped once they are encrypted", async () => {
  const encrypt = vi.spyOn(globalThis.crypto.subtle, "encrypt");
  await sealSecrets("id", secrets, await wrappingKey());
  // The spy keeps references to the buffers, not copies, so this sees their content after sealing
  // has finished.
  const isWiped = (bytes: unknown) => bytes instanceof Uint8Array && !bytes.some(Boolean);
  expect(encrypt.mock.calls.map(([, , plaintext]) => isWiped(plaintext))).toEqual([true, true]);
});

test("a PIN is stretched with the cost that stored profiles depend on, and then wiped", async () => {
  const argon2id = vi.spyOn(crypto, "argon2id").mockResolvedValue(new Uint8Array(32));
  const password = encodeUtf8("4071");
  await derivePasswordKey(password, new Uint8Array(16));
  // 65,536 KiB is 64 MiB. Other values would derive other keys, and existing PIN profiles would no
  // longer open.
  expect(argon2id.mock.lastCall).toMatchObject([{ passes: 3, memoryKibibytes: 65_536 }]);
  expect(password).toEqual(new Uint8Array(4));
});
