/** Writes what a transcript says about its session into the session record. */
import { asRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { mergeCommandRuntime } from "@zanvo/zoda/projection/messages/commandRuntime";
import { mergeProviderStatus } from "@zanvo/zoda/projection/messages/providerStatus";
import type { StoreMessagesProjection } from "@zanvo/zoda/projection/messages/storeMessages";
import { deriveLastMessagePreview } from "@zanvo/zoda/projection/turns/sessionPreview";
import {
  commandRuntimeHasActiveWork,
  computeTurnState,
} from "@zanvo/zoda/projection/turns/turnState";
import type { Session } from "@zanvo/zoda/records/session";
import type { SyncClientCore } from "../clientCore";
import type { MessageHydration, RunningLoad } from "./transcriptCache";
import type { TurnLiveness } from "./turnLiveness";

/** Decrypting a row always yields an agent state. The bootstrap's rows have none, and no fork fence. */
export function isDecrypted(session: Session | undefined): boolean {
  return Boolean(session?.agentState);
}

/** Writing anything over such metadata would replace a record that other devices can still read. */
export function hasUnreadableMetadata(session: Session | undefined): boolean {
  if (!session) return false;
  return !isDecrypted(session) || (!session.metadata && session.metadataVersion > 0);
}

/** Whose transcript was read, and when the read began. */
type TranscriptRead = Pick<RunningLoad, "sessionId" | "context" | "startedAt">;

export class TranscriptResults {
  constructor(
    private readonly core: SyncClientCore,
    private readonly liveness: TurnLiveness,
  ) {}

  applyReportedState({ sessionId, context }: RunningLoad, built: StoreMessagesProjection): void {
    const { latestUsage, commandRuntime, providerStatus } = built;
    if (latestUsage) this.core.applySessionUpdates([{ id: sessionId, latestUsage }], context);

    const session = this.core.session(sessionId);
    if (!(commandRuntime || providerStatus) || hasUnreadableMetadata(session)) return;
    const held = asRecord(session?.metadata);
    const metadata: UnknownRecord = {
      ...held,
      ...(commandRuntime && {
        commandRuntime: mergeCommandRuntime(asRecord(held.commandRuntime), commandRuntime),
      }),
      ...(providerStatus && {
        providerStatus: mergeProviderStatus(asRecord(held.providerStatus), providerStatus),
      }),
    };
    this.core.applySessionUpdates([{ id: sessionId, metadata }], context);
  }

  /** After a load that changed the transcript. `lastMessageAt` is absent when no row was new. */
  applyTurnState(load: RunningLoad, hydration: MessageHydration, lastMessageAt?: number): void {
    const turn = this.readTurn(load, hydration);
    if (!turn) return;
    const { id, thinking } = turn;
    if (thinking) this.liveness.restartWatch(id);
    else this.liveness.stopWatch(id);
    const patch = {
      ...turn,
      ...(lastMessageAt !== undefined && { lastMessageAt }),
      lastMessagePreview: deriveLastMessagePreview(hydration.decryptedMessages),
    };
    this.core.applySessionUpdates([patch], load.context);
    if (!thinking) this.core.clearStreamingText(id);
  }

  /** After a read that found no new rows: the session record may still disagree with the known ones. */
  reconcileTurnState(read: TranscriptRead, hydration: MessageHydration): void {
    const { sessionId, context } = read;
    const session = this.core.session(sessionId);
    const turn = session && this.readTurn(read, hydration);
    if (!turn || (session.thinking ? turn.thinking : !disagrees(session, turn))) return;
    this.core.applySessionUpdates([{ ...turn, thinking: false, thinkingAt: 0 }], context);
    if (turn.thinking) return;
    this.liveness.stopWatch(sessionId);
    this.core.clearStreamingText(sessionId);
  }

  /** Null when the session is gone, or a message accepted during the load makes the rows outdated. */
  private readTurn(
    { sessionId: id, startedAt }: TranscriptRead,
    { decryptedMessages, maxSeq }: MessageHydration,
  ) {
    const session = this.core.session(id);
    // The store's list, unlike the one just built, shows dismissed plan reviews as settled.
    const messages = this.core.state.sessionMessages.get(id)?.messages ?? [];
    const newest = messages.at(-1);
    if (!session || (newest?.pendingReconciliation && (newest.seq ?? 0) > maxSeq)) return null;

    const state = computeTurnState(decryptedMessages, messages, session.copiedHistoryFence ?? 0);
    const hasWork = commandRuntimeHasActiveWork(asRecord(session.metadata?.commandRuntime));
    const hasGivenUp = this.liveness.hasGivenUp(id);
    const isActive = session.active && !hasGivenUp;
    const turnInFlight = isActive && (state.inFlight || hasWork);
    // Rows that were read before the agent began to wait would pass its request off as answered.
    const waitsSince =
      session.attention === "awaiting" && !this.core.flagNews.accept(`attention ${id}`, startedAt);
    return {
      id,
      presence: session.active ? ("online" as const) : (0 as const),
      thinking: isActive && state.inFlight && !state.awaitingPermission,
      turnInFlight,
      activeTurnModel: turnInFlight ? (session.activeTurnModel ?? null) : null,
      turnInFlightAt: turnInFlight ? session.turnInFlightAt || Date.now() : 0,
      attention: waitsSince || hasGivenUp ? session.attention : state.attention,
      lastTurnStopped: state.stopped,
    };
  }
}

function disagrees(session: Session, turn: Partial<Session>): boolean {
  return (
    turn.attention === "awaiting" ||
    turn.attention !== (session.attention ?? null) ||
    turn.lastTurnStopped !== (session.lastTurnStopped ?? false) ||
    turn.turnInFlight !== session.turnInFlight
  );
}
