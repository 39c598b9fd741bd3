import { randomBytes } from "node:crypto";
import type { Encryption } from "@zanvo/sync";

/** Encrypts the record under a fresh data key and wraps that key for the account. Both in base64. */
export async function sealUnderNewKey(
  account: Encryption,
  record: object,
): Promise<{ readonly wrappedKey: string; readonly ciphertext: string }> {
  const dataKey = new Uint8Array(randomBytes(32));
  const [sealed = []] = await (await account.openEncryption(dataKey)).encrypt([record]);
  return {
    wrappedKey: Buffer.from(await account.encryptEncryptionKey(dataKey)).toString("base64"),
    ciphertext: Buffer.from(sealed).toString("base64"),
  };
}
