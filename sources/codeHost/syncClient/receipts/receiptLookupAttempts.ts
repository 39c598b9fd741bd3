/*
 * Limits how often a marker row that is not there may be asked for. One call to claim both decides
 * and records: it drops the entries of other accounts, checks the count and the wait for the given
 * kind, then makes the entry the newest and trims the map. The outcome of a lookup is not reported
 * back, so a failed one uses up an attempt too.
 */
import { type RequestIdentity, sameAccount } from "@zanvo/zoda/records/ownerScope";

export const ZODA_TURN_RECEIPT_RETRY_MS = 30_000;
export const MAX_ZODA_TURN_RECEIPT_LOOKUPS_PER_INPUT = 3;
export const MAX_ZODA_TURN_RECEIPT_LOOKUP_FRONTIERS_PER_SESSION = 2;
/** As many as the transcript cache keeps transcripts. */
export const MAX_ZODA_TURN_RECEIPT_LOOKUP_SCOPES = 8;

export type MarkerKind = "start" | "terminal";

interface LookupTarget extends RequestIdentity {
  readonly sessionId: string;
  readonly acceptedMessageId: string;
}

type ZodaTurnReceiptLookupAttempt = LookupTarget &
  Record<MarkerKind, { readonly at: number; readonly count: number } | null>;

/** Rations the lookups of missing marker rows, which may never appear. */
export class ReceiptLookupAttempts {
  /** Ordered from the least to the most recently used. */
  private readonly attempts = new Map<string, ZodaTurnReceiptLookupAttempt>();

  /** Records a lookup and returns true, or returns false when none is due. */
  claim(target: LookupTarget, kind: MarkerKind): boolean {
    const { serverUrl, accountId, sessionId, acceptedMessageId } = target;
    this.keepNewest(0, (other) => !sameAccount(other, target));

    const key = [serverUrl, accountId, sessionId, acceptedMessageId].join("\0");
    const attempt = this.attempts.get(key) ?? { ...target, start: null, terminal: null };
    const previous = attempt[kind];
    const now = Date.now();
    if (previous && previous.count >= MAX_ZODA_TURN_RECEIPT_LOOKUPS_PER_INPUT) return false;
    // A claim 29,999 ms after the last one is refused; one at 30,000 ms passes.
    if (previous && now - previous.at < ZODA_TURN_RECEIPT_RETRY_MS) return false;

    attempt[kind] = { at: now, count: (previous?.count ?? 0) + 1 };
    // Setting an existing key would keep its old place in the Map, so the entry is deleted first
    // to become the newest.
    this.attempts.delete(key);
    this.attempts.set(key, attempt);
    this.keepNewest(
      MAX_ZODA_TURN_RECEIPT_LOOKUP_FRONTIERS_PER_SESSION,
      (other) => other.sessionId === sessionId,
    );
    this.keepNewest(MAX_ZODA_TURN_RECEIPT_LOOKUP_SCOPES, () => true);
    return true;
  }

  forgetSession(sessionId: string): void {
    this.keepNewest(0, (attempt) => attempt.sessionId === sessionId);
  }

  clear(): void {
    this.attempts.clear();
  }

  /**
   * Deletes the matching entries beyond the newest count, so a count of 0 deletes every match.
   */
  private keepNewest(count: number, matches: (attempt: LookupTarget) => boolean): void {
    const newestFirst = [...this.attempts].filter(([, attempt]) => matches(attempt)).reverse();
    for (const [key] of newestFirst.slice(count)) this.attempts.delete(key);
  }
}
