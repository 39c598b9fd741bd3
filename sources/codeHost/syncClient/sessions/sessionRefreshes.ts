import type { Session } from "@zanvo/zoda/records/session";
import { type ReadContext, sameReadContext } from "../readContext";

type Refresh = Promise<Session | null>;

interface Entry {
  readonly context: ReadContext;
  readonly running: Refresh;
  queued?: Refresh;
}

/**
 * One running refresh per session. Callers that arrive meanwhile need newer data than it will bring,
 * so they share one more refresh after it.
 */
export class SessionRefreshes {
  private readonly entries = new Map<string, Entry>();

  run(sessionId: string, context: ReadContext, refresh: () => Refresh): Refresh {
    const entry = this.entries.get(sessionId);
    if (!entry || !sameReadContext(entry.context, context)) {
      return this.begin(sessionId, context, refresh);
    }
    const followUp = async (): Refresh =>
      this.entries.get(sessionId) === entry ? this.begin(sessionId, context, refresh) : null;
    entry.queued ??= entry.running.then(followUp, followUp);
    return entry.queued;
  }

  /** Queued refreshes resolve to null without running. */
  clear(): void {
    this.entries.clear();
  }

  private begin(sessionId: string, context: ReadContext, refresh: () => Refresh): Refresh {
    const entry: Entry = {
      context,
      running: refresh().finally(() => {
        if (!entry.queued && this.entries.get(sessionId) === entry) this.entries.delete(sessionId);
      }),
    };
    this.entries.set(sessionId, entry);
    return entry.running;
  }
}
