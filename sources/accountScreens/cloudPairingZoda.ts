import { messageOf } from "@zanvo/zoda/lib/messageOf";

/** Whether this claim failure means that the typed pairing code can never succeed. */
export function shouldClearCloudPairingZoda(failure: unknown): boolean {
  return /\b(?:expired|not found|invalid payload|does not match)\b/i.test(messageOf(failure));
}
