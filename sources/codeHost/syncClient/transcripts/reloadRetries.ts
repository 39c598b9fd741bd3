import { asRecord } from "@zanvo/zoda/lib/records";

const RETRY_DELAYS_MS = [2000, 5000, 15_000, 30_000, 60_000];

interface Retry {
  readonly failures: number;
  readonly timer?: ReturnType<typeof setTimeout>;
}

/**
 * Repeats a failed reload a few times. When the reload was for a turn's last row, no later event
 * would fetch that row.
 */
export class ReloadRetries {
  private readonly retries = new Map<string, Retry>();

  schedule(sessionId: string, error: unknown, reload: () => void): void {
    const { failures = 0, timer: earlier } = this.retries.get(sessionId) ?? {};
    clearTimeout(earlier);
    const wait = isFinalRefusal(error) ? undefined : RETRY_DELAYS_MS[failures];
    const timer = wait === undefined ? undefined : setTimeout(reload, wait);
    this.retries.set(sessionId, { failures: failures + 1, timer });
  }

  /** The next failure starts again with the shortest delay. */
  forget(sessionId: string): void {
    clearTimeout(this.retries.get(sessionId)?.timer);
    this.retries.delete(sessionId);
  }

  clear(): void {
    for (const sessionId of this.retries.keys()) this.forget(sessionId);
  }
}

function isFinalRefusal(error: unknown): boolean {
  const { status } = asRecord(error);
  return typeof status === "number" && status < 500 && status !== 408 && status !== 429;
}
