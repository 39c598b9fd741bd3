/*
 * Checks the facade's operations from the outside: a test host records what would be sent, and the
 * tests compare method, path, body and identity. The host is a shared default, so each test that
 * sends something installs its own before calling the facade. Beyond the requests, the tests cover
 * how failures surface and what happens when the account changes.
 */
import { clearDefaultZanvoZodaHost, getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { afterEach, expect, test, vi } from "vitest";
import { captureShiftIdentity } from "../shift";
import * as facade from "./facade";

const identity = { accountId: "account-1", serverUrl: "https://code.example" };

// Removes the host after each test, so that a test cannot pass by using one left over from the
// test before it.
afterEach(clearDefaultZanvoZodaHost);

// No host is installed here on purpose: these helpers have to work from their arguments alone.
test("paths are built without a server", () => {
  const place = { projectId: "p", workspaceId: "w" };
  expect(facade.privateStudioRunVideoAddress("p", "r")).toBe(
    "/v1/projects/p/studio/runs/r/evidence/video",
  );
  expect(facade.privateStudioTakeAssetPath(place, "t", "a")).toBe(
    "/v1/projects/p/workspaces/w/qa/studio/takes/t/assets/a",
  );
});

test("an operation takes its identity first, then its own arguments", async () => {
  const host = setTestHost();
  const send = vi.fn(async () => Response.json({ paused: true }));
  // Replaced on the installed host so that the identity passed along with the request can be
  // observed, too.
  host.api.fetchForIdentity = send;
  expect(await facade.privateControlTaskExecution(identity, "p", "i", { action: "pause" })).toEqual(
    { paused: true },
  );
  expect(send).toHaveBeenCalledWith(
    identity,
    "/v1/projects/p/intelligence/work-items/i/execution-control",
    expect.objectContaining({ method: "POST", body: '{"action":"pause"}' }),
  );

  // This operation takes its identity last, yet the transport must still receive it as the first
  // argument.
  await facade.privateReplaceBudgetSettings("p", { limit: 5 }, identity);
  expect(send).toHaveBeenLastCalledWith(
    identity,
    "/v1/projects/p/settings/budgets",
    expect.objectContaining({ body: '{"limit":5}', cache: "no-store" }),
  );
});

// The three calls cover a plain value and two bodies that are already JSON strings. Serializing
// one of those again would give a quoted string with escaped quotes, which the exact comparison
// below would catch.
test("connection bodies are serialized exactly once", async () => {
  const bodies: unknown[] = [];
  setTestHost({
    answer: (_path, init) => {
      bodies.push(init.body);
      return Response.json({});
    },
  });
  await facade.privateStartConnection({ provider: "git" });
  await facade.privateCompleteConnectionFlow("f", "zanvocode://done");
  await facade.privateConnectMcpServer("m", "a");
  expect(bodies).toEqual([
    '{"provider":"git"}',
    '{"callbackUrl":"zanvocode://done"}',
    '{"appId":"a"}',
  ]);
});

// `privateConnectMcpServer` hands the 409 response to its caller, who must check the status. The
// other two reject with an error whose `zoda` comes from the body's `error` field.
test("a non-2xx connection response is returned by one operation and thrown by the others", async () => {
  setTestHost({ answer: () => Response.json({ error: "conflict" }, { status: 409 }) });
  expect((await facade.privateConnectMcpServer("m")).status).toBe(409);
  await expect(facade.privateDeleteConnection("c")).rejects.toMatchObject({ zoda: "conflict" });
  await expect(facade.privateGetConnection("c")).rejects.toMatchObject({ zoda: "conflict" });
});

test("a grant is not sent for an account that is no longer active", async () => {
  const answer = vi.fn(() => Response.json({}));
  setTestHost({ answer });
  const before = captureShiftIdentity();
  // Installs a host with another account epoch, which makes the identity captured above outdated.
  setTestHost({ answer, accountEpoch: 1 });
  await expect(facade.privateGrantCapability({ grant: 1 }, before)).rejects.toThrow(
    "The active Shift account changed.",
  );
  // The rejection alone would not be enough, since the request could have gone out before the
  // check.
  expect(answer).not.toHaveBeenCalled();
  // Without a captured identity the same grant is sent, so the refusal was due to the outdated
  // identity and not to the grant.
  await facade.privateGrantCapability({ grant: 1 });
  expect(answer).toHaveBeenCalledOnce();
});

const workItem = "/v1/projects/p/intelligence/work-items/i";

// Each row pairs a request, written as method, path and body, with the call that should cause it.
// The calls are wrapped in functions because the table is built before any test has installed a
// host.
test.each<[string, () => Promise<unknown>]>([
  [
    `POST ${workItem}/safety {"a":1}`,
    () => facade.privateActOnTaskBudget(identity, "p", "i", { a: 1 }),
  ],
  [`GET ${workItem}/comments?limit=100`, () => facade.privateListTaskComments("p", "i")],
  [
    'PUT /v1/projects/p/lanes/l {"expectedRevision":2,"size":3}',
    () => facade.privateResizeWorkLanePool("p", "l", 2, 3),
  ],
  [
    'POST /v1/machines/m/computer/takeover/act {"id":"r","action":"stop"}',
    () => facade.privateStopComputerRun("m", "r"),
  ],
  [
    'POST /v1/desktop/qa-update/request {"currentCommit":"a","candidateCommit":"b"}',
    () => facade.privateRequestQaUpdate(null, "a", "b"),
  ],
  ["POST /v1/files/upload bytes", () => facade.privateUploadFileAttachment("bytes")],
  [
    'POST /v1/authz/requests/r/decide {"choiceId":"once"}',
    () => facade.privateDecideAuthorizationRequest("r", "once"),
  ],
  [
    'POST /v1/health/actions/a {"findingId":"f"}',
    () => facade.privateRunHealthFindingAction(identity, "f", "a"),
  ],
  [
    'POST /v1/machines/m/line-worker-rpc {"method":"line.worker.set","params":{"enabled":true}}',
    () => facade.privateSetMachineLineWorker(identity, "m", true),
  ],
  [
    'POST /v1/machines/m/tools-rpc {"method":"tools.view.close","params":{"viewId":"v"}}',
    () => {
      // The host is looked up inside the function, at which point the test body has already
      // installed it.
      const owner = { host: getDefaultZanvoZodaHost(), identity, assertCurrent: vi.fn() };
      return facade.privateCloseToolsView(owner, "m", "v");
    },
  ],
])("the host receives %s", async (expected, send) => {
  const requests: string[] = [];
  setTestHost({
    answer: (path, { method = "GET", body = "" }) => {
      // Trimming removes the trailing space that a request without a body would leave, as in the
      // comments row.
      requests.push(`${method} ${path} ${body}`.trim());
      return Response.json({});
    },
  });
  await send();
  // Comparing the whole list also proves that the call sent exactly one request.
  expect(requests).toEqual([expected]);
});
