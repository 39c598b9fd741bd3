/** The remaining-work estimate of a work item or feature. */
import { filledText, nonNegativeNumber } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { dateTime, nullableCount, nullishText } from "./valueSchemas";

/**
 * Either nothing is known and all figures are null, or the estimate has a source, a time and at
 * least one figure. A null duration with a cost of 2.5 passes; two nulls fail. The check compares
 * with null, so a cost of 0 counts as a figure.
 */
export const estimateSchema = v.union([
  v.object({
    status: v.literal("unknown"),
    remainingDurationMilliseconds: v.null(),
    remainingCostUsd: v.null(),
    provenance: v.null(),
    asOfUtc: v.null(),
    confidence: v.literal("unknown"),
    uncertainty: nullishText,
  }),
  v.pipe(
    v.object({
      status: v.picklist(["recorded", "stale"]),
      remainingDurationMilliseconds: nullableCount,
      remainingCostUsd: v.nullable(nonNegativeNumber),
      provenance: filledText,
      asOfUtc: dateTime,
      confidence: v.picklist(["low", "medium", "high", "unknown"]),
      uncertainty: nullishText,
    }),
    v.check(
      (estimate) =>
        estimate.remainingDurationMilliseconds !== null || estimate.remainingCostUsd !== null,
    ),
  ),
]);

export type ProjectIntelligenceEstimate = v.InferOutput<typeof estimateSchema>;

/**
 * Tests the value without changing it, so a caller keeps its own object.
 */
export function isEstimate(value: unknown): value is ProjectIntelligenceEstimate {
  return v.is(estimateSchema, value);
}
