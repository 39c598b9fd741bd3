/** What the sync client uses of an account's encryption, so that a host can supply another one. */
import type {
  Encryption as AccountEncryption,
  SessionEncryption as AccountSessionEncryption,
} from "@zanvo/sync";

export type SessionEncryption = Pick<
  AccountSessionEncryption,
  | "decryptAgentState"
  | "decryptMessages"
  | "decryptMetadata"
  | "decryptRaw"
  | "encryptMetadata"
  | "encryptRawRecord"
>;

export interface Encryption
  extends Pick<
      AccountEncryption,
      "createConversationForkEncryption" | "decryptAccountRaw" | "decryptEncryptionKey"
    >,
    Partial<Pick<AccountEncryption, "forgetSession" | "openEncryption">> {
  initializeSessions(dataKeys: ReadonlyMap<string, Uint8Array>): Promise<void>;
  getSessionEncryption(sessionId: string): SessionEncryption | null;
}
