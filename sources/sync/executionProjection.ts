/** Derives what task lists show from a validated execution progress overview. */
import { count, nonNegativeNumber, positiveCount } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import type { ForecastProjection } from "./projectIntelligence/execution/forecast";
import type { ExecutionProgressOverview } from "./projectIntelligence/execution/overview";

export interface TaskExecutionProjection {
  /**
   * Null unless a forecast matches the running attempt and the task's current revision.
   */
  readonly projection: ForecastProjection | null;
  /** The session of the attempt, while it waits for an approval. */
  readonly approvalSessionId: string | null;
}

export interface ProjectedSteps {
  readonly done: number;
  readonly total: number;
}

/**
 * One shared object, so that repeated calls without an execution return the same reference.
 */
const NO_EXECUTION: TaskExecutionProjection = { projection: null, approvalSessionId: null };

/** The forecast of the attempt that is running the task's current revision. */
export function taskExecution(
  overview: ExecutionProgressOverview | null | undefined,
  { id, revision }: { readonly id: string; readonly revision: number },
): TaskExecutionProjection {
  // An attempt counts only while it owns the task and has not finished. For a task at revision 3,
  // one still working on revision 2 is passed over.
  const attempt = overview?.attempts.find(
    ({ workItemId, workItemRevision, isCurrentOwner, finishedAtUtc }) =>
      workItemId === id && workItemRevision === revision && isCurrentOwner && !finishedAtUtc,
  );
  if (!attempt) return NO_EXECUTION;
  // Applied to the forecast entry and again to the projection inside it, since each carries its
  // own ids and both must agree with the attempt.
  const isOfAttempt = ({
    attemptId,
    workItemId,
  }: {
    attemptId: string;
    workItemId: string;
  }): boolean => attemptId === attempt.attemptId && workItemId === id;

  const projection = overview?.forecasts?.find(isOfAttempt)?.projection;
  if (!projection || !isOfAttempt(projection) || !isLiveAt(projection, revision))
    return NO_EXECUTION;
  // Only "pending" exposes the session. The "unknown" state set by `withoutPredictions` gives
  // null.
  return {
    projection,
    approvalSessionId: projection.approvalWait.state === "pending" ? attempt.sessionId : null,
  };
}

/**
 * The projection repeats the revision for both the task and the attempt. Both must equal the
 * caller's, or the forecast describes work that has been superseded.
 */
function isLiveAt(projection: ForecastProjection, revision: number): boolean {
  return (
    projection.scopeMatchesCurrentRevision &&
    projection.currentWorkItemRevision === revision &&
    projection.attemptWorkItemRevision === revision &&
    projection.phaseKind !== "StaleOwner" &&
    projection.phaseKind !== "Finished"
  );
}

/**
 * Gives both numbers or null, never a partial result. For example, 2 of 5 is returned as it is,
 * while 6 of 5 or a missing total gives null.
 */
export function projectedSteps(
  projection: ForecastProjection | null | undefined,
): ProjectedSteps | null {
  if (!projection?.scopeMatchesCurrentRevision) return null;
  const { verifiedStepCount: done, totalCurrentStepCount: total } = projection;
  return v.is(count, done) && v.is(positiveCount, total) && done <= total ? { done, total } : null;
}

/** In milliseconds. A pending or unconfirmed approval hides the remaining time. */
export function projectedRemaining(
  projection: ForecastProjection | null | undefined,
): number | null {
  if (!projection?.scopeMatchesCurrentRevision || projection.approvalWait.state !== "none")
    return null;
  const { remainingDurationMilliseconds: remaining } = projection;
  // Zero is a valid remaining time and differs from null, so callers should test for null and not
  // for falsiness.
  return v.is(nonNegativeNumber, remaining) ? remaining : null;
}

/** For an overview that could not be refreshed: keeps verified progress, drops what goes stale. */
export function unconfirmedExecution(
  overview: ExecutionProgressOverview | null | undefined,
): ExecutionProgressOverview | null {
  if (!overview) return null;
  // Builds new objects, so the overview passed in stays unchanged. A forecast without a projection
  // is kept as it is.
  const forecasts = overview.forecasts?.map((forecast) => ({
    ...forecast,
    projection: forecast.projection && withoutPredictions(forecast.projection),
  }));
  // `forecasts` is added only if the overview had it, so a missing list does not become a key
  // holding undefined.
  return { ...overview, taskSafetyCoverage: "unavailable", ...(forecasts && { forecasts }) };
}

/**
 * Step counts, revisions and phase are left alone, so `projectedSteps` and `taskExecution` still
 * work on the result, while `projectedRemaining` returns null because the approval state is no
 * longer "none".
 */
function withoutPredictions(projection: ForecastProjection): ForecastProjection {
  return {
    ...projection,
    remainingDurationMilliseconds: null,
    estimatedFinishAtUtc: null,
    etaBasis: null,
    etaProvenance: null,
    earliestEtaUtc: null,
    latestEtaUtc: null,
    approvalWait: {
      state: "unknown",
      pendingCount: null,
      sinceUtc: null,
      observedAtUtc: null,
      reason: "Progress refresh failed; approval state is unconfirmed.",
    },
  };
}
