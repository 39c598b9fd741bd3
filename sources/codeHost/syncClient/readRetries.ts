import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { asRecord } from "@zanvo/zoda/lib/records";
import { type ReadContext, sameReadContext } from "./readContext";
import { logStandaloneSyncDebug } from "./syncDebug";

const RETRY_DELAYS_MS = [2000, 5000, 15_000, 30_000, 60_000];

interface Retry {
  readonly failures: number;
  readonly timer?: ReturnType<typeof setTimeout>;
}

/**
 * Repeats failed reads a few times, and writes that can safely be repeated. A read often follows an event,
 * and if it fails, no other event may come to cause the next one.
 */
export class ReadRetries {
  private readonly retries = new Map<string, Retry>();
  private clears = 0;

  constructor(private readonly captureReadContext: () => ReadContext) {}

  /** The caller gets the outcome of this one read. After a failure, `repeat` runs in the background. */
  async run<Result>(
    subject: string,
    read: () => Promise<Result>,
    repeat: () => Promise<unknown>,
  ): Promise<Result> {
    const { clears } = this;
    const context = this.captureReadContext();
    const before = this.retries.get(subject);
    try {
      const result = await read();
      // A later read may have failed since, and this one cannot know what that would have brought.
      if (this.retries.get(subject) === before) this.forget(subject);
      return result;
    } catch (error) {
      const isWanted = clears === this.clears && this.isCurrent(context);
      if (isWanted) this.schedule(subject, error, repeat);
      throw error;
    }
  }

  schedule(subject: string, error: unknown, repeat: () => Promise<unknown>): void {
    const { failures = 0, timer: earlier } = this.retries.get(subject) ?? {};
    clearTimeout(earlier);
    const context = this.captureReadContext();
    const repeatAsOwner = (): void => {
      if (!this.isCurrent(context)) return;
      repeat().catch((failure: unknown) =>
        logStandaloneSyncDebug("repeated read failed", { subject, error: messageOf(failure) }),
      );
    };
    const wait = isFinalRefusal(error) ? undefined : RETRY_DELAYS_MS[failures];
    const timer = wait === undefined ? undefined : setTimeout(repeatAsOwner, wait);
    this.retries.set(subject, { failures: failures + 1, timer });
  }

  /** The next failure starts again with the shortest delay. */
  forget(subject: string): void {
    clearTimeout(this.retries.get(subject)?.timer);
    this.retries.delete(subject);
  }

  /** Reads that are still running are not repeated either. */
  clear(): void {
    this.clears += 1;
    for (const subject of this.retries.keys()) this.forget(subject);
  }

  private isCurrent(context: ReadContext): boolean {
    return sameReadContext(context, this.captureReadContext());
  }
}

function isFinalRefusal(error: unknown): boolean {
  const { status } = asRecord(error);
  return typeof status === "number" && status < 500 && status !== 408 && status !== 429;
}
