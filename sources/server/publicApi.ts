/** The client for the code server's public API: workflows, executions and events. */
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { isRecord } from "@zanvo/zoda/lib/records";
import { type PublicDto, parsePublicDto } from "./publicDto";
import { requestPath, requestQuery } from "./requestPath";

export interface WorkflowRunFilter {
  readonly slug?: string;
  readonly status?: string;
  readonly limit?: number;
  readonly offset?: number;
}

export interface SaveWorkflowOptions extends RequestInit {
  /** Makes the server refuse the save if its revision differs. */
  readonly expectedRevision?: unknown;
}

const REQUEST_ID = "X-Zanvo-Request-Id";
const IDEMPOTENCY_KEY = "Idempotency-Key";

/** A non-2xx response from the public API, with the server's problem details. */
export class PublicApiError extends Error {
  override readonly name = "PublicApiError";

  constructor(
    readonly status: number,
    readonly problem: PublicDto,
    readonly requestId: string,
    /** The server's current revision, if it sent one. */
    readonly currentEtag: string | null,
  ) {
    super(asText(problem.message) || asText(problem.error) || `HTTP ${status}`);
  }
}

export type PublicApi = ReturnType<typeof createPublicApi>;

/**
 * `send` must resolve the path against the server and add the credentials. Every operation resolves
 * with the response's JSON object, or undefined for a 204.
 */
export function createPublicApi(send: FetchFunction) {
  async function request(path: string, options: RequestInit = {}): Promise<PublicDto | undefined> {
    const headers = new Headers(options.headers);
    const sentId = headers.get(REQUEST_ID) || newRequestId();
    headers.set(REQUEST_ID, sentId);
    if (options.body && !headers.has("Content-Type")) {
      headers.set("Content-Type", "application/json");
    }
    const response = await send(path, { ...options, headers });
    const etag = response.headers.get("ETag");
    if (!response.ok) {
      const requestId = response.headers.get(REQUEST_ID) || sentId;
      throw new PublicApiError(response.status, await readProblem(response), requestId, etag);
    }
    if (response.status === 204) return undefined;

    const text = await response.text();
    if (!text.trim()) return {};
    const dto = parsePublicDto(JSON.parse(text));
    if (etag && typeof dto.etag !== "string") dto.etag = etag;
    return dto;
  }

  const get = (path: string, options?: RequestInit) => request(path, { ...options, method: "GET" });
  const post = (path: string, options?: RequestInit) =>
    request(path, { ...options, method: "POST" });

  return {
    request,

    listWorkflowRuns: async (
      workspaceId: string,
      filter?: WorkflowRunFilter,
      options?: RequestInit,
    ) => get(workflowRunsPath(workspaceId, filter), options),

    cancelWorkflowRun: async (workspaceId: string, runId: string, body: unknown = {}) =>
      post(requestPath`/v1/workspaces/${workspaceId}/workflow-runs/${runId}/cancel`, {
        headers: { [IDEMPOTENCY_KEY]: newRequestId() },
        body: JSON.stringify(body),
      }),

    sendWorkflowUserMessage: async (workspaceId: string, runId: string, body: unknown) =>
      post(requestPath`/v1/workspaces/${workspaceId}/workflow-runs/${runId}/user-message`, {
        body: JSON.stringify(body),
      }),

    runCommand: async (machineId: string, body: unknown) =>
      post(runCommandPath(machineId), {
        headers: { [IDEMPOTENCY_KEY]: newRequestId() },
        body: JSON.stringify(body),
      }),

    getTriggerCatalog: async (
      workspaceId: string,
      filter?: { readonly machineId?: string },
      options?: RequestInit,
    ) =>
      get(
        requestPath`/v1/workspaces/${workspaceId}/trigger-catalog` +
          requestQuery({ machineId: filter?.machineId }),
        options,
      ),

    listWorkflows: async (workspaceId: string, options?: RequestInit) =>
      get(requestPath`/v1/workspaces/${workspaceId}/workflows`, options),

    getWorkflow: async (workspaceId: string, workflowKey: string, options?: RequestInit) =>
      get(workflowPath(workspaceId, workflowKey), options),

    saveWorkflow: async (
      workspaceId: string,
      workflowKey: string,
      body: unknown,
      { expectedRevision, ...options }: SaveWorkflowOptions = {},
    ) => {
      const headers = new Headers(options.headers);
      if (!headers.has(IDEMPOTENCY_KEY)) headers.set(IDEMPOTENCY_KEY, newRequestId());
      if (expectedRevision !== undefined && expectedRevision !== null) {
        headers.set("If-Match", `"${expectedRevision}"`);
      }
      return request(workflowPath(workspaceId, workflowKey), {
        ...options,
        method: "PUT",
        headers,
        body: JSON.stringify(body),
      });
    },

    validateWorkflow: async (
      workspaceId: string,
      workflowKey: string,
      body: unknown,
      options?: RequestInit,
    ) =>
      post(`${workflowPath(workspaceId, workflowKey)}/validate`, {
        ...options,
        body: JSON.stringify(body),
      }),

    listWorkflowRevisions: async (
      workspaceId: string,
      workflowKey: string,
      options?: RequestInit,
    ) => get(`${workflowPath(workspaceId, workflowKey)}/revisions`, options),

    deployWorkflow: async (workspaceId: string, workflowKey: string, options?: RequestInit) =>
      post(`${workflowPath(workspaceId, workflowKey)}/deploy`, options),

    enableWorkflow: async (workspaceId: string, workflowKey: string, options?: RequestInit) =>
      post(`${workflowPath(workspaceId, workflowKey)}/enable`, options),

    disableWorkflow: async (workspaceId: string, workflowKey: string, options?: RequestInit) =>
      post(`${workflowPath(workspaceId, workflowKey)}/disable`, options),

    runWorkflow: async (
      workspaceId: string,
      workflowKey: string,
      body: unknown = {},
      options?: RequestInit,
    ) =>
      post(`${workflowPath(workspaceId, workflowKey)}/run`, {
        ...options,
        // Always use a new key: reusing the caller's would return an earlier run.
        headers: { [IDEMPOTENCY_KEY]: newRequestId() },
        body: JSON.stringify(body),
      }),

    listWorkflowCatalogRuns: async (
      workspaceId: string,
      workflowKey: string,
      page?: Pick<WorkflowRunFilter, "limit" | "offset">,
      options?: RequestInit,
    ) =>
      get(
        `${workflowPath(workspaceId, workflowKey)}/runs` +
          requestQuery({ limit: page?.limit, offset: page?.offset }),
        options,
      ),

    getWorkflowCatalogRun: async (
      workspaceId: string,
      workflowKey: string,
      runId: string,
      options?: RequestInit,
    ) => get(catalogRunPath(workspaceId, workflowKey, runId), options),

    cancelWorkflowCatalogRun: async (
      workspaceId: string,
      workflowKey: string,
      runId: string,
      options?: RequestInit,
    ) => post(`${catalogRunPath(workspaceId, workflowKey, runId)}/cancel`, options),

    getExecution: async (executionId: string, options?: RequestInit) =>
      get(requestPath`/v1/executions/${executionId}`, options),

    listEvents: async (
      query?: { readonly cursor?: string | number | null; readonly limit?: number },
      options?: RequestInit,
    ) =>
      get(
        `/v1/events${requestQuery({ cursor: String(query?.cursor ?? ""), limit: query?.limit })}`,
        options,
      ),
  };
}

