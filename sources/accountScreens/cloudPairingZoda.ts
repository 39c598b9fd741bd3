import { messageOf } from "@zanvo/zoda/lib/messageOf";

/** The typed code is of no more use after this failure of its claim. */
export function shouldClearCloudPairingZoda(failure: unknown): boolean {
  return /\b(?:expired|not found|invalid payload|does not match)\b/i.test(messageOf(failure));
}
