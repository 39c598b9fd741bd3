/** A project's model, tool, token, cost and time counters. */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { numberOr } from "@zanvo/zoda/lib/records";
import { count, listUpTo, nonEmptyText } from "@zanvo/zoda/lib/schemas";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { requestJson } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { type PrimaryTurnOutcomes, readPrimaryTurnOutcomes } from "./primaryTurnOutcomes";
import { nullableCount } from "./valueSchemas";

const DEFAULT_DAYS = 30;
/**
 * A longer list makes the whole snapshot invalid; it is not cut to fit.
 */
const MAXIMUM_ROWS = 512;

/** Token counters are null where the provider reports no usage. */
const modelCounters = {
  modelCalls: count,
  promptTokens: nullableCount,
  completionTokens: nullableCount,
  totalTokens: nullableCount,
  reasoningTokens: nullableCount,
  costMicros: count,
  knownCostCalls: count,
  unknownCostCalls: count,
};

/**
 * Features have no toolErrors counter, so it is added in workCounters and not here.
 */
const featureCounters = {
  ...modelCounters,
  toolCalls: count,
  agentTurnDurationCalls: count,
  providerDurationCalls: count,
  agentTurnDurationMs: nullableCount,
  providerDurationMs: nullableCount,
};

const workCounters = { ...featureCounters, toolErrors: count };

/**
 * One failing part rejects the snapshot, including any other cost basis. The daily list may hold
 * 366 entries, one more than the largest number of days that can be requested. The turn members of
 * the totals are not named here and are read separately.
 */
const snapshotSchema = v.object({
  projectId: v.string(),
  costBasis: v.literal("catalog_estimate"),
  asOfUnixMs: count,
  totals: v.object({
    ...workCounters,
    sessionCount: count,
    activeSessions: count,
    projectElapsedMs: nullableCount,
    activeSessionWallMs: nullableCount,
  }),
  daily: listUpTo(
    v.object({
      ...workCounters,
      day: v.pipe(v.string(), v.regex(/^\d{4}-\d\d-\d\d$/)),
      activeSessionWallMs: nullableCount,
    }),
    366,
  ),
  models: listUpTo(
    v.object({ ...modelCounters, provider: v.string(), model: v.string() }),
    MAXIMUM_ROWS,
  ),
  agents: listUpTo(v.object({ ...workCounters, agentId: nonEmptyText }), MAXIMUM_ROWS),
  workItems: listUpTo(v.object({ ...workCounters, workItemId: nonEmptyText }), MAXIMUM_ROWS),
  features: listUpTo(
    v.object({
      ...featureCounters,
      featureId: nonEmptyText,
      name: v.string(),
      workItemIds: listUpTo(nonEmptyText, MAXIMUM_ROWS),
    }),
    MAXIMUM_ROWS,
  ),
});

type ReceivedSnapshot = v.InferOutput<typeof snapshotSchema>;

/** The two turn members are absent when the server sent neither, and null when they do not add up. */
export type AnalyticsTotals = ReceivedSnapshot["totals"] & {
  primaryTurns?: number | null;
  terminalOutcomes?: PrimaryTurnOutcomes["terminalOutcomes"] | null;
};

/**
 * Replaces the totals type with the one that knows the turn members, which the schema does not
 * describe.
 */
export interface ProjectAnalyticsSnapshot extends ReceivedSnapshot {
  totals: AnalyticsTotals;
}

export async function fetchProjectIntelligenceAnalytics(
  projectId: string,
  days = DEFAULT_DAYS,
  signal?: AbortSignal,
): Promise<ProjectAnalyticsSnapshot> {
  // Rounding comes before clamping, so 0.5 becomes 0 and then 1. Likewise 7.9 gives 7 and 1000
  // gives 365.
  const dayCount = clamp(Math.floor(numberOr(days, DEFAULT_DAYS)), 1, 365);
  const snapshot = await requestJson(
    requestPath`/v1/projects/${projectId}/analytics?days=${dayCount}`,
    { signal },
  );
  // v.is tests the value without copying it, so members that the schema does not name are still
  // there for the check below.
  if (!v.is(snapshotSchema, snapshot) || snapshot.projectId !== projectId) {
    throw new Error("The project analytics response was not valid.");
  }
  const { totals } = snapshot;
  // Tests for presence, not for a value: a member sent as null still counts as sent and goes
  // through the reader.
  if (!Object.hasOwn(totals, "primaryTurns") && !Object.hasOwn(totals, "terminalOutcomes"))
    return snapshot;
  // Both become null together when they cannot be read, so a turn count is never shown beside
  // outcomes that do not match it.
  const outcomes = readPrimaryTurnOutcomes(totals) ?? {
    primaryTurns: null,
    terminalOutcomes: null,
  };
  // The outcomes are spread last to replace the received members, in new objects that leave the
  // response itself unchanged.
  return { ...snapshot, totals: { ...totals, ...outcomes } };
}
