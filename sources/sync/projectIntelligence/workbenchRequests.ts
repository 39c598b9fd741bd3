/** Retries or releases a Workbench task, guarded by the revision that the caller last read. */
import { isFilledText } from "@zanvo/zoda/lib/records";
import { positiveCount } from "@zanvo/zoda/lib/schemas";
import {
  projectIntelligenceWorkbenchOrphanReleasePath,
  projectIntelligenceWorkbenchRetryPath,
} from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestJson } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import type { SessionExecutionBinding } from "./grants";

/**
 * Adds the revision to the session binding because the two are sent together as one request body.
 */
export interface WorkbenchRetryBinding extends SessionExecutionBinding {
  readonly expectedRevision: number;
}

export async function retryProjectIntelligenceWorkbenchTask(
  projectId: string,
  workItemId: string,
  binding: WorkbenchRetryBinding,
  signal?: AbortSignal,
): Promise<unknown> {
  // Gathers the path ids and the launch binding so that one test covers them; a blank one stops
  // the retry before a request is made.
  const ids = [
    projectId,
    workItemId,
    binding.sessionId,
    binding.workspaceId,
    binding.executionEnvironmentId,
  ];
  // Inside an async function this throw reaches the caller as a rejected promise. A fractional
  // revision such as 1.5 fails as well as a missing one.
  if (!ids.every(isFilledText) || !v.is(positiveCount, binding.expectedRevision)) {
    throw new Error("A current Workbench task revision and exact launch binding are required.");
  }
  // The whole binding is the body, so the expected revision travels with the launch ids.
  return requestJson(
    projectIntelligenceWorkbenchRetryPath(projectId, workItemId),
    withJson("POST", binding, signal),
  );
}

export async function releaseOrphanedWorkbenchTask(
  projectId: string,
  workItemId: string,
  expectedRevision: number,
  signal?: AbortSignal,
): Promise<unknown> {
  // Needs no launch binding, unlike a retry: the two path ids and the revision are enough.
  if (![projectId, workItemId].every(isFilledText) || !v.is(positiveCount, expectedRevision)) {
    throw new Error("A current Workbench task revision is required.");
  }
  return requestJson(
    projectIntelligenceWorkbenchOrphanReleasePath(projectId, workItemId),
    withJson("POST", { expectedRevision }, signal),
  );
}
