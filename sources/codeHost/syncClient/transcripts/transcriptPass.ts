/*
 * Reads the rows after the last known one, merges them with those held, checks the turn receipts
 * and writes the result to cache, store and session record. Each run starts from the cached
 * hydration, whose `maxSeq` is the cursor for the next fetch. Nothing is written until fetching,
 * decrypting and verifying are over, so a cancelled run leaves the old transcript in place.
 * TranscriptResults then derives the session's turn state from what was stored.
 */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { buildStoreMessages } from "@zanvo/zoda/projection/messages/storeMessages";
import type { SyncClientCore } from "../clientCore";
import type { SessionEncryption } from "../encryptionTypes";
import type { SessionNotifications } from "../realtime/sessionNotifications";
import { sameZodaTurnReceipts } from "../receipts/receiptRows";
import type { TurnReceipts, ZodaTurnReceiptRecovery } from "../receipts/turnReceipts";
import { logStandaloneSyncDebug } from "../syncDebug";
import { mergeDecryptedMessages, sameDecryptedMessageProjection } from "./decryptedRows";
import { fetchMessagesAfter } from "./messagePages";
import type { MessageHydration, RunningLoad, TranscriptCache } from "./transcriptCache";
import { TranscriptResults } from "./transcriptResults";
import type { TurnLiveness } from "./turnLiveness";
import type { WireMessageRow } from "./wireMessageRow";

/**
 * Used when nothing is cached, so that the fetch asks for the rows after seq 0.
 */
const EMPTY_HYDRATION: MessageHydration = {
  maxSeq: 0,
  decryptedMessages: [],
  zodaTurnReceipts: [],
  latestMessageAt: 0,
};

/** The road of new rows: fetched, decrypted, verified, projected and written to the store. */
export class TranscriptPass {
  private readonly results: TranscriptResults;

  constructor(
    private readonly core: SyncClientCore,
    private readonly cache: TranscriptCache,
    private readonly liveness: TurnLiveness,
    private readonly receipts: TurnReceipts,
    private readonly notifications: SessionNotifications,
  ) {
    this.results = new TranscriptResults(core, liveness);
  }

  async run(load: RunningLoad, key: SessionEncryption): Promise<"loaded" | "cancelled"> {
    const { core, cache } = this;
    const { sessionId, context } = load;
    const trace = (step: string, details: object): void =>
      logStandaloneSyncDebug(`messages ${step}`, { sessionId, ...details });
    // The load can be invalidated while an await is pending. A true result ends the run before its
    // results are written.
    const isCancelled = (stage: string): boolean => {
      const reason = cache.messageHydrationCancelReason(load);
      if (reason) trace("hydration cancelled", { stage, reason });
      return reason !== null;
    };
    const held = cache.hydration(sessionId) ?? EMPTY_HYDRATION;

    trace("fetch started", { afterSeq: held.maxSeq });
    const requests = {
      ...core.readsFor(context),
      isCancelled: () => cache.messageHydrationCancelReason(load) !== null,
    };
    const rows = await fetchMessagesAfter(requests, sessionId, held.maxSeq);
    const messageCount = rows.length;
    trace("fetch completed", { messageCount, firstSeq: rows[0]?.seq, lastSeq: rows.at(-1)?.seq });
    if (isCancelled("after-fetch")) return "cancelled";

    // A first turn can be under way before its first row exists; keep the optimistic state.
    const isEmpty = messageCount === 0 && held.decryptedMessages.length === 0;
    // `held` keeps its cursor here, so a session that had nothing cached asks after seq 0 again
    // next time.
    if (isEmpty && core.session(sessionId)?.turnInFlight) {
      this.markReady(sessionId, held);
      return "loaded";
    }

    trace("decrypt started", { messageCount });
    const decrypted = await key.decryptMessages(rows);
    trace("decrypt completed", { messageCount, decryptedCount: decrypted.length });
    if (isCancelled("after-decrypt")) return "cancelled";

    const verify = (
      messages: readonly DecryptedSessionMessage[],
    ): Promise<ZodaTurnReceiptRecovery> =>
      this.receipts.recoverZodaSessionTurnReceipts(sessionId, context, key, messages);
    // Old and new rows are verified together, since a new row may belong to a turn that began in
    // the held ones.
    let verified = await verify(mergeDecryptedMessages(held.decryptedMessages, decrypted));
    // A turn's end that was looked up can lie beyond the rows read above. Without the rows between,
    // the turn would show as ended before its answer.
    for (;;) {
      if (isCancelled("after-terminal-receipt-recovery") || verified.cancelled) return "cancelled";
      // With rows held to 40, 41 to 45 fetched and a turn's end found at 52, the cursor is 45.
      // Fetching after it yields 46 to 52, the cursor becomes 52 and the loop ends. An empty
      // answer ends it too, so it cannot spin.
      const cursor = rows.at(-1)?.seq ?? held.maxSeq;
      if ((verified.messages.at(-1)?.seq ?? 0) <= cursor) break;
      const missed = await fetchMessagesAfter(requests, sessionId, cursor);
      if (missed.length === 0) break;
      // `rows` must grow as well: its last entry moves the cursor and later becomes the newest row
      // for applyTranscript.
      rows.push(...missed);
      const added = await key.decryptMessages(missed);
      verified = await verify(mergeDecryptedMessages(verified.messages, added));
    }

    // No new rows is not enough: a transcript missing from the store has to be applied again, and
    // receipts can change without any row.
    const isUnchanged =
      messageCount === 0 &&
      cache.isInStore(sessionId) &&
      sameDecryptedMessageProjection(verified.messages, held.decryptedMessages) &&
      sameZodaTurnReceipts(verified.receipts, held.zodaTurnReceipts);
    if (isUnchanged) {
      this.markReady(sessionId, held);
      this.results.reconcileTurnState(load, held);
    } else {
      this.applyTranscript(load, verified, rows.at(-1));
    }
    trace("hydration applied", { outcome: isUnchanged ? "unchanged" : "updated", messageCount });
    return "loaded";
  }

