import type { DecryptedSessionMessage } from "@zanvo/sync";
import {
  findUndeliveredMessages,
  sameUndelivered,
} from "@zanvo/zoda/projection/turns/undeliveredMessages";
import type { SyncClientCore } from "../clientCore";
import type { ReadContext } from "../readContext";
import type { ZodaTurnReceipt } from "../receipts/receiptRows";
import type { TurnReceipts } from "../receipts/turnReceipts";
import type { TurnLiveness } from "./turnLiveness";

export const MAX_RETAINED_TRANSCRIPT_SESSIONS = 8;

/** What is kept of a loaded transcript, so that a reload reads only newer rows. */
export interface MessageHydration {
  /** The highest seq read from a page; a marker row from an exact lookup may lie above it. */
  readonly maxSeq: number;
  readonly decryptedMessages: readonly DecryptedSessionMessage[];
  readonly zodaTurnReceipts: readonly ZodaTurnReceipt[];
  /** The latest time that any message or row has had; 0 when there is none. */
  readonly latestMessageAt: number;
}

export interface RunningLoad {
  readonly sessionId: string;
  readonly context: ReadContext;
  /** The time in the order of news: the load cannot know what has been told since. */
  readonly startedAt: number;
  /** Releases the requests that waited so that this first load could go before them. */
  endForegroundLoad(): void;
  /** Settles with the load itself, not with its follow-up. */
  readonly settled: Promise<void>;
  /** The transcript was dropped during the load, so what the load has read is of no use. */
  invalidated: boolean;
  pendingForceReload: boolean;
}

export type CancelReason =
  "account-epoch-changed" | "owner-scope-changed" | "hydration-generation-changed";

/** Holds what the loader knows between loads, and decides which transcripts stay in memory. */
export class TranscriptCache {
  readonly loadingMessages = new Map<string, RunningLoad>();
  /** Forced reloads that wait out their gap. One that is removed here does not run. */
  readonly followUps = new Map<string, Promise<void>>();
  /** Sessions to load at the loader's next flush. */
  readonly pendingMessageLoads = new Set<string>();
  readonly visibleTranscriptSessions = new Set<string>();
  /** Ordered from the least to the most recently used. */
  private readonly messageHydrations = new Map<string, MessageHydration>();

  constructor(
    private readonly core: SyncClientCore,
    private readonly liveness: TurnLiveness,
    private readonly receipts: TurnReceipts,
  ) {}

  hydration(sessionId: string): MessageHydration | undefined {
    return this.messageHydrations.get(sessionId);
  }

  setHydration(sessionId: string, hydration: MessageHydration): void {
    this.messageHydrations.set(sessionId, hydration);
  }

  /** Not the store's `isLoaded`, which an optimistic message alone sets. */
  isLoaded(sessionId: string): boolean {
    return this.messageHydrations.has(sessionId);
  }

  /** Loaded, and not dropped from the store by one of its other writers since. */
  isInStore(sessionId: string): boolean {
    return (
      this.isLoaded(sessionId) && this.core.state.sessionMessages.get(sessionId)?.isLoaded === true
    );
  }

  /** Whether a loaded transcript lacks rows that the server has, or a visible one is not even loading. */
  lagsBehind(sessionId: string, newestSeq: number): boolean {
    const hydration = this.hydration(sessionId);
    if (hydration) {
      const entry = this.core.state.sessionMessages.get(sessionId);
      return entry?.loadState.status === "error" || hydration.maxSeq < newestSeq;
    }
    const isLoading = this.loadingMessages.get(sessionId)?.invalidated === false;
    return this.visibleTranscriptSessions.has(sessionId) && !isLoading;
  }

  /** The sessions whose transcripts are loaded, loading or waiting to load. */
  knownSessions(): Set<string> {
    return new Set([
      ...this.messageHydrations.keys(),
      ...this.loadingMessages.keys(),
      ...this.followUps.keys(),
      ...this.pendingMessageLoads,
    ]);
  }

