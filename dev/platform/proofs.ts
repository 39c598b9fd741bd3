import { createHash, createPublicKey, verify } from "node:crypto";
import { isRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";

/** How far a client's clock may be off. */
const CLOCK_TOLERANCE_MS = 60_000;

/**
 * Verifies client signatures with Node's own crypto, so that a client bug cannot hide behind the
 * same bug here. Each proof is accepted only once.
 */
export interface ProofChecker {
  /** Returns why the request's DPoP proof is invalid, or null if it is valid. */
  refuseDpopProof(request: Request, publicKey: string, accessToken: string | null): string | null;
  /**
   * Returns why the statement is invalid, or null. Without a timestamp, only the signature is
   * checked.
   */
  refuseStatement(statement: SignedStatement): string | null;
}

export interface SignedStatement {
  readonly lines: readonly (string | number)[];
  /** Standard base64, like the key. */
  readonly signature: string;
  readonly publicKey: string;
  readonly timestampMs?: number;
}

export function createProofChecker(): ProofChecker {
  const accepted = new Set<string>();

  /**
   * Entries could expire after the clock tolerance, but this server never runs long enough to need
   * that.
   */
  function isReplay(proof: string): boolean {
    if (accepted.has(proof)) return true;
    accepted.add(proof);
    return false;
  }

  return {
    refuseDpopProof(request, publicKey, accessToken) {
      const [header, payload, signature, ...rest] = (request.headers.get("DPoP") ?? "").split(".");
      if (!header || !payload || !signature || rest.length > 0) return "no proof of possession";
      const { typ, alg, jwk } = decodeJson(header);
      const key = isRecord(jwk) ? jwk : {};
      if (typ !== "dpop+jwt" || alg !== "EdDSA") return "another kind of proof";
      if (key.kty !== "OKP" || key.crv !== "Ed25519" || key.x !== toBase64Url(publicKey)) {
        return "a proof of another key";
      }
      if (!isSigned(`${header}.${payload}`, Buffer.from(signature, "base64url"), publicKey)) {
        return "a proof with a wrong signature";
      }
      const { jti, htm, htu, iat, ath } = decodeJson(payload);
      if (htm !== request.method) return "a proof for another method";
      if (htu !== request.url.replace(/[?#].*$/, "")) return "a proof for another address";
      if (typeof iat !== "number" || !isCurrent(iat * 1000)) return "a proof of another time";
      const tokenHash = accessToken
        ? createHash("sha256").update(accessToken).digest("base64url")
        : undefined;
      if (ath !== tokenHash) return "a proof for another access token";
      if (typeof jti !== "string" || jti.length < 16) return "a proof without an id of its own";
      return isReplay(jti) ? "a proof that was used before" : null;
    },

    refuseStatement({ lines, signature, publicKey, timestampMs }) {
      if (!isSigned(lines.join("\n"), Buffer.from(signature, "base64"), publicKey)) {
        return "a wrong signature";
      }
      if (timestampMs !== undefined && !isCurrent(timestampMs))
        return "a statement of another time";
      return isReplay(signature) ? "a statement that was used before" : null;
    },
  };
}

function isCurrent(timeMs: number): boolean {
  return Math.abs(Date.now() - timeMs) <= CLOCK_TOLERANCE_MS;
}

function isSigned(text: string, signature: Buffer, publicKey: string): boolean {
  try {
    const jwk = { kty: "OKP", crv: "Ed25519", x: toBase64Url(publicKey) };
    return verify(null, Buffer.from(text), createPublicKey({ key: jwk, format: "jwk" }), signature);
  } catch {
    return false;
  }
}

function toBase64Url(standardBase64: string): string {
  return Buffer.from(standardBase64, "base64").toString("base64url");
}

function decodeJson(part: string): UnknownRecord {
  const value = parseJson(Buffer.from(part, "base64url").toString());
  return isRecord(value) ? value : {};
}
