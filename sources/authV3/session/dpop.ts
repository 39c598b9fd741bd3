import { encodeBase64Url, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import {
  cryptoReady,
  randomBytes,
  sha256,
  sign,
  signingKeyPair,
} from "@zanvo/zoda/platform/crypto";

/**
 * Creates a proof of possession (DPoP, RFC 9449). It shows the server that this request comes from
 * the holder of the profile's key, so a stolen access token alone is useless. Every request needs a
 * new proof. The caller keeps ownership of the seed.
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

/** Hashes a copy, so that the caller may wipe its bytes while the digest is pending. */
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
