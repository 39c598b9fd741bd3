import { encodeBase64, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { sign } from "@zanvo/zoda/platform/crypto";

/** How account servers know this client. Part of what a device signs for a new session. */
export const PRODUCT = "zanvo-code";

/** Each line in the form in which the request carries it. Ed25519, standard base64. */
export function signStatement(privateKey: Uint8Array, lines: readonly (string | number)[]): string {
  const signature = sign(encodeUtf8(lines.join("\n")), privateKey);
  const text = encodeBase64(signature);
  wipe(signature);
  return text;
}
