/*
 * Builds the planning requests of a project: acceptance permission, check plans, proposals,
 * reestimates, spend and task control. Three local helpers produce the base paths for the project,
 * a work item and a reestimate request, and most operations append a fixed suffix to one of them.
 * Bodies are `unknown` and are serialised as they come, so their shape is a matter between the
 * caller and the server. Operations without a `signal` parameter cannot be aborted by their
 * caller.
 */
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

export function createPrivatePlanningOperations<Result>(transport: PrivateOperationFetch<Result>) {
  const send = withGivenOptions(transport);
  // The same prefix is written out again in `workItem`, `reestimate` and `decidePlanningProposal`,
  // so a change to it has to be made in all four places.
  const intelligence = (projectId: string): string =>
    requestPath`/v1/projects/${projectId}/intelligence`;
  const workItem = (projectId: string, workItemId: string): string =>
    requestPath`/v1/projects/${projectId}/intelligence/work-items/${workItemId}`;
  const reestimate = (projectId: string, requestId: string): string =>
    requestPath`/v1/projects/${projectId}/intelligence/reestimate-requests/${requestId}`;

  return {
    // Differs from `writeAgentAcceptancePermission` in the `-state` suffix of the path. Both are
    // POSTs with a free-form body, so the suffix is what tells the server which one is meant.
    previewAgentAcceptancePermission: async (
      projectId: string,
      body: unknown,
      signal?: AbortSignal,
    ) =>
      send(
        `${intelligence(projectId)}/agent-acceptance-permission-state`,
        withJson("POST", body, signal),
      ),
    writeAgentAcceptancePermission: async (projectId: string, body: unknown) =>
      send(`${intelligence(projectId)}/agent-acceptance-permission`, withJson("POST", body)),

    prepareCheckPlan: async (
      projectId: string,
      workItemId: string,
      body: unknown,
      signal?: AbortSignal,
    ) =>
      send(`${workItem(projectId, workItemId)}/check-plan-draft`, withJson("POST", body, signal)),
    // Sends the same kind of request as `prepareCheckPlan`, and only the last path segment sets
    // the two apart. The types would not catch a swap, since both take the same arguments.
    preparePausedCheckPlan: async (
      projectId: string,
      workItemId: string,
      body: unknown,
      signal?: AbortSignal,
    ) =>
      send(
        `${workItem(projectId, workItemId)}/paused-check-plan-draft`,
        withJson("POST", body, signal),
      ),
    readmitPausedChecks: async (projectId: string, workItemId: string, body: unknown) =>
      send(`${workItem(projectId, workItemId)}/paused-check-readmission`, withJson("POST", body)),

    listPlanningProposals: async (projectId: string) =>
      send(`${intelligence(projectId)}/planning-proposals`),
    decidePlanningProposal: async (projectId: string, proposalId: string, body: unknown) =>
      send(
        requestPath`/v1/projects/${projectId}/intelligence/planning-proposals/${proposalId}/decision`,
        withJson("POST", body),
      ),
    getPlanningForecast: async (projectId: string) =>
      send(`${intelligence(projectId)}/plan-forecast`),

    listReestimateRequests: async (projectId: string) =>
      send(`${intelligence(projectId)}/reestimate-requests`),
    // Start and retry address the same reestimate request and differ only in the last path
    // segment.
    reserveReestimateStart: async (projectId: string, requestId: string, body: unknown) =>
      send(`${reestimate(projectId, requestId)}/start`, withJson("POST", body)),
    retryReestimate: async (projectId: string, requestId: string, body: unknown) =>
      send(`${reestimate(projectId, requestId)}/retry`, withJson("POST", body)),

    getReleaseSpend: async (projectId: string) =>
      send(`${intelligence(projectId)}/workbench-release-spend`),
    // Shares the `/safety` path with `getTaskSafety`. The POST method and the body make this the
    // acting call, while the read sets no method.
    actOnTaskBudget: async (projectId: string, workItemId: string, body: unknown) =>
      send(`${workItem(projectId, workItemId)}/safety`, withJson("POST", body)),
    getTaskSafety: async (projectId: string, workItemId: string, signal?: AbortSignal) =>
      send(`${workItem(projectId, workItemId)}/safety`, { signal }),
    // Aborting the signal cannot take back a command that the server has already received, so
    // after an abort the outcome is unknown to the caller.
    controlTaskExecution: async (
      projectId: string,
      workItemId: string,
      body: unknown,
      signal?: AbortSignal,
    ) =>
      send(`${workItem(projectId, workItemId)}/execution-control`, withJson("POST", body, signal)),
  };
}
