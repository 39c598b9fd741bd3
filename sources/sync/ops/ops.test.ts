/*
 * Exercises the session, workspace and analytics operations through the default host, which a case
 * installs before calling them unless it tests the host's absence. Two helpers supply that host:
 * setTestHost takes operations or an HTTP answer as functions, while createRoutedHost answers from
 * a table keyed by method and path and records the requests. The assertions then look at the
 * returned value or error, the requests that went out, or the store's snapshot. The default host
 * is module state shared by the cases, so it is cleared after each one together with the settled
 * reads.
 */
import { createRoutedHost } from "@zanvo/zoda/codeHost/testing/routedHost";
import { clearDefaultZanvoZodaHost, setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost, type TestHost } from "@zanvo/zoda/host/testing/testHost";
import { afterEach, describe, expect, test, vi } from "vitest";
import { invalidateSettledReads } from "../settledReads";
import {
  archiveSession,
  fetchAnalyticsAgents,
  fetchAnalyticsComposition,
  fetchAnalyticsDaily,
  fetchAnalyticsHeatmap,
  fetchAnalyticsModelDaily,
  fetchAnalyticsSessionBreakdown,
  fetchAnalyticsSummary,
  fetchAnalyticsTools,
  fetchAnalyticsTurns,
  fetchZodaUsageStats,
  sessionAllow,
  sessionAnswerUserInput,
  sessionDelete,
  sessionDeny,
  sessionKill,
  workspaceCreate,
  workspaceDelete,
  workspacePatch,
} from "./index";
import { listZanvoZodaMachineDirectory } from "./machineOps";
import { sync } from "./syncFacade";

// The case about hiding and archiving depends on this: it installs nothing and expects
// archiveSession to report that there is no default host.
afterEach(() => {
  clearDefaultZanvoZodaHost();
  invalidateSettledReads();
});

// Without arguments the test host lacks these operations, so the calls take their different
// fallbacks: sendMessage throws, sessionKill builds an unsuccessful outcome and
// subscribeQueuedMessages reports an empty queue.
test("a host without an operation gives an error, an outcome or a neutral value", async () => {
  setTestHost();
  await expect(sync.sendMessage("s", "hi")).rejects.toThrow(
    "This Zanvo Zoda host does not support sending messages.",
  );
  await expect(listZanvoZodaMachineDirectory("m", "/")).rejects.toThrow(
    "Machine directory browsing is not available in this host.",
  );
  expect(await sessionKill("s")).toEqual({
    success: false,
    message: "This Zanvo Zoda host does not support killing sessions.",
  });
  const listener = vi.fn();
  sync.subscribeQueuedMessages("s", listener);
  // Read from the outside in: one call, with one argument, which is an empty array. It can be
  // checked at once because the fallback calls the listener before it returns.
  expect(listener.mock.calls).toEqual([[[]]]);
});

test("hiding and archiving do not throw without a host", async () => {
  sync.onSessionHidden("s");
  // archiveSession looks the host up inside its try block, so the lookup error arrives as the
  // outcome's message.
  expect(await archiveSession("s")).toMatchObject({
    success: false,
    message: expect.stringContaining("No default"),
  });
});

// The owner can change in two ways: another account's host becomes the default, or the same host
// stays and its store loses the account's data.
test.each<[string, (host: TestHost) => unknown]>([
  ["replaced", () => setTestHost({ accountId: "other" })],
  ["cleared", (host) => host.store.getSnapshot().clearAccountData()],
])("a permission answer fails when the account was %s meanwhile", async (_name, change) => {
  // The change runs inside allowPermission, which answerAsOwner calls after capturing the owner
  // and before checking it. Reading host in the callback works because it runs after the
  // assignment.
  const host: TestHost = setTestHost({
    sessions: { allowPermission: async () => void change(host) },
  });
  await expect(sessionAllow("s", "r")).rejects.toThrow("The permission request owner changed.");
});

