import { messageOf } from "@zanvo/zoda/lib/messageOf";

const PAIRING_CODE_LENGTH = 10;

/** Whether this claim failure means that the typed pairing code can never succeed. */
export function shouldClearCloudPairingZoda(failure: unknown): boolean {
  return /\b(?:expired|not found|invalid payload|does not match)\b/i.test(messageOf(failure));
}

/** Normalizes typed or pasted text for a pairing code field. */
export function normalizePairingCode(typed: string): string {
  return typed
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, "")
    .slice(0, PAIRING_CODE_LENGTH);
}
