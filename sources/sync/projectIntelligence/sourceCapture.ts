/** Captures a session's files as evidence, and analyses them into candidate claims. */
import { positiveCount, wholeNumber } from "@zanvo/zoda/lib/schemas";
import {
  projectIntelligencePath,
  projectIntelligenceSourcePassagePath,
} from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestJson } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { scopeSchema } from "./scope";
import { nullableText, nullishText } from "./valueSchemas";

/**
 * The checks below use v.is, which only answers yes or no, so a response is returned as it
 * arrived, with any members beyond these still on it. The file fields marked nullish may be null
 * or missing.
 */
const captureSchema = v.object({
  zoda: v.literal("accepted"),
  sessionId: v.string(),
  scope: scopeSchema,
  snapshotDigest: v.string(),
  coverage: v.object({
    requestedFiles: wholeNumber,
    capturedFiles: wholeNumber,
    excludedFiles: wholeNumber,
    unavailableFiles: wholeNumber,
    truncatedFiles: wholeNumber,
    isComplete: v.boolean(),
  }),
  files: v.array(
    v.object({
      path: v.string(),
      status: v.string(),
      exclusionReason: nullishText,
      sourceRevision: v.nullish(wholeNumber),
      evidenceRevision: v.nullish(wholeNumber),
      sourceId: nullishText,
      evidenceId: nullishText,
    }),
  ),
});

/**
 * A nullable detail has to be present even when it is null, while revision may be left out. An
 * empty evidence list passes.
 */
const candidateSchema = v.object({
  claimId: v.string(),
  revision: v.nullish(wholeNumber),
  predicate: v.string(),
  value: v.string(),
  language: v.string(),
  status: v.string(),
  detail: nullableText,
  evidence: v.array(
    v.object({
      path: v.string(),
      sourceId: v.string(),
      evidenceId: v.string(),
      startLine: positiveCount,
      endLine: positiveCount,
      sourceRevision: positiveCount,
      evidenceRevision: positiveCount,
    }),
  ),
});

/**
 * Embeds the whole capture that the analysis was made from, so one response carries both the
 * evidence and the claims drawn from it.
 */
const analysisSchema = v.object({
  zoda: v.literal("accepted"),
  sessionId: v.string(),
  capture: captureSchema,
  files: v.array(
    v.object({
      path: v.string(),
      status: v.string(),
      detail: nullableText,
      observationCount: wholeNumber,
    }),
  ),
  candidates: v.array(candidateSchema),
  omittedObservationCount: wholeNumber,
});

/**
 * Derived from the schemas, so a change to a schema changes what callers see and what is checked
 * at once.
 */
export type SourceCaptureResult = v.InferOutput<typeof captureSchema>;
export type SourceAnalysisResult = v.InferOutput<typeof analysisSchema>;

export async function captureProjectIntelligenceSources(
  projectId: string,
  sessionId: string,
  selectedPaths: readonly string[],
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<SourceCaptureResult> {
  // The key comes from the caller, so a repeated call can send the same one again.
  const init = withJson("POST", { sessionId, selectedPaths, idempotencyKey }, signal);
  const capture = await requestJson(projectIntelligencePath(projectId, "source-captures"), init);
  // The answer must name the session and project that were asked for, or the call rejects even
  // though the server replied.
  if (isSourceCaptureResult(capture, projectId, sessionId)) return capture;
  throw new Error("The project source capture response was not valid.");
}

export async function analyzeProjectIntelligenceSources(
  projectId: string,
  sessionId: string,
  selectedPaths: readonly string[],
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<SourceAnalysisResult> {
  const init = withJson("POST", { sessionId, selectedPaths, idempotencyKey }, signal);
  const analysis = await requestJson(projectIntelligencePath(projectId, "source-analysis"), init);
  // The schema check comes first because it narrows the unknown value for the reads after it. The
  // session is compared twice, at the top and inside the capture: an analysis for "s1" that holds
  // a capture of "s2" is refused.
  if (
    v.is(analysisSchema, analysis) &&
    analysis.sessionId === sessionId &&
    isSourceCaptureResult(analysis.capture, projectId, sessionId)
  ) {
    return analysis;
  }
  throw new Error("The project source analysis response was not valid.");
}

/**
 * Applies no schema, hence the unknown result: the caller has to narrow it before use.
 */
export async function fetchProjectIntelligenceSourcePassage(
  projectId: string,
  evidenceId: string,
  evidenceRevision: number,
  signal?: AbortSignal,
): Promise<unknown> {
  return requestJson(
    projectIntelligenceSourcePassagePath(projectId, evidenceId, evidenceRevision),
    { signal },
  );
}

/**
 * Shared by the capture call and the analysis call. A capture whose coverage has isComplete false
 * still passes, so callers read coverage themselves to learn what is missing.
 */
function isSourceCaptureResult(
  value: unknown,
  projectId: string,
  sessionId: string,
): value is SourceCaptureResult {
  return (
    v.is(captureSchema, value) &&
    value.sessionId === sessionId &&
    value.scope.projectId === projectId
  );
}