  private markReady(sessionId: string, hydration: MessageHydration): void {
    this.cache.setHydration(sessionId, hydration);
    this.core.state.setSessionMessagesLoadState(sessionId, { status: "ready", error: null });
  }

  private applyTranscript(
    load: RunningLoad,
    { messages: rows, receipts }: ZodaTurnReceiptRecovery,
    newestRow: WireMessageRow | undefined,
  ): void {
    const { core, cache, notifications } = this;
    const { sessionId } = load;
    const session = core.session(sessionId);
    // Taken before setHydration replaces it. Its absence marks a first load in the steps below.
    const previous = cache.hydration(sessionId);
    const built = buildStoreMessages(rows, session?.copiedHistoryFence, session?.forkMessageIdMap);
    const { messages, conversationMessagePositions } = built;
    const reducerState =
      receipts.length > 0
        ? { ...built.reducerState, zodaSessionTurnReceipts: receipts }
        : built.reducerState;
    // `maxSeq` comes from the fetched rows, not from the last message. If a turn's end at 52 was
    // looked up but fetching stopped at 45, the next load still asks after 45 and skips nothing.
    const hydration: MessageHydration = {
      maxSeq: newestRow?.seq ?? previous?.maxSeq ?? 0,
      decryptedMessages: rows,
      zodaTurnReceipts: receipts,
      // A message has its agent's time, and that clock can be slow. A row has the server's.
      latestMessageAt: Math.max(
        previous?.latestMessageAt ?? 0,
        messages.at(-1)?.createdAt ?? 0,
        newestRow?.createdAt ?? 0,
      ),
    };

    cache.setHydration(sessionId, hydration);
    // Has to come before applyTurnState, which reads the message list back from the store.
    core.state.applySessionMessages(sessionId, messages, {
      conversationMessagePositions,
      ...(reducerState && { reducerState }),
    });
    // Merges the command runtime into the session's metadata, where applyTurnState looks for work
    // still active.
    this.results.applyReportedState(load, built);
    // A cached `maxSeq` of 0 is kept, because `??` passes over null and undefined but not over 0.
    const historyEnd = previous?.maxSeq ?? notifications.historyEnd(session);
    notifications.handleTranscriptNotifications(sessionId, built, historyEnd);
    notifications.noteRead(sessionId, hydration.maxSeq);
    // Rows of a first load may be old and prove no life. Later ones lift a given-up turn, and must
    // do so before applyTurnState asks hasGivenUp.
    if (previous && newestRow) this.liveness.noteNewRows(sessionId);
    this.results.applyTurnState(load, hydration, newestRow?.createdAt);
    logStandaloneSyncDebug("messages loaded", {
      sessionId,
      hydratedCount: rows.length,
      storeCount: messages.length,
    });
  }
}
