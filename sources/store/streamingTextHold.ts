/** Limits how often a session's streaming text reaches the store while a stream continues. */
import type { StreamingTextEntry } from "@zanvo/zoda/records/storeSnapshot";

export const STREAMING_TEXT_HOLD_MS = 80;

interface Hold {
  readonly appliedAt: number;
  readonly last: StreamingTextEntry;
  pending?: StreamingTextEntry;
  timer?: ReturnType<typeof setTimeout>;
}

export interface StreamingTextHold {
  /** Writes the entry now, or when the hold ends unless a newer entry replaces it. */
  offer(sessionId: string, entry: StreamingTextEntry): void;
  pending(sessionId: string): StreamingTextEntry | undefined;
  /** Forgets every session that `keep` refuses, so that its waiting entry is never written. */
  retain(keep: (sessionId: string) => boolean): void;
}

export function createStreamingTextHold(
  write: (sessionId: string, entry: StreamingTextEntry) => void,
): StreamingTextHold {
  const holds = new Map<string, Hold>();

  function writeNow(sessionId: string, entry: StreamingTextEntry): void {
    holds.set(sessionId, { appliedAt: Date.now(), last: entry });
    write(sessionId, entry);
  }

  return {
    offer(sessionId, entry) {
      const hold = holds.get(sessionId);
      const remaining = hold ? STREAMING_TEXT_HOLD_MS - (Date.now() - hold.appliedAt) : 0;
      if (!hold || remaining <= 0 || !continuesStream(hold.last, entry)) {
        clearTimeout(hold?.timer);
        writeNow(sessionId, entry);
        return;
      }
      hold.pending = entry;
      // The cap matters when the clock was set back since the last write.
      hold.timer ??= setTimeout(
        () => writeNow(sessionId, hold.pending ?? entry),
        Math.min(remaining, STREAMING_TEXT_HOLD_MS),
      );
    },
    pending: (sessionId) => holds.get(sessionId)?.pending,
    retain(keep) {
      for (const [sessionId, hold] of holds) {
        if (keep(sessionId)) continue;
        clearTimeout(hold.timer);
        holds.delete(sessionId);
      }
    },
  };
}

function continuesStream(last: StreamingTextEntry, entry: StreamingTextEntry): boolean {
  return (
    entry.text !== "" &&
    entry.turn === last.turn &&
    entry.thinking === last.thinking &&
    entry.model === last.model &&
    entry.providerId === last.providerId
  );
}
