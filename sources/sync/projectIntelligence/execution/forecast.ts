/** The server's forecast for one attempt. */
import { count, filledText, nonEmptyText, positiveCount, textList } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { dateTime, instantOf, nullableCount, nullableText } from "../valueSchemas";

/**
 * Null is accepted but a missing key is not, so the server has to send these fields even when it
 * has no time to report.
 */
const nullableTime = v.nullable(dateTime);

/**
 * The state decides which other fields may be filled. "none" fixes the count at 0, while "unknown"
 * has a null count and must give a reason, so no approvals and no knowledge of approvals stay
 * apart. "pending" takes a positive count up to 128 and needs both times. The wait may begin at
 * the moment of observation but not after it: since 10:05 with observed 10:00 fails.
 */
const approvalWaitSchema = v.union([
  v.object({
    state: v.literal("none"),
    pendingCount: v.literal(0),
    sinceUtc: v.null(),
    observedAtUtc: nullableTime,
    reason: v.null(),
  }),
  v.object({
    state: v.literal("unknown"),
    pendingCount: v.null(),
    sinceUtc: v.null(),
    observedAtUtc: nullableTime,
    reason: filledText,
  }),
  v.pipe(
    v.object({
      state: v.literal("pending"),
      pendingCount: v.pipe(positiveCount, v.maxValue(128)),
      sinceUtc: dateTime,
      observedAtUtc: dateTime,
      reason: v.null(),
    }),
    v.check(({ sinceUtc, observedAtUtc }) => instantOf(sinceUtc) <= instantOf(observedAtUtc)),
  ),
]);

/**
 * Null token counts and a null cost mean that no figure was given, which differs from a reported
 * 0. Provider-reported and observed tokens stay in separate fields, and the schema does not merge
 * them.
 */
const accountingSchema = v.object({
  operationCount: count,
  providerReportedCalls: count,
  providerReportedInputTokens: nullableCount,
  providerReportedOutputTokens: nullableCount,
  providerReportedTotalTokens: nullableCount,
  observedInputTokens: nullableCount,
  observedOutputTokens: nullableCount,
  observedTotalTokens: nullableCount,
  observedUsageProvenance: nullableText,
  catalogEstimatedCostMicros: nullableCount,
  pricedCalls: count,
  unknownCostCalls: count,
  measuredPromptOperations: count,
  asOfUtc: dateTime,
});

/**
 * Holds only the shape of each field; the rules between fields are in isConsistent. Keeping the
 * two apart lets ForecastProjection be inferred from here and serve as the parameter type of
 * isConsistent without the type depending on itself.
 */
const projectionFields = v.object({
  attemptId: nonEmptyText,
  workItemId: nonEmptyText,
  attemptWorkItemRevision: positiveCount,
  currentWorkItemRevision: positiveCount,
  scopeMatchesCurrentRevision: v.boolean(),
  phaseKind: v.picklist([
    "NotStarted",
    "Working",
    "Testing",
    "ProviderWait",
    "Finished",
    "StaleOwner",
  ]),
  expectedPhaseUntilUtc: nullableTime,
  elapsedMilliseconds: nullableCount,
  canonicalAchieved: v.boolean(),
  canonicalVerificationStatus: v.string(),
  verifiedCriteriaCount: nullableCount,
  totalCriteriaCount: nullableCount,
  verifiedStepCount: nullableCount,
  totalCurrentStepCount: nullableCount,
  completedCheckpoints: nullableCount,
  hasSequenceGaps: v.boolean(),
  earliestEtaUtc: nullableTime,
  latestEtaUtc: nullableTime,
  etaProvenance: nullableText,
  accounting: v.nullable(accountingSchema),
  missingCoverageReasons: textList,
  remainingDurationMilliseconds: nullableCount,
  estimatedFinishAtUtc: nullableTime,
  etaBasis: v.nullable(v.picklist(["recorded_estimate", "verified_step_pace"])),
  approvalWait: approvalWaitSchema,
});

/**
 * A null projection is valid and means there is nothing to cross-check. Otherwise the projection
 * has to repeat the attempt and work item ids of the forecast around it, so one attempt's
 * projection cannot be shown under another.
 */
export const forecastSchema = v.pipe(
  v.object({
    attemptId: nonEmptyText,
    workItemId: nonEmptyText,
    projection: v.nullable(v.pipe(projectionFields, v.check(isConsistent))),
  }),
  v.check(
    ({ attemptId, workItemId, projection }) =>
      !projection || (projection.attemptId === attemptId && projection.workItemId === workItemId),
  ),
);

export type ApprovalWait = v.InferOutput<typeof approvalWaitSchema>;
export type ForecastAccounting = v.InferOutput<typeof accountingSchema>;
export type ForecastProjection = v.InferOutput<typeof projectionFields>;
export type ForecastPhaseKind = ForecastProjection["phaseKind"];
export type ExecutionForecast = v.InferOutput<typeof forecastSchema>;

/** No finish time can be promised while an approval is pending, or for an outdated revision. */
function isConsistent(projection: ForecastProjection): boolean {
  const { approvalWait, estimatedFinishAtUtc, etaBasis, earliestEtaUtc, latestEtaUtc } = projection;
  // The remaining duration stands for the whole estimate; the two fields compared with it below
  // must be null or set together with it.
  const hasEstimate = projection.remainingDurationMilliseconds !== null;
  // With a remaining duration of 60000 and a null etaBasis, the second comparison is false !==
  // true, so the projection is refused.
  if ((estimatedFinishAtUtc !== null) !== hasEstimate || (etaBasis !== null) !== hasEstimate)
    return false;
  // A pending approval also rules out the earliest and latest ETA, and either of them alone is
  // enough to fail.
  if (approvalWait.state === "pending" && (hasEstimate || earliestEtaUtc || latestEtaUtc))
    return false;
  // A projection for an outdated revision passes only with an "unknown" approval state, so "none"
  // is refused there as well as "pending".
  return (
    projection.scopeMatchesCurrentRevision || (approvalWait.state === "unknown" && !hasEstimate)
  );
}
