/** The encrypted notifications that a machine sends to the account's clients through the hub. */
import type { Encryption, SessionEncryption } from "@zanvo/sync";
import type { ControlEvent } from "../controlHub";
import { sealUnderNewKey } from "../machine/recordSealing";
import type { StoredSession } from "../sessions/storedSession";

export interface NotificationRecord {
  /** Clients deliver an id once, so a copy in the transcript must carry the same one. */
  readonly id: string;
  readonly category: string;
  readonly title: string;
  readonly body?: string;
  readonly requestId?: string;
  readonly deepLink?: string;
}

export async function relaySessionNotification(
  session: StoredSession,
  encryption: SessionEncryption,
  record: NotificationRecord,
): Promise<void> {
  session.relay("notification", { c: await encryption.encryptRaw(record) });
}

/** The record gets a key of its own, which travels beside it, wrapped for the account. */
export async function accountNotificationEvent(
  account: Encryption,
  record: NotificationRecord,
): Promise<ControlEvent> {
  const { wrappedKey: k, ciphertext: c } = await sealUnderNewKey(account, record);
  return { type: "notification", payload: { type: "notification", scope: "account", k, c } };
}
