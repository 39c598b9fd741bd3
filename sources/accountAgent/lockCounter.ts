/**
 * Counts, across all windows, the locks that the person asked for. A hung worker reports no lock, so
 * this is how a window that is about to reopen the account in a new worker learns that it must not.
 */
import { readStoredText, writeStoredText } from "@zanvo/zoda/platform/webStorage";

const STORAGE_KEY = "zanvo-account-lock-count:v1";

export function readDeliberateLockCount(): number {
  return Number(readStoredText("local", STORAGE_KEY)) || 0;
}

export function countDeliberateLock(): void {
  writeStoredText("local", STORAGE_KEY, String(readDeliberateLockCount() + 1));
}
