import { encodeBase64Url, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import {
  cryptoReady,
  randomBytes,
  sha256,
  sign,
  signingKeyPair,
} from "@zanvo/zoda/platform/crypto";

/**
 * A proof of possession (DPoP, RFC 9449): it tells the server that this one request comes from the
 * holder of the profile's key, so that a stolen access token alone is worth nothing. Every request
 * needs a fresh one. The seed stays the caller's.
 */
export async function createDpopProof(
  method: string,
  url: string,
  accessToken: string | null | undefined,
  signingSeed: Uint8Array,
): Promise<string> {
  if (signingSeed.length !== 32) throw new Error("DPoP signing seed must contain 32 bytes.");
  await cryptoReady();
  const target = new URL(url);
  target.search = "";
  target.hash = "";
  const tokenHash = accessToken
    ? { ath: encodeBase64Url(await sha256Bytes(encodeUtf8(accessToken))) }
    : {};

  const { publicKey, privateKey } = signingKeyPair(signingSeed);
  try {
    const header = {
      typ: "dpop+jwt",
      alg: "EdDSA",
      jwk: { kty: "OKP", crv: "Ed25519", x: encodeBase64Url(publicKey) },
    };
    const payload = {
      jti: encodeBase64Url(randomBytes(24)),
      htm: method.trim().toUpperCase(),
      htu: target.href,
      iat: Math.floor(Date.now() / 1000),
      ...tokenHash,
    };
    const signed = `${encodeJson(header)}.${encodeJson(payload)}`;
    return `${signed}.${encodeBase64Url(sign(encodeUtf8(signed), privateKey))}`;
  } finally {
    wipe(privateKey);
  }
}

/** Digests a copy, so that the caller may wipe its own bytes while the digest still runs. */
export async function sha256Bytes(message: Uint8Array): Promise<Uint8Array> {
  const copy = Uint8Array.from(message);
  try {
    return await sha256(copy);
  } finally {
    wipe(copy);
  }
}

function encodeJson(value: object): string {
  return encodeBase64Url(encodeUtf8(JSON.stringify(value)));
}
