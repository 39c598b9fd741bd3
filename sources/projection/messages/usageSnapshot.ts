/** Reads one "usage" event. Each field is validated on its own: a bad one never rejects the call. */
import {
  asRecord,
  finiteNumberOrNull,
  isFiniteNumber,
  isRecord,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import type { UsageContextWindow, UsageCost, ZodaUsageSnapshot } from "@zanvo/zoda/records/usage";
import { countOrNull, type Draft, nonBlankString, setIfPresent } from "./fieldReaders";
import { hasUnicodeContent } from "./unicodeWhitespace";

const MAX_INT32 = 2_147_483_647;
const MAX_PROVIDER_CALL_ID_LENGTH = 200;
const MAX_CALL_PURPOSE_LENGTH = 80;

/**
 * These fields must pass `countOrNull`, whereas the estimates below accept any finite number.
 */
const OPTIONAL_COUNTS = [
  "uncachedInputTokens",
  "freshInputTokens",
  "contextInputTokens",
  "projectIntelligenceContextRevision",
  "projectIntelligenceWorkItemRevision",
] as const;

const OPTIONAL_ESTIMATES = [
  "systemTokens",
  "toolsTokens",
  "historyTokens",
  "userTokens",
  "toolResultTokens",
] as const;

/**
 * Null means only that the event is not a usage event. One whose fields are all invalid still
 * yields a snapshot, so the call is counted, and `projectSessionTurnUsage` relies on null to go on
 * to the turn events.
 */
export function zodaUsageSnapshotFromSessionEvent(
  event: unknown,
  envelopeModel?: unknown,
): ZodaUsageSnapshot | null {
  if (!isRecord(event) || event.t !== "usage") return null;
  const callId = nonBlankString(event.providerCallId);
  // An overlong call id becomes null instead of being cut, since a shortened id could equal that
  // of another call. `isEstimated` is true only for a literal true, while `isProviderReported`
  // keeps null for "not stated" apart from false.
  const usage: Draft<ZodaUsageSnapshot> = {
    model: nonBlankString(event.model) ?? nonBlankString(envelopeModel),
    providerId: nonBlankString(event.providerId),
    providerCallId: callId !== null && callId.length <= MAX_PROVIDER_CALL_ID_LENGTH ? callId : null,
    promptTokens: finiteNumberOrNull(event.promptTokens),
    completionTokens: finiteNumberOrNull(event.completionTokens),
    totalTokens: finiteNumberOrNull(event.totalTokens),
    reasoningEffort: nonBlankString(event.reasoningEffort),
    reasoningTokens: finiteNumberOrNull(event.reasoningTokens),
    cachedPromptTokens: finiteNumberOrNull(event.cachedPromptTokens),
    cacheWriteTokens: countOrNull(event.cacheWriteTokens),
    historyMessageCount: finiteNumberOrNull(event.historyMessageCount),
    historyEstimatedTokens: finiteNumberOrNull(event.historyEstimatedTokens),
    isEstimated: event.isEstimated === true,
    isProviderReported:
      typeof event.isProviderReported === "boolean" ? event.isProviderReported : null,
    observedPromptTokens: countOrNull(event.observedPromptTokens, MAX_INT32),
    observedCompletionTokens: countOrNull(event.observedCompletionTokens, MAX_INT32),
    observedTotalTokens: countOrNull(event.observedTotalTokens, MAX_INT32),
  };
  setIfPresent(usage, "cost", readCost(event.cost));
  // The mere presence of this record matters later: `accumulateZodaUsageCall` takes such a call as
  // the latest context call, even if every number in the window was rejected as null.
  if (isRecord(event.contextWindow)) usage.contextWindow = readContextWindow(event.contextWindow);
  const purpose = event.callPurpose;
  // The purpose is tested for visible content but stored untrimmed, and its surrounding whitespace
  // counts towards the limit. A purpose of 80 characters is kept, one of 81 is dropped whole.
  if (hasUnicodeContent(purpose) && purpose.length <= MAX_CALL_PURPOSE_LENGTH) {
    usage.callPurpose = purpose;
  }
  for (const field of OPTIONAL_COUNTS) setIfPresent(usage, field, countOrNull(event[field]));
  for (const field of OPTIONAL_ESTIMATES) {
    setIfPresent(usage, field, finiteNumberOrNull(event[field]));
  }
  setIfPresent(
    usage,
    "projectIntelligencePromptTokens",
    countOrNull(event.projectIntelligencePromptTokens, MAX_INT32),
  );
  return usage;
}

export function usageProvenanceLabel(usage: Pick<ZodaUsageSnapshot, "isEstimated">): string | null {
  return usage.isEstimated ? "Estimated usage" : null;
}

/**
 * Zero and fractions are known amounts; negative and non-finite numbers are not. The totals use
 * the same test before adding.
 */
export function isKnownAmount(value: unknown): value is number {
  return isFiniteNumber(value) && value >= 0;
}

function readCost(value: unknown): UsageCost | null {
  if (!isRecord(value)) return null;
  const totalMicros = countOrNull(value.totalMicros);
  // The total is the one required part of a cost: without it, a valid basis or breakdown is
  // discarded too.
  if (totalMicros === null) return null;
  const cost: Draft<UsageCost> = { totalMicros };
  setIfPresent(cost, "basis", nonBlankString(value.basis));
  const { uncachedInput, cacheRead, cacheWrite, output } = asRecord(value.parts);
  // The breakdown is kept whole or not at all, so a reader never sees three parts that seem to
  // make up the total. A part of 0 is valid; a missing one drops all four, but the total stays.
  if (
    isKnownAmount(uncachedInput) &&
    isKnownAmount(cacheRead) &&
    isKnownAmount(cacheWrite) &&
    isKnownAmount(output)
  ) {
    cost.parts = { uncachedInput, cacheRead, cacheWrite, output };
  }
  return cost;
}

function readContextWindow(source: UnknownRecord): UsageContextWindow {
  const threshold = source.thresholdPercent;
  // Each number is checked alone and becomes null by itself. `thresholdPercent` may be a fraction,
  // so 87.5 is kept, while 100.5 and -1 become null.
  return {
    used: countOrNull(source.used),
    window: countOrNull(source.window),
    free: countOrNull(source.free),
    maxOutput: countOrNull(source.maxOutput),
    compactionThreshold: countOrNull(source.compactionThreshold),
    usedPercent: countOrNull(source.usedPercent, 100),
    thresholdPercent: isKnownAmount(threshold) && threshold <= 100 ? threshold : null,
  };
}