test("a denial and a question's answer reach the agent, and a stale answer is explained", async () => {
  const ANSWER = "POST /v1/agent-sessions/s1/permission/answer";
  const { routes, requests } = createRoutedHost({ [ANSWER]: { ok: true } });
  // The reason comes after the whole PermissionAnswer tuple, so the optional places before it must
  // be filled, here partly with undefined.
  await sessionDeny("s1", "r1", undefined, undefined, "denied", "Too risky.");
  // The route table stays live, so a replaced entry changes the next response. Both kinds of
  // answer go to this one path and differ in their body.
  routes[ANSWER] = { ok: false, error: "stale" };
  await expect(
    sessionAnswerUserInput("s1", "r2", { state: "answered", text: "Blue" }),
  ).rejects.toThrow("The agent is no longer waiting for that answer.");
  // The stale answer is recorded too, which shows that its error came from the response and not
  // from a check before sending.
  expect(requests.map(({ body }) => body)).toMatchObject([
    { request_id: "r1", decision: "deny", reason: "Too risky." },
    { request_id: "r2", response_type: "user_input", text: "Blue" },
  ]);
});

test("archiving during an account switch creates no session in the next account", async () => {
  // The second setTestHost call takes over as default, and archiveSession's callback then puts
  // this first host back in the middle of the operation.
  const next = setTestHost({ accountId: "other" });
  setTestHost({ sessions: { archiveSession: async () => setDefaultZanvoZodaHost(next) } });
  expect(await archiveSession("s")).toEqual({ success: true });
  // This store does not hold "s", so the has check in archiveSession skips the flag. The outcome
  // is still a success because the archiving itself finished.
  expect(next.store.getSnapshot().sessions.size).toBe(0);
});

test.each([true, false])("the store follows a deletion whose success is %s", async (success) => {
  const { store } = setTestHost({ sessions: { deleteSession: async () => ({ success }) } });
  store.getSnapshot().applySessions([{ id: "s" }]);
  await sessionDelete("s");
  // With success true the session must be gone, so has gives false; with false the record has to
  // stay.
  expect(store.getSnapshot().sessions.has("s")).toBe(!success);
});

test("workspace fields reach the server, and the store's record comes back", async () => {
  const row = { id: "w2", title: "App", executionEnvironmentId: "e1" };
  const { routes, requests, state } = createRoutedHost({
    "POST /v1/workspaces": row,
    "PATCH /v1/workspaces/w2": row,
    "DELETE /v1/workspaces/w2": {},
    "GET /v1/workspaces": [row],
  });
  const created = await workspaceCreate({ title: "App", cwd: "/app", projectId: "p1" });
  // toBe compares identity: the result is the very object that the list refresh put into the
  // store, not a copy built from the response.
  expect(created).toBe(state().workspaces.get("w2"));
  // The two nulls were not passed in. They come from the defaults that workspaceCreate spreads
  // before the caller's fields.
  expect(requests[0]?.body).toMatchObject({
    title: "App",
    cwd: "/app",
    labelsJson: null,
    rulesMd: null,
  });
  await workspacePatch("w2", { title: "Renamed" });
  // Index 1 is the list refresh that follows the creation, so the patch is at index 2. toEqual
  // also proves that fields missing from the patch are not sent as null.
  expect(requests[2]?.body).toEqual({ title: "Renamed" });
  // The list stops naming w2, as a server's list would after the deletion.
  routes["GET /v1/workspaces"] = [];
  await workspaceDelete("w2");
  expect(state().workspaces.has("w2")).toBe(false);
});

test("a created workspace that the list does not show yet is built from the response", async () => {
  createRoutedHost({
    "POST /v1/workspaces": { id: "w2", title: "App", cwd: "/app", executionEnvironmentId: "e1" },
    "GET /v1/workspaces": [],
  });
  // Title and cwd come from the response because the call gives neither. Of the labels, " Web " is
  // trimmed and lowercased to "web", and the blank one is dropped.
  expect(await workspaceCreate({ projectId: "p1", labelsJson: [" Web ", ""] })).toMatchObject({
    id: "w2",
    title: "App",
    cwd: "/app",
    labelsJson: ["web"],
    state: "ready",
  });
});