  markSessionVisible(sessionId: string): void {
    this.visibleTranscriptSessions.add(sessionId);
  }

  /** True when the transcript stays cached, false when it was released. */
  leaveSession(sessionId: string): boolean {
    this.visibleTranscriptSessions.delete(sessionId);
    const staysCached = this.isInStore(sessionId);
    if (staysCached) this.touchTranscriptCache(sessionId);
    else this.releaseSession(sessionId);
    return staysCached;
  }

  releaseSession(sessionId: string): void {
    this.invalidateTranscriptCache(sessionId, true);
  }

  /** Without `unload` the store keeps the transcript on screen until a reload replaces it. */
  invalidateTranscriptCache(sessionId: string, unload: boolean): void {
    const load = this.loadingMessages.get(sessionId);
    if (load) abandon(load);
    this.messageHydrations.delete(sessionId);
    this.followUps.delete(sessionId);
    this.core.readRetries.forget(transcriptSubject(sessionId));
    this.pendingMessageLoads.delete(sessionId);
    this.liveness.stopWatch(sessionId);
    this.receipts.zodaTurnReceiptLookupAttempts.forgetSession(sessionId);
    if (unload) this.core.state.unloadSessionMessages(sessionId);
  }

  /** Drops what was loaded under another owner, and queues the listed sessions to load again. */
  handOverTranscripts(listed: ReadonlySet<string>): void {
    for (const sessionId of this.knownSessions()) {
      this.invalidateTranscriptCache(sessionId, false);
      if (listed.has(sessionId)) this.pendingMessageLoads.add(sessionId);
    }
  }

  messageHydrationCancelReason(load: RunningLoad): CancelReason | null {
    if (!this.core.isCurrentAccountEpoch(load.context.epoch)) return "account-epoch-changed";
    if (!this.core.isCurrentReadContext(load.context)) return "owner-scope-changed";
    return load.invalidated ? "hydration-generation-changed" : null;
  }

  /** Makes a loaded transcript the most recently used one, and evicts others beyond the limit. */
  touchTranscriptCache(sessionId: string): void {
    const hydration = this.hydration(sessionId);
    if (!hydration) return;
    this.messageHydrations.delete(sessionId);
    this.messageHydrations.set(sessionId, hydration);
    this.evictOldTranscriptCaches(sessionId);
  }

  /** Only an inactive session can have undelivered messages; an active one can only lose them. */
  refreshUndelivered(sessionId: string): void {
    const session = this.core.session(sessionId);
    const hydration = this.hydration(sessionId);
    if (!session || !hydration || (session.active && !session.undelivered)) return;
    const undelivered = findUndeliveredMessages(hydration.decryptedMessages, {
      inertPrefixSeq: session.copiedHistoryFence ?? 0,
    });
    if (sameUndelivered(undelivered, session.undelivered ?? null)) return;
    this.core.applySessionUpdates([{ id: sessionId, undelivered }]);
  }

  /** Keeps the visible set: the screens that show those sessions are still mounted. */
  reset(): void {
    for (const load of this.loadingMessages.values()) abandon(load);
    this.loadingMessages.clear();
    this.followUps.clear();
    this.pendingMessageLoads.clear();
    this.messageHydrations.clear();
  }

  private evictOldTranscriptCaches(currentSessionId: string): void {
    for (const sessionId of this.messageHydrations.keys()) {
      if (this.messageHydrations.size <= MAX_RETAINED_TRANSCRIPT_SESSIONS) return;
      const isInUse =
        sessionId === currentSessionId ||
        this.loadingMessages.has(sessionId) ||
        this.visibleTranscriptSessions.has(sessionId);
      if (!isInUse && !this.core.session(sessionId)?.thinking) this.releaseSession(sessionId);
    }
  }
}

/** The name under which `readRetries` repeats the reads of a session's transcript. */
export function transcriptSubject(sessionId: string): string {
  return `transcript ${sessionId}`;
}

function abandon(load: RunningLoad): void {
  load.endForegroundLoad();
  load.invalidated = true;
  load.pendingForceReload = false;
}
