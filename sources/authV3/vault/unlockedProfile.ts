import { encodeBase64Url, wipe } from "@zanvo/zoda/lib/bytes";
import type { AccountProfileHeader, AccountProfileSecrets } from "./profileRecords";

/**
 * An unlocked profile. All callers share this one object, so closing it revokes the secrets for all
 * of them at once.
 */
export class UnlockedAccountProfile {
  closed = false;

  constructor(
    readonly header: AccountProfileHeader,
    readonly secrets: AccountProfileSecrets,
    readonly unlockKey: Uint8Array,
  ) {}

  assertOpen(): void {
    if (this.closed) throw new Error("Account profile is locked.");
  }

  close(): void {
    if (this.closed) return;
    this.closed = true;
    wipe(this.unlockKey);
    for (const name of Object.keys(this.secrets)) Reflect.set(this.secrets, name, "");
    this.secrets.transportTickets = {};
  }

  /**
   * Exports the unlock key, which lets the vault read and re-encrypt the secrets even after this
   * object is closed.
   */
  exportSessionKey(): string {
    this.assertOpen();
    return encodeBase64Url(this.unlockKey);
  }
}
