/** A Workbench task's budgets, retries and controls. */
import {
  count,
  filledText,
  nonEmptyText,
  nonNegativeNumber,
  positiveCount,
  textList,
} from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { nullableCount, nullableText } from "../valueSchemas";

const usDollars = nonNegativeNumber;

/**
 * The allowed flag selects the shape: a refused action has to say why, and an allowed one has a
 * null reason.
 */
const availabilitySchema = v.variant("allowed", [
  v.object({ allowed: v.literal(true), reason: v.null() }),
  v.object({ allowed: v.literal(false), reason: nonEmptyText }),
]);

/**
 * Pins a control to one session, attempt and work item revision. Only the owner epoch may be null.
 */
const controlTargetSchema = v.object({
  sessionId: filledText,
  ownerEpoch: nullableCount,
  attemptId: filledText,
  workItemRevision: positiveCount,
});

export const controlActionSchema = v.picklist(["pause", "stop"]);

/**
 * Without a target there is nothing to act on, so neither pause nor stop may be allowed. The
 * reverse does not hold: with a target, both may still be refused, each with its own reason.
 */
export const executionControlSchema = v.pipe(
  v.object({
    state: v.picklist(["idle", "stop_pending", "paused", "stopped", "superseded"]),
    requestedAction: v.nullable(controlActionSchema),
    operationId: nullableText,
    pause: availabilitySchema,
    stop: availabilitySchema,
    target: v.nullable(controlTargetSchema),
  }),
  v.check(({ pause, stop, target }) => target !== null || (!pause.allowed && !stop.allowed)),
);

/**
 * The session lists may be null or empty, and both are valid. The project and work item ids may be
 * null too, which isSafetyOfTask takes as a match.
 */
const safetyStateSchema = v.object({
  retriesUsed: count,
  failureSummary: nullableText,
  lastFailureSessionId: nullableText,
  pauseReason: nullableText,
  raisedTaskBudgetUsd: v.nullable(usDollars),
  retryPending: v.boolean(),
  pendingStopSessionIds: v.nullable(textList),
  acknowledgedStopSessionIds: v.nullable(textList),
  stopOwnerSessionId: nullableText,
  projectId: nullableText,
  workItemId: nullableText,
});

/**
 * Reasons are given exactly when the coverage is not complete: "partial" with an empty list fails,
 * and so does "complete" with one reason.
 */
const costCoverageSchema = v.pipe(
  v.object({
    state: v.picklist(["complete", "partial", "unavailable"]),
    reasons: v.array(nonEmptyText),
  }),
  v.check(({ state, reasons }) => (state === "complete") === (reasons.length === 0)),
);

/**
 * A review counts only for the revision that the view describes: a view at revision 5 with a
 * review of revision 4 is refused, while a view without a review passes. Spending is not compared
 * with the budget, so a task that spent 12 of 10 dollars is still a valid view.
 */
const safetyViewSchema = v.pipe(
  v.object({
    workItemRevision: positiveCount,
    taskBudgetUsd: usDollars,
    taskSpentUsd: usDollars,
    releaseId: nullableText,
    releaseBudgetUsd: v.nullable(usDollars),
    releaseSpentUsd: usDollars,
    unknownCostCalls: count,
    taskUnknownCostCalls: count,
    releaseUnknownCostCalls: count,
    retryLimit: count,
    state: safetyStateSchema,
    review: v.optional(
      v.object({
        state: v.picklist(["accepted", "not_accepted", "unknown"]),
        workItemRevision: positiveCount,
      }),
    ),
    executionControl: v.optional(executionControlSchema),
    taskCostCoverage: v.optional(costCoverageSchema),
  }),
  v.check(
    ({ review, workItemRevision }) => !review || review.workItemRevision === workItemRevision,
  ),
);

/**
 * The outer work item id is required, while the one inside the view's state may be null. This
 * schema does not compare the two; isSafetyOfTask does that for a caller that knows the project.
 */
export const safetyEntrySchema = v.object({ workItemId: filledText, safety: safetyViewSchema });

export type ControlAvailability = v.InferOutput<typeof availabilitySchema>;
export type WorkbenchTaskControlTarget = v.InferOutput<typeof controlTargetSchema>;
export type WorkbenchTaskExecutionControl = v.InferOutput<typeof executionControlSchema>;
export type WorkbenchTaskSafetyState = v.InferOutput<typeof safetyStateSchema>;
export type TaskCostCoverage = v.InferOutput<typeof costCoverageSchema>;
export type WorkbenchTaskSafetyView = v.InferOutput<typeof safetyViewSchema>;
export type WorkbenchTaskSafetyEntry = v.InferOutput<typeof safetyEntrySchema>;

/**
 * The checks between fields run here too, not just the field types. The value itself is left as it
 * is, so unknown keys stay on it.
 */
export function isWorkbenchTaskExecutionControl(
  value: unknown,
): value is WorkbenchTaskExecutionControl {
  return v.is(executionControlSchema, value);
}

export function isWorkbenchTaskSafetyView(value: unknown): value is WorkbenchTaskSafetyView {
  return v.is(safetyViewSchema, value);
}

export function isWorkbenchTaskSafetyEntry(value: unknown): value is WorkbenchTaskSafetyEntry {
  return v.is(safetyEntrySchema, value);
}

/** A view that names no project or task fits every one. */
export function isSafetyOfTask(
  { state }: WorkbenchTaskSafetyView,
  projectId: string,
  workItemId: string,
): boolean {
  // A null id is replaced by the requested one and so compares equal. With state ids null and
  // "w1", a request for "w1" passes in whichever project, and one for "w2" fails.
  return (
    (state.projectId ?? projectId) === projectId && (state.workItemId ?? workItemId) === workItemId
  );
}
