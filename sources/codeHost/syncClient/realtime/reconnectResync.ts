import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session } from "@zanvo/zoda/records/session";
import type { SyncClientCore } from "../clientCore";
import type { MessageQueue } from "../outgoing/messageQueue";
import { sameReadContext } from "../readContext";
import type { SessionInventory } from "../sessions/sessionInventory";
import type { TranscriptCache } from "../transcripts/transcriptCache";
import type { TranscriptLoader } from "../transcripts/transcriptLoader";

export const TURN_RESYNC_FRESH_MS = 600_000;
const STREAMING_FRESH_MS = 1200;
export const RESYNC_FAILED = "Failed to resync after reconnect.";

interface ResyncComponents {
  readonly core: SyncClientCore;
  readonly sessions: SessionInventory;
  readonly cache: TranscriptCache;
  readonly loader: TranscriptLoader;
  readonly queue: MessageQueue;
}

/**
 * Reads again what may have changed while no events arrived. An authoritative pass follows a real
 * reconnect and is thorough; the other kind runs at every tick of a polling transport and is cheap.
 */
export class ReconnectResync {
  private resyncInFlight = false;
  private resyncQueued = false;
  private resyncSessionActivityQueued = false;

  constructor(
    private readonly components: ResyncComponents,
    private readonly watchOwner: () => () => boolean,
  ) {}

  /** Reconnects during a pass fold into one more pass, which also runs when this one fails. */
  async resyncAfterTransportReconnect(activityAuthoritative = false): Promise<void> {
    this.resyncSessionActivityQueued ||= activityAuthoritative;
    this.resyncQueued = this.resyncInFlight;
    if (this.resyncInFlight) return;

    const authoritative = this.resyncSessionActivityQueued;
    this.resyncSessionActivityQueued = false;
    this.resyncInFlight = true;
    try {
      await this.runResyncAfterTransportReconnect(authoritative);
    } finally {
      this.resyncInFlight = false;
      if (this.resyncQueued) await this.resyncAfterTransportReconnect();
    }
  }

  reset(): void {
    this.resyncQueued = false;
    this.resyncSessionActivityQueued = false;
  }

  private async runResyncAfterTransportReconnect(authoritative: boolean): Promise<void> {
    const { core, sessions } = this.components;
    const isCurrent = this.watchOwner();
    // Chosen first: the server's rows are about to overwrite what the client remembers.
    const interrupted = new Set(authoritative ? this.interruptedTranscripts() : []);

    const owner = sessions.sessionInventoryOwner;
    if (authoritative) {
      await this.listSessionsAgain(isCurrent);
    } else if (!core.encryption || !owner || !sameReadContext(owner, core.captureReadContext())) {
      await sessions.start();
    }
    try {
      if (isCurrent()) await this.reloadTranscripts(interrupted, authoritative, isCurrent);
    } finally {
      // The list of an authoritative pass has brought the queues with it.
      if (!authoritative && isCurrent()) await this.reloadQueues(isCurrent);
    }
  }

  private interruptedTranscripts(): string[] {
    const { core, cache } = this.components;
    return [...core.state.sessions.values()]
      .filter((session) => hasOpenTurn(session) || session.attention === "awaiting")
      .map(({ id }) => id)
      .filter((id) => cache.isLoaded(id));
  }

  /** Only the list shows the sessions that were created, renamed or deleted in the meantime. */
  private async listSessionsAgain(isCurrent: () => boolean): Promise<void> {
    const { core, sessions } = this.components;
    // A list that was requested before the reconnect may predate the missed events too.
    await core.startInFlight?.result.catch(() => false);
    if (!isCurrent()) return;
    await sessions.start().catch((error: unknown) => core.reportError(RESYNC_FAILED, error));
  }

  private async reloadTranscripts(
    interrupted: ReadonlySet<string>,
    authoritative: boolean,
    isCurrent: () => boolean,
  ): Promise<void> {
    const { core, cache, loader } = this.components;
    const now = Date.now();
    const isOpen = (id: string): boolean =>
      interrupted.has(id) || cache.visibleTranscriptSessions.has(id);
    const chosen = [...core.state.sessions.values()].filter((session) => {
      const hasRecentTurn = this.hasRecentTurn(session, now);
      // Without events, only its transcript tells that the turn of a closed session has ended.
      return authoritative
        ? cache.isLoaded(session.id) && (hasRecentTurn || isOpen(session.id))
        : hasRecentTurn;
    });
    await readEach(chosen, isCurrent, async ({ id }) => {
      const streamedAt = core.state.streamingText.get(id)?.updatedAt;
      const isStreaming = streamedAt !== undefined && now - streamedAt < STREAMING_FRESH_MS;
      if (core.sessionKey(id) && !isStreaming) await loader.loadMessages(id, { force: true });
    });
  }

  private hasRecentTurn(session: Session, now: number): boolean {
    if (!hasOpenTurn(session) || session.attention === "error") return false;
    const latestMessageAt = this.components.cache.hydration(session.id)?.latestMessageAt;
    return !latestMessageAt || now - latestMessageAt < TURN_RESYNC_FRESH_MS;
  }

  private async reloadQueues(isCurrent: () => boolean): Promise<void> {
    const { core, queue } = this.components;
    await readEach(queue.watchedSessions(), isCurrent, async (id) => {
      const session = core.session(id);
      if (!session || !core.sessionKey(id)) return;
      // A running agent with nothing to do takes a queued message at once, so its queue stays empty.
      const isIdle = session.active && !hasOpenTurn(session) && !session.undelivered;
      if (!isIdle || !queue.isKnownEmpty(id)) await queue.reloadQueue(id);
    });
  }
}

/** Reads one after another. The first failure rejects once all have been read. */
async function readEach<Subject>(
  subjects: readonly Subject[],
  isCurrent: () => boolean,
  read: (subject: Subject) => Promise<void>,
): Promise<void> {
  const failures: unknown[] = [];
  for (const subject of subjects) {
    if (!isCurrent()) return;
    await read(subject).catch((error: unknown) => failures.push(error));
  }
  if (failures.length > 0) throw failures[0];
}
