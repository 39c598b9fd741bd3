/*
 * Checks the recovery path from the written key to the opened bundle, with real cryptography and a
 * scripted server. HKDF is compared with Node's own implementation, and the key and credential
 * formats are checked at their limits. Bundles are sealed and opened in matching and changed
 * contexts, and one stored sample guards compatibility with existing data. The last table feeds
 * prepared answers to the two-step fetch and checks which error reaches the caller.
 */
import { hkdfSync } from "node:crypto";
import { encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { cryptoReady, randomBytes, sha256 } from "@zanvo/zoda/platform/crypto";
import { beforeAll, expect, test } from "vitest";
import { hkdfSha256 } from "./hkdfSha256";
import {
  fetchRecoveryBundle,
  openRecoveryBundle,
  RECOVERY_BUNDLE_FORMAT,
  sealRecoveryBundle,
} from "./recoveryBundle";
import {
  deriveRecoveryKeys,
  formatRecoveryCredentialId,
  formatRecoveryKey,
  parseRecoveryKey,
} from "./recoveryKey";

// Sealing and random bytes are used synchronously below, so the library must be ready before the
// first test.
beforeAll(cryptoReady);

// The lengths cover three cases of the HMAC key: empty, shorter than the 64-byte block, and
// longer, which is hashed to 32 bytes first.
test.each([0, 32, 100])(
  "HKDF with a salt of %i bytes matches the reference result",
  async (length) => {
    const [material, salt] = [randomBytes(32), randomBytes(length)];
    const derived = await hkdfSha256(material, salt, "use", sha256);
    expect(derived).toEqual(new Uint8Array(hkdfSync("sha256", material, salt, "use", 32)));
  },
);

test("a recovery key parses regardless of case, spaces and dashes", () => {
  const seed = randomBytes(32);
  const key = formatRecoveryKey(seed);
  // The 32 bytes give 64 hex digits, so there are eight groups of eight with seven dashes between
  // them.
  expect(key).toMatch(/^([0-9A-F]{8}-){7}[0-9A-F]{8}$/);
  expect(parseRecoveryKey(` ${key.toLowerCase().replaceAll("-", "\n\t")} `)).toEqual(seed);
  // The wrong keys have 63 digits, 65 digits, a letter outside hex, and a separator that the
  // parser does not strip.
  for (const wrong of [key.slice(1), `${key}0`, key.replace(/.$/, "G"), key.replace("-", ".")]) {
    expect(() => parseRecoveryKey(wrong)).toThrow(
      "That is not a recovery key. It is eight groups of eight characters, using 0–9 and A–F.",
    );
  }
});

test("a recovery credential id requires enough randomness", () => {
  // Base64url turns each 3 bytes into 4 characters, so 18 bytes give 24 without padding. Below, 15
  // bytes are only 120 bits.
  expect(formatRecoveryCredentialId(randomBytes(18))).toMatch(/^recovery-v3-[\w-]{24}$/);
  expect(() => formatRecoveryCredentialId(randomBytes(15))).toThrow("at least 128 bits");
});

test("a recovery bundle opens only in the context it was sealed for", () => {
  const context = {
    serverIdentity: "server",
    recoveryCredentialId: "credential",
    recoveryVersion: 3,
    recoveryPublicKey: "key",
  };
  const [contentRoot, key] = [randomBytes(32), randomBytes(32)];
  const bundle = sealRecoveryBundle(context, contentRoot, key);
  expect(openRecoveryBundle(context, bundle, key)).toEqual(contentRoot);

  const failure = "This recovery key cannot open the account on this server.";
  // Both values are part of the associated data, so a change to either makes decryption fail
  // although the key is right.
  for (const change of [{ serverIdentity: "other" }, { recoveryVersion: 4 }]) {
    expect(() => openRecoveryBundle({ ...context, ...change }, bundle, key)).toThrow(failure);
  }
  // A nonce that cannot be decoded gives the same message as a wrong key.
  expect(() => openRecoveryBundle(context, { ...bundle, nonce: "?" }, key)).toThrow(failure);
  // Sealing accepts any length. This bundle therefore decrypts correctly, and only the length
  // check after decryption refuses it.
  const short = sealRecoveryBundle(context, randomBytes(16), key);
  expect(() => openRecoveryBundle(context, short, key)).toThrow("has an invalid length");
});

test("a bundle that an earlier build sealed opens with its recovery key", async () => {
  // The fixed seed must keep giving the same signing key and encryption key, or recovery keys
  // already written down would stop working.
  const keys = await deriveRecoveryKeys(new Uint8Array(32).fill(7), sha256);
  const recoveryPublicKey = "GgpygcRs7RKSN59mFAwjMNmc25kZ4lITcGwc6grcBao=";
  expect(encodeBase64(keys.signingPublicKey)).toBe(recoveryPublicKey);
  const contentRoot = openRecoveryBundle(
    {
      serverIdentity: "server",
      recoveryCredentialId: "credential",
      recoveryVersion: 3,
      recoveryPublicKey,
    },
    {
      format: RECOVERY_BUNDLE_FORMAT,
      nonce: "BgYGBgYGBgYGBgYGBgYGBgYGBgYGBgYG",
      ciphertext: "x5oPNix7cFKbzwVcpcCH87k+KyyL+kngcH/8KnSxlZpDzsOVy/um2OpoTntCXlk8",
    },
    keys.encryptionKey,
  );
  expect(contentRoot).toEqual(new Uint8Array(32).fill(9));
});

const challenge = { challengeId: "id", challenge: "challenge" };
const bundle = {
  accountId: "account",
  accountName: "Ada",
  recoveryCredentialId: "credential",
  recoveryVersion: 3,
  recoveryBundle: { format: RECOVERY_BUNDLE_FORMAT, nonce: "nonce", ciphertext: "ciphertext" },
};
const invalid = "The server returned an invalid recovery response.";

// Each row holds the expected message, the answers in order, and the HTTP status for all of them.
test.each<[string, unknown[], number?]>([
  [invalid, [{ ...challenge, challengeId: "" }]],
  [invalid, [challenge, { ...bundle, recoveryVersion: "3" }]],
  [invalid, [challenge, { ...bundle, recoveryBundle: { ...bundle.recoveryBundle, format: "v1" } }]],
  [" As sent ", [{ message: " As sent " }], 403],
  ["Account recovery failed (HTTP 500).", ["<html>"], 500],
])("a recovery rejects with %j", async (message, answers, status = 200) => {
  const keys = await deriveRecoveryKeys(randomBytes(32), sha256);
  // Answers are taken from a copy, so the table row stays as it was.
  const left = [...answers];
  const fetchImpl = async () => {
    const answer = left.shift();
    return new Response(typeof answer === "string" ? answer : JSON.stringify(answer), { status });
  };
  const options = { authUrl: "", serverIdentity: "server", accountName: "Ada", keys, fetchImpl };
  // An Error object makes toThrow compare the whole message. A plain string would match a part of
  // it and miss lost spaces around " As sent ".
  await expect(fetchRecoveryBundle(options)).rejects.toThrow(new Error(message));
  // No answer may be left over, which proves that the failure came at the intended step and not
  // earlier.
  expect(left).toEqual([]);
});
