/** Wrapping keys from a passkey's PRF output. Nobody verifies the challenges: only that output matters. */
import {
  evaluatePasskeyPrf,
  passkeyProfileProtectionSupported,
} from "@zanvo/zoda/authV3/vault/passkeys";
import { encodeBase64, wipe } from "@zanvo/zoda/lib/bytes";
import { randomBytes, sha256 } from "@zanvo/zoda/platform/crypto";
import { decodeStoredBytes, importWrappingKey } from "../profileEncryption";

const ES256 = -7;

export interface NewPasskey {
  /**
   * The id and salt go into the stored record, and both are needed to derive the same key again.
   * The key itself is handed over only for sealing.
   */
  readonly credentialId: string;
  readonly prfSalt: string;
  readonly wrappingKey: CryptoKey;
}

/** Prompts twice, because many authenticators evaluate the PRF only in an assertion. */
export async function createPasskeyWrappingKey(name: string): Promise<NewPasskey> {
  if (!passkeyProfileProtectionSupported()) {
    throw new Error("Passkeys are not supported by this browser.");
  }
  const salt = randomBytes(32);
  const credential = await navigator.credentials.create({
    publicKey: {
      rp: { name: "Zanvo Zoda" },
      user: { id: randomBytes(32), name, displayName: name },
      challenge: randomBytes(32),
      pubKeyCredParams: [{ type: "public-key", alg: ES256 }],
      authenticatorSelection: { residentKey: "required", userVerification: "required" },
      timeout: 60_000,
      extensions: { prf: { eval: { first: salt } } },
    },
  });
  // The browser may resolve with null instead of rejecting, so the type check covers that as well.
  if (!(credential instanceof PublicKeyCredential)) {
    throw new Error("Passkey creation was cancelled.");
  }
  const credentialId = encodeBase64(new Uint8Array(credential.rawId));
  const prfSalt = encodeBase64(salt);
  // Derives the key the way a later unlock will, from the encoded values. A passkey that yields no
  // PRF output therefore fails here, before any profile is sealed with it.
  return { credentialId, prfSalt, wrappingKey: await getPasskeyWrappingKey(credentialId, prfSalt) };
}

export async function getPasskeyWrappingKey(
  credentialId: string,
  prfSalt: string,
): Promise<CryptoKey> {
  const output = await evaluatePasskeyPrf(
    decodeStoredBytes(credentialId),
    decodeStoredBytes(prfSalt),
  );
  // Without this check a profile could not be given a key that depends on the passkey.
  if (!output) throw new Error("This passkey cannot securely wrap the profile key.");
  try {
    // Hashing gives 32 bytes, the length of an AES-256 key.
    return await importWrappingKey(await sha256(output));
  } finally {
    // Runs on failure too, so the raw output does not stay in memory if the import throws.
    wipe(output);
  }
}
