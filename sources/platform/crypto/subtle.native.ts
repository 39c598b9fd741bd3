/*
 * Provides the phone's Web Crypto object and a promise around the library's callback-style
 * Argon2id.
 */
import { argon2, subtle as quickSubtle } from "react-native-quick-crypto";
import type { PasswordHash } from "./subtle.web";

export type { PasswordHash };

export const subtle = quickSubtle as unknown as SubtleCrypto;

/** Runs off the JavaScript thread: hashing with 64 MiB would freeze the UI. */
export function argon2id(hash: PasswordHash): Promise<Uint8Array> {
  return new Promise((resolve, reject) => {
    // Memory goes in as kibibytes, unconverted, so 65536 means 64 MiB; the web form multiplies by
    // 1024 instead. Version 0x13 is Argon2 1.3.
    argon2(
      "argon2id",
      {
        message: hash.password,
        nonce: hash.salt,
        parallelism: 1,
        tagLength: hash.length,
        memory: hash.memoryKibibytes,
        passes: hash.passes,
        version: 0x13,
      },
      (error, result) => (error ? reject(error) : resolve(new Uint8Array(result))),
    );
  });
}
