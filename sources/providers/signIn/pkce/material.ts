/** The random values of one PKCE sign-in (RFC 7636, method S256). They are never stored or logged. */
import { encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { ProviderAuthorizationError } from "../authorizationError";

export interface PkceCrypto {
  /**
   * May answer directly or through a promise; the caller awaits either.
   */
  randomBytes(count: number): Uint8Array | Promise<Uint8Array>;
  /** The unpadded base64url SHA-256 digest of the text's UTF-8 bytes. */
  sha256Base64Url(text: string): Promise<string>;
}

/**
 * The state and challenge go out with the authorization address, while the verifier is held back
 * until the code is exchanged, which proves that both requests come from the same party.
 */
export interface PkceAuthorizationMaterial {
  readonly state: string;
  readonly verifier: string;
  readonly challenge: string;
}

const PKCE_UNAVAILABLE = "Secure PKCE is unavailable for provider sign-in.";
/**
 * The allowed byte counts map onto this range: 32 bytes encode to 43 characters and 96 bytes to
 * 128.
 */
const VERIFIER = /^[\w-]{43,128}$/;
/**
 * 32 bytes are 256 bits; at 6 bits a character that takes 43 characters without padding. It fits
 * both a SHA-256 digest and a default state.
 */
const BASE64URL_OF_32_BYTES = /^[\w-]{43}$/;

export function isAuthorizationState(text: string): boolean {
  return BASE64URL_OF_32_BYTES.test(text);
}

/**
 * The default of 24 bytes gives 32 characters, so this value does not pass as an authorization
 * state, which needs 43.
 */
export async function createAuthorizationNonce(
  crypto: PkceCrypto,
  byteCount = 24,
): Promise<string> {
  if (!isWithin(byteCount, 16, 64))
    throw unsupported("The authorization nonce configuration is invalid.");
  return randomText(crypto, byteCount);
}

export async function createPkceVerifier(
  crypto: PkceCrypto,
  { verifierBytes = 48 }: { readonly verifierBytes?: number } = {},
): Promise<Omit<PkceAuthorizationMaterial, "state">> {
  if (!isWithin(verifierBytes, 32, 96))
    throw unsupported("The PKCE verifier configuration is invalid.");
  const verifier = await randomText(crypto, verifierBytes);
  const challenge = await crypto.sha256Base64Url(verifier);
  // Checks what the supplied crypto actually produced. A padded digest, for example, has 44
  // characters ending in "=" and is refused here rather than by the provider.
  if (!VERIFIER.test(verifier) || !BASE64URL_OF_32_BYTES.test(challenge))
    throw unsupported(PKCE_UNAVAILABLE);
  return { verifier, challenge };
}

export async function createPkceAuthorizationMaterial(
  crypto: PkceCrypto,
  {
    stateBytes = 32,
    verifierBytes = 48,
  }: { readonly stateBytes?: number; readonly verifierBytes?: number } = {},
): Promise<PkceAuthorizationMaterial> {
  if (!isWithin(stateBytes, 16, 128) || !isWithin(verifierBytes, 32, 96)) {
    throw unsupported("The authorization cryptography configuration is invalid.");
  }
  // The state and verifier are drawn separately, so the state, which appears in addresses, reveals
  // nothing about the verifier.
  const [state, proof] = await Promise.all([
    randomText(crypto, stateBytes),
    createPkceVerifier(crypto, { verifierBytes }),
  ]);
  // The callback page applies the same test to the state in its path, so one that it would refuse
  // fails before the user is sent anywhere.
  if (!isAuthorizationState(state)) throw unsupported(PKCE_UNAVAILABLE);
  return { state, ...proof };
}

async function randomText(crypto: PkceCrypto, byteCount: number): Promise<string> {
  const bytes = await crypto.randomBytes(byteCount);
  // A source that returns too few bytes would weaken the value unnoticed, so any other length is
  // an error.
  if (bytes.length !== byteCount)
    throw unsupported("Secure random bytes are unavailable for provider sign-in.");
  return encodeBase64Url(bytes);
}

/**
 * Both bounds are included. The integer test also rules out NaN, infinity and fractions.
 */
function isWithin(count: number, minimum: number, maximum: number): boolean {
  return Number.isInteger(count) && count >= minimum && count <= maximum;
}

function unsupported(message: string): ProviderAuthorizationError {
  return new ProviderAuthorizationError("unsupported", message);
}
