import { decodeAnyBase64, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { keyedHash, randomBytes } from "@zanvo/zoda/platform/crypto";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { PROFILE_PASSKEY_TAG } from "../crypto/contextTags";

export interface ProfilePasskey {
  readonly credentialId: string;
  readonly prfSalt: string;
}

/**
 * Whether a passkey can protect a new profile here. The phone can unlock such profiles but not
 * create them.
 */
export function passkeyProfileProtectionSupported(): boolean {
  if (clientTarget() === "phone" || typeof PublicKeyCredential !== "function") return false;
  const service = globalThis.navigator?.credentials;
  return typeof service?.create === "function" && typeof service.get === "function";
}

export async function createPasskey(_profileId: string): Promise<ProfilePasskey> {
  throw new Error("Passkeys are not supported by this browser.");
}

/**
 * Prompts for the passkey and derives the wrapping key from its PRF output, which only that
 * authenticator can reproduce.
 */
export async function getPasskeyWrappingKey(
  credentialId: string,
  prfSalt: string,
): Promise<Uint8Array> {
  const id = decodeAnyBase64(credentialId);
  const salt = decodeAnyBase64(prfSalt);
  if (!id || !salt) throw new Error("Account profile unlock failed.");
  const output = await evaluatePasskeyPrf(id, salt);
  if (!output) throw new Error("The passkey did not return its profile-unlock key.");
  try {
    return keyedHash(output, encodeUtf8(PROFILE_PASSKEY_TAG));
  } finally {
    wipe(output);
  }
}

/** Prompts for the passkey and returns its PRF output, or null when the authenticator has no PRF. */
export async function evaluatePasskeyPrf(
  credentialId: Uint8Array<ArrayBuffer>,
  salt: Uint8Array<ArrayBuffer>,
): Promise<Uint8Array | null> {
  const assertion = await globalThis.navigator?.credentials?.get({
    publicKey: {
      challenge: randomBytes(32),
      allowCredentials: [{ type: "public-key", id: credentialId }],
      userVerification: "required",
      timeout: 60_000,
      extensions: { prf: { eval: { first: salt } } },
    },
  });
  if (!assertion) throw new Error("Passkey unlock was cancelled.");
  const { prf } = (assertion as PublicKeyCredential).getClientExtensionResults();
  return prf?.results?.first ? new Uint8Array(prf.results.first as ArrayBuffer) : null;
}