test("a host without a list refresh needs none, and its store may remove deleted workspaces", async () => {
  // A host summary says name and path where the store's record says title and cwd, so the
  // expectation below also covers the renaming.
  const summary = { id: "w2", name: "App", path: "/app", executionEnvironmentId: "e1" };
  const removeWorkspace = vi.fn();
  const host = setTestHost({
    workspaces: {
      createWorkspace: async () => summary,
      updateWorkspace: async () => undefined,
      deleteWorkspace: async () => undefined,
    } as never,
  });
  // The stub returns this one fixed state from now on. It never holds w2, so creating and patching
  // both have to build their result instead of finding it in the store.
  const state = { ...host.store.getSnapshot(), removeWorkspace };
  vi.spyOn(host.store, "getSnapshot").mockReturnValue(state);
  expect(await workspaceCreate({})).toMatchObject({ id: "w2", title: "App", cwd: "/app" });
  // The environment id is needed here: without a stored record the result is built from the patch
  // alone, and normalizeWorkspace throws when the id is missing.
  await workspacePatch("w2", { title: "Renamed", executionEnvironmentId: "e1" });
  await sync.refreshWorkspaces();
  await workspaceDelete("w2");
  expect(removeWorkspace).toHaveBeenCalledWith("w2");
});

describe("analytics", () => {
  // The one known call matters: a later case sets it to 0 while the cost stays 5, and that makes
  // the row invalid.
  const cost = { costMicros: 5, knownCostCalls: 1, unknownCostCalls: 0, model: "m" };
  const day = { ...cost, day: "2026-01-02", totalTokens: null };

  test("valid rows pass through with their other fields", async () => {
    const answer = vi.fn((_path: string) => Response.json({ rows: [day] }));
    setTestHost({ answer });
    expect(await fetchAnalyticsSummary("project", "a b")).toEqual([day]);
    expect(await fetchAnalyticsHeatmap()).toEqual([day]);
    // The space in "a b" must be encoded as %20, and a heatmap read without an argument asks for
    // 365 days.
    expect(answer.mock.calls.map(([path]) => path)).toEqual([
      "/v1/analytics/summary?scope=project&projectId=a%20b",
      "/v1/analytics/heatmap?days=365",
    ]);
  });

  // The query is part of the route key, so a wrong parameter would miss the table. "a&b" has to
  // become a%26b, or the ampersand would start a new parameter, and account scope leaves out the
  // id it was given.
  test.each<[string, () => Promise<unknown>]>([
    ["tools?scope=session&sessionId=a%26b", () => fetchAnalyticsTools("session", "a&b")],
    ["turns?scope=account", () => fetchAnalyticsTurns("account", "unused")],
    ["daily?days=30", () => fetchAnalyticsDaily()],
    ["model-daily?days=7", () => fetchAnalyticsModelDaily(7)],
    ["agents?sessionId=a%26b", () => fetchAnalyticsAgents("a&b")],
  ])("rows are read from %s", async (route, read) => {
    createRoutedHost({ [`GET /v1/analytics/${route}`]: { rows: [day] } });
    expect(await read()).toEqual([day]);
  });

  test("single records are returned as the server sent them", async () => {
    createRoutedHost({
      "GET /v1/analytics/composition?scope=project": cost,
      "GET /v1/usage?workspaceId=a%26b": { tokens: 3 },
    });
    expect(await fetchAnalyticsComposition("project")).toEqual(cost);
    expect(await fetchZodaUsageStats("a&b")).toEqual({ tokens: 3 });
    expect(await fetchZodaUsageStats()).toBeNull();
  });

  test("one invalid row empties a list and fails a day series", async () => {
    // One answer serves both reads. Its first row is valid, so the results show that neither read
    // keeps the good part of a bad list.
    setTestHost({ answer: () => Response.json({ rows: [day, { ...day, knownCostCalls: 0 }] }) });
    expect(await fetchAnalyticsSummary("account")).toEqual([]);
    await expect(fetchAnalyticsHeatmap()).rejects.toThrow("Usage history is unavailable.");
  });

  test("a refused or impossible record read gives null", async () => {
    const answer = vi.fn(() => Response.json(cost, { status: 404 }));
    setTestHost({ answer });
    expect(await fetchAnalyticsSessionBreakdown("s")).toBeNull();
    // URL parsing would resolve a ".." segment to the parent path, so this id is refused before
    // sending. The call count of 1 below belongs to the first read.
    expect(await fetchAnalyticsSessionBreakdown("..")).toBeNull();
    expect(answer).toHaveBeenCalledTimes(1);
  });
});
