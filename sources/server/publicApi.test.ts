import { expect, test, vi } from "vitest";
import { createJsonPublicApi, createPublicApi, type PublicApi, PublicApiError } from "./publicApi";
import { parseExtensibleEnum } from "./publicDto";

const REQUEST_ID = /^req_[0-9a-z]+_[0-9a-z]{1,8}$/;

/** Creates a client with a fixed response, and a spy on what it sends. */
function clientOver(answer: () => Response = () => Response.json({})) {
  const send = vi.fn(async (_path: string, _options?: RequestInit) => answer());
  const sent = () => {
    const [path = "", options = {}] = send.mock.lastCall ?? [];
    return {
      path,
      method: options.method,
      body: options.body,
      headers: new Headers(options.headers),
    };
  };
  return { api: createPublicApi(send), sent };
}

test.each<[string, string, (api: PublicApi) => Promise<unknown>]>([
  [
    "GET",
    "/v1/workspaces/w%2F1/workflow-runs",
    (api) => api.listWorkflowRuns("w/1", { limit: 0, offset: 0 }),
  ],
  [
    "GET",
    "/v1/workspaces/w/workflow-runs?slug=a+b&limit=5",
    (api) => api.listWorkflowRuns("w", { limit: 5, slug: "a b", status: "" }),
  ],
  [
    "GET",
    "/v1/workspaces/w/trigger-catalog?machineId=m",
    (api) => api.getTriggerCatalog("w", { machineId: "m" }),
  ],
  ["GET", "/v1/events?limit=200", (api) => api.listEvents({ cursor: "", limit: 200 })],
  ["GET", "/v1/events?cursor=0", (api) => api.listEvents({ cursor: 0 })],
  ["GET", "/v1/executions/e%201", (api) => api.getExecution("e 1")],
  [
    "GET",
    "/v1/workspaces/w/workflows/k/runs?offset=2",
    (api) => api.listWorkflowCatalogRuns("w", "k", { offset: 2 }),
  ],
  [
    "POST",
    "/v1/workspaces/w/workflows/k/runs/r/cancel",
    (api) => api.cancelWorkflowCatalogRun("w", "k", "r"),
  ],
  [
    "POST",
    "/v1/workspaces/w/workflows/k/deploy",
    (api) => api.deployWorkflow("w", "k", { method: "GET" }),
  ],
  ["PUT", "/v1/workspaces/w/workflows/k", (api) => api.saveWorkflow("w", "k", {})],
])("%s %s", async (method, path, call) => {
  const { api, sent } = clientOver();
  await call(api);
  expect(sent()).toMatchObject({ method, path });
  expect(sent().headers.get("X-Zanvo-Request-Id")).toMatch(REQUEST_ID);
});

test("an id cannot redirect to another endpoint", async () => {
  const { api } = clientOver();
  await expect(api.getWorkflow("w", "..")).rejects.toThrow("The request path is invalid.");
  await expect(api.runCommand(".", {})).rejects.toThrow("The request path is invalid.");
});

test("a save names the revision that it replaces and keeps the caller's key", async () => {
  const { api, sent } = clientOver();
  await api.saveWorkflow(
    "w",
    "k",
    { steps: [] },
    { expectedRevision: 0, headers: { "idempotency-key": "mine" } },
  );
  expect(Object.fromEntries(sent().headers)).toMatchObject({
    "content-type": "application/json",
    "idempotency-key": "mine",
    "if-match": '"0"',
  });
  expect(sent().body).toBe('{"steps":[]}');
  await api.saveWorkflow("w", "k", {});
  expect(sent().headers.has("If-Match")).toBe(false);
  expect(sent().headers.get("Idempotency-Key")).toMatch(REQUEST_ID);
});

test("every run gets a new idempotency key, whatever the caller's headers", async () => {
  const { api, sent } = clientOver();
  await api.runWorkflow("w", "k", undefined, {
    headers: { "Idempotency-Key": "mine", "X-Other": "1" },
  });
  expect(sent().body).toBe("{}");
  expect(sent().headers.get("Idempotency-Key")).toMatch(REQUEST_ID);
  expect(sent().headers.has("X-Other")).toBe(false);
});

test.each([
  { answer: () => new Response(null, { status: 204 }), result: undefined },
  { answer: () => new Response(" \n"), result: {} },
  {
    answer: () => Response.json({ id: 1 }, { headers: { ETag: '"7"' } }),
    result: { id: 1, etag: '"7"' },
  },
  {
    answer: () => Response.json({ etag: "own" }, { headers: { ETag: '"7"' } }),
    result: { etag: "own" },
  },
])("a success resolves with $result", async ({ answer, result }) => {
  expect(await clientOver(answer).api.listWorkflows("w")).toEqual(result);
});

test.each(["[]", "null", "{"])("a success with the body %s rejects", async (body) => {
  await expect(clientOver(() => new Response(body)).api.listWorkflows("w")).rejects.toThrow();
});

test.each([
  { body: "<html>", problem: { error: "http_409" }, message: "http_409" },
  { body: "[1]", problem: { error: "http_409" }, message: "http_409" },
  { body: '{"error":"taken"}', problem: { error: "taken" }, message: "taken" },
  {
    body: '{"error":"taken","message":"Taken."}',
    problem: { message: "Taken." },
    message: "Taken.",
  },
  { body: '{"message":""}', problem: { message: "" }, message: "HTTP 409" },
])(
  "an error response with $body has the message “$message”",
  async ({ body, problem, message }) => {
    const headers = { "X-Zanvo-Request-Id": "server-id", ETag: '"8"' };
    const { api } = clientOver(() => new Response(body, { status: 409, headers }));
    const failure = await api.listWorkflows("w").catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(PublicApiError);
    expect(failure).toMatchObject({
      status: 409,
      problem,
      message,
      requestId: "server-id",
      currentEtag: '"8"',
    });
  },
);

test("an error response without a request id gets the caller's", async () => {
  const { api } = clientOver(() => new Response("", { status: 500 }));
  const options = { headers: { "x-zanvo-request-id": "mine" } };
  await expect(api.listWorkflows("w", options)).rejects.toMatchObject({
    requestId: "mine",
    currentEtag: null,
  });
});

test("the JSON client builds the same requests for a custom sender", async () => {
  const send = vi.fn(async (_path: string, _options: RequestInit) => ({ ok: true }));
  const api = createJsonPublicApi(send);
  expect(await api.runCommand("m/1", { command: "ls" })).toEqual({ ok: true });
  const [path, options] = send.mock.lastCall ?? [];
  expect(path).toBe("/v1/machines/m%2F1/run-command");
  const headers = new Headers(options?.headers);
  expect(headers.get("Content-Type")).toBe("application/json");
  expect(headers.get("Idempotency-Key")).not.toBe(headers.get("X-Zanvo-Request-Id"));
  await api.listWorkflowRuns("w", { status: "failed" }, { headers: { "X-Other": "1" } });
  expect(send.mock.lastCall?.[0]).toBe("/v1/workspaces/w/workflow-runs?status=failed");
  expect([...new Headers(send.mock.lastCall?.[1].headers).keys()]).toEqual(["x-zanvo-request-id"]);
});

test("an enum passes values that this client does not know yet", () => {
  expect(parseExtensibleEnum("paused", ["running"])).toBe("paused");
  expect(parseExtensibleEnum(3, ["running"])).toBe("unknown");
});
