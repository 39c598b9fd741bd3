/** The usage of a transcript as it adds up row by row. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { nullableString } from "@zanvo/zoda/lib/records";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type { LatestUsage, SessionZodaUsage, ZodaUsageSnapshot } from "@zanvo/zoda/records/usage";
import type { Draft } from "./fieldReaders";
import { eventTime, readSessionEnvelope } from "./sessionEnvelope";
import { zodaUsageSnapshotFromSessionEvent } from "./usageSnapshot";
import { accumulateZodaUsageCall, addKnownUsageCounts } from "./usageTotals";

/**
 * Runs on from row to row, and from one pass over the rows to the next. processZodaUsage changes
 * it in place, so whoever continues from an earlier one must copy it first.
 */
export interface UsageAccumulator {
  zodaUsage: SessionZodaUsage | null;
  latestUsage: LatestUsage | null;
  /** Null once a call of the current turn did not report its count. */
  turnCompletionTokens: number | null;
}

export interface UsageReading {
  readonly usage: ZodaUsageSnapshot;
  readonly timestamp: number;
  readonly turn: string | null;
}

/**
 * Null for a row that is not a session record or whose event yields no usage. The turn is passed
 * on as the envelope gives it and may be null.
 */
export function readZodaUsageFromDecryptedMessage(
  row: DecryptedSessionMessage,
): UsageReading | null {
  const envelope = readSessionEnvelope(row.content);
  const usage = envelope && zodaUsageSnapshotFromSessionEvent(envelope.ev, envelope.model);
  if (!envelope || !usage) return null;
  return { usage, timestamp: eventTime(envelope, row), turn: nullableString(envelope.turn) };
}

export function processZodaUsage(
  accumulator: UsageAccumulator,
  usage: ZodaUsageSnapshot,
  timestamp: number,
): void {
  accumulator.zodaUsage = {
    last: { timestamp, ...usage },
    session: accumulateZodaUsageCall(accumulator.zodaUsage?.session ?? null, usage),
  };
  // A null sum must outlast this call; the reset to 0 comes from the reader of rows, at the next
  // user message.
  accumulator.turnCompletionTokens = addKnownUsageCounts(
    accumulator.turnCompletionTokens,
    usage.completionTokens,
  );
  // Rows can carry times out of order, so the newest time wins and not the last row. On a tie the
  // earlier row stays: two calls at 9000 leave the first one's counts.
  if (accumulator.latestUsage && timestamp <= accumulator.latestUsage.timestamp) return;
  accumulator.latestUsage = {
    inputTokens: usage.promptTokens,
    outputTokens: usage.completionTokens,
    cacheCreation: usage.cacheWriteTokens,
    cacheRead: usage.cachedPromptTokens,
    timestamp,
  };
}

export function stampZodaUsageOnAgentMessage(
  message: Draft<StoreMessage>,
  { turnCompletionTokens }: UsageAccumulator,
): void {
  const model = message.turnModel ?? message.model;
  if (model) message.turnModel = model;
  // Neither 0 nor null is stamped, so a missing turnTokens can mean no tokens yet or an unknown
  // count. A value already on the message stays.
  if (turnCompletionTokens) message.turnTokens ??= turnCompletionTokens;
}
