/*
 * Builds the requests for pipelines, runs, stages, workers and secrets, and passes them to the
 * given transport. A path starts without prefix or project; `line` puts the API prefix in front,
 * and `inProject` also adds the project as the first query parameter. The two machine worker calls
 * leave that prefix and post an RPC body to a path under the machine instead.
 */
import { verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

export function createPrivateLineOperations<Result>(transport: PrivateOperationFetch<Result>) {
  const send = withGivenOptions(transport);
  const line = (path: string): string => `/api/line/v1${path}`;
  // Expects a path without a query, because it adds the `?` itself. `/runs` in project `a b` gives
  // `/api/line/v1/runs?projectId=a%20b`.
  const inProject = (path: string, projectId: string): string =>
    `${line(path)}?projectId=${encodeURIComponent(projectId)}`;
  // Status reads and changes both go out as a POST, because the RPC method name and its parameters
  // travel in the JSON body.
  const machineWorker = (machineId: string, method: string, params: object, signal?: AbortSignal) =>
    send(
      requestPath`/v1/machines/${machineId}/line-worker-rpc`,
      withJson("POST", { method, params }, signal),
    );

  return {
    listPipelines: async (projectId: string, signal?: AbortSignal) =>
      send(inProject("/pipelines", projectId), { signal }),
    getPipeline: async (projectId: string, pipelineId: string, signal?: AbortSignal) =>
      send(inProject(requestPath`/pipelines/${pipelineId}`, projectId), { signal }),
    // No project goes into the URL here, so anything the server has to know about it must be in
    // `pipeline`.
    savePipeline: async (pipeline: unknown, signal?: AbortSignal) =>
      send(line("/pipelines"), withJson("POST", pipeline, signal)),
    deletePipeline: async (projectId: string, pipelineId: string, signal?: AbortSignal) =>
      send(inProject(requestPath`/pipelines/${pipelineId}`, projectId), {
        method: "DELETE",
        signal,
      }),

    // The idempotency key is the caller's and is sent unchanged. A retry of the same trigger has
    // to reuse its key; a key made in here would differ on each attempt.
    triggerRun: async (
      projectId: string,
      pipelineId: string,
      body: unknown,
      idempotencyKey: string,
    ) =>
      send(inProject(requestPath`/pipelines/${pipelineId}/runs`, projectId), {
        ...withJson("POST", body),
        headers: { "Idempotency-Key": idempotencyKey },
      }),
    listRuns: async (projectId: string, signal?: AbortSignal) =>
      send(inProject("/runs", projectId), { signal }),
    getRun: async (projectId: string, runId: string, signal?: AbortSignal) =>
      send(inProject(requestPath`/runs/${runId}`, projectId), { signal }),
    getStageLog: async (
      projectId: string,
      runId: string,
      attemptId: string,
      after: number,
      limit: number,
      signal?: AbortSignal,
    ) => {
      // Rounds down first and clamps afterwards, so the query holds whole numbers in range for
      // finite input. An `after` of -2.5 becomes 0 and 12.9 becomes 12; a `limit` of 0.4 floors to
      // 0 and is raised to 1.
      const page = `after=${Math.max(0, Math.floor(after))}&limit=${Math.max(1, Math.floor(limit))}`;
      // Uses `line` and not `inProject`, because the query below opens with its own `?` and adds
      // the project at the end.
      const logs = line(requestPath`/runs/${runId}/attempts/${attemptId}/logs`);
      return send(`${logs}?${page}&projectId=${encodeURIComponent(projectId)}`, { signal });
    },
    cancelRun: async (projectId: string, runId: string, signal?: AbortSignal) =>
      send(
        inProject(requestPath`/runs/${runId}/cancel`, projectId),
        withJson("POST", { reason: "Cancelled from Zanvo" }, signal),
      ),
    planResumeRun: async (projectId: string, runId: string, body: unknown, signal?: AbortSignal) =>
      send(
        inProject(requestPath`/runs/${runId}/resume-plan`, projectId),
        withJson("POST", body, signal),
      ),
    resumeRun: async (projectId: string, runId: string, body: unknown, signal?: AbortSignal) =>
      send(
        inProject(requestPath`/runs/${runId}/resume`, projectId),
        withJson("POST", body, signal),
      ),

    decideStage: async (
      projectId: string,
      runId: string,
      stageId: string,
      decision: string,
      signal?: AbortSignal,
    ) => {
      const stage = requestPath`/runs/${runId}/stages/${stageId}`;
      // The last path segment alone carries the decision; the JSON body is an empty object.
      return send(
        inProject(`${stage}/${verbatimPathSegment(decision)}`, projectId),
        withJson("POST", {}, signal),
      );
    },
    retryStage: async (
      projectId: string,
      runId: string,
      stageId: string,
      force?: boolean,
      signal?: AbortSignal,
    ) => {
      const retry = inProject(requestPath`/runs/${runId}/stages/${stageId}/retry`, projectId);
      // `inProject` has already opened the query with `?projectId=`, so the flag has to join with
      // `&`. False and undefined both leave it out, and `force=false` is never sent.
      return send(force ? `${retry}&force=true` : retry, withJson("POST", {}, signal));
    },
    settleLostStage: async (
      projectId: string,
      runId: string,
      stageId: string,
      signal?: AbortSignal,
    ) =>
      send(
        inProject(requestPath`/runs/${runId}/stages/${stageId}/settle-lost`, projectId),
        withJson("POST", {}, signal),
      ),

    listWorkers: async (signal?: AbortSignal) => send(line("/workers"), { signal }),
    // The flag picks the last path segment: true posts to `/workers/w1/drain`, false to
    // `/workers/w1/enable`, with an empty JSON object either way.
    setWorkerDraining: async (workerId: string, draining: boolean, signal?: AbortSignal) =>
      send(
        line(requestPath`/workers/${workerId}/${draining ? "drain" : "enable"}`),
        withJson("POST", {}, signal),
      ),
    issueAgentToken: async (label: string, signal?: AbortSignal) =>
      send(line("/agent-tokens"), withJson("POST", { label }, signal)),
    listSecrets: async (signal?: AbortSignal) => send(line("/secrets"), { signal }),
    // The name is part of the path, but the value travels only in the body, which keeps it out of
    // the URL.
    putSecret: async (name: string, value: string) =>
      send(line(requestPath`/secrets/${name}`), withJson("PUT", { value })),

    getMachineWorker: async (machineId: string, signal?: AbortSignal) =>
      machineWorker(machineId, "line.worker.status", {}, signal),
    setMachineWorker: async (machineId: string, enabled: boolean, signal?: AbortSignal) =>
      machineWorker(machineId, "line.worker.set", { enabled }, signal),
  };
}