/** A subset of the client for a sender that parses JSON and raises errors itself. */
export function createJsonPublicApi<Result>(
  send: (path: string, options: RequestInit) => Promise<Result>,
) {
  return {
    runCommand: async (machineId: string, body: unknown) =>
      send(runCommandPath(machineId), {
        method: "POST",
        headers: {
          "Content-Type": "application/json",
          [REQUEST_ID]: newRequestId(),
          [IDEMPOTENCY_KEY]: newRequestId(),
        },
        body: JSON.stringify(body),
      }),

    listWorkflowRuns: async (
      workspaceId: string,
      filter?: WorkflowRunFilter,
      options?: RequestInit,
    ) =>
      send(workflowRunsPath(workspaceId, filter), {
        ...options,
        method: "GET",
        headers: { [REQUEST_ID]: newRequestId() },
      }),
  };
}

function runCommandPath(machineId: string): string {
  return requestPath`/v1/machines/${machineId}/run-command`;
}

function workflowPath(workspaceId: string, workflowKey: string): string {
  return requestPath`/v1/workspaces/${workspaceId}/workflows/${workflowKey}`;
}

function catalogRunPath(workspaceId: string, workflowKey: string, runId: string): string {
  return requestPath`/v1/workspaces/${workspaceId}/workflows/${workflowKey}/runs/${runId}`;
}

function workflowRunsPath(workspaceId: string, filter: WorkflowRunFilter = {}): string {
  const { slug, status, limit, offset } = filter;
  return (
    requestPath`/v1/workspaces/${workspaceId}/workflow-runs` +
    requestQuery({ slug, status, limit, offset })
  );
}

async function readProblem(response: Response): Promise<PublicDto> {
  const problem: unknown = await response.json().catch(() => undefined);
  return isRecord(problem) ? { ...problem } : { error: `http_${response.status}` };
}

function newRequestId(): string {
  return `req_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 10)}`;
}

function asText(value: unknown): string {
  return typeof value === "string" ? value : "";
}
