/** Claim corrections and decision reviews. The server defines their bodies and responses. */
import {
  projectIntelligenceClaimCorrectionPath,
  projectIntelligenceDecisionReviewPath,
} from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestJson } from "@zanvo/zoda/server/requests";

/**
 * Waits for the response and discards it, so the caller learns only whether the request succeeded;
 * a failure rejects the promise.
 */
export async function correctProjectIntelligenceClaim(
  projectId: string,
  claimId: string,
  correction: unknown,
  signal?: AbortSignal,
): Promise<void> {
  await requestJson(
    projectIntelligenceClaimCorrectionPath(projectId, claimId),
    withJson("POST", correction, signal),
  );
}

/**
 * Passes the parsed response on as `unknown`. Nothing here checks its shape, so the caller has to
 * do that before using any member.
 */
export async function reviewProjectIntelligenceDecision(
  projectId: string,
  decisionId: string,
  review: unknown,
  signal?: AbortSignal,
): Promise<unknown> {
  return requestJson(
    projectIntelligenceDecisionReviewPath(projectId, decisionId),
    withJson("POST", review, signal),
  );
}
