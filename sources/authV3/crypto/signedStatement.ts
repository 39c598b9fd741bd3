import { encodeBase64, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { sign } from "@zanvo/zoda/platform/crypto";

/** This client's product id on account servers. A device signs it when opening a session. */
export const PRODUCT = "zanvo-code";

/**
 * Signs the lines, joined by newlines, with Ed25519 and returns standard base64. Each line must
 * match the value in the request exactly.
 */
export function signStatement(privateKey: Uint8Array, lines: readonly (string | number)[]): string {
  const signature = sign(encodeUtf8(lines.join("\n")), privateKey);
  const text = encodeBase64(signature);
  wipe(signature);
  return text;
}
