/*
 * Runs the project stores, requests and parsers against scripted server responses, which are used
 * up in the order given. The stores live in module state, so they are cleared before each test.
 * Store tests seed lists with `hydrateServerProjects` or a load, then change them through requests
 * or direct cache calls and read back the ids of a scope. The last two tests feed raw records
 * straight to the parsers.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { beforeEach, expect, test, vi } from "vitest";
import { serverProjectStore } from "./serverProjects/projectStores";
import { parseServerProject } from "./serverProjects/serverProject";
import {
  clearServerProjectsCache,
  createServerProject,
  deleteServerProject,
  ensureStudioDemoProject,
  fetchServerProjectById,
  hydrateServerProjects,
  parseProjectMagenticTeam,
  parseServerProjectList,
  patchServerProjectCache,
  refreshServerProjects,
  type ServerProjectScope,
  upsertServerProjectCache,
  useServerProjects,
} from "./useServerProject";

/**
 * A raw entry as the server sends it. The changes are spread last, so they can spoil a default as
 * well as add optional fields.
 */
function project(id: string, changes: object = {}) {
  return {
    id,
    title: id,
    notesCount: 0,
    filesCount: 0,
    sessionsCount: 0,
    tasksCount: 0,
    createdAt: 1,
    updatedAt: 1,
    ...changes,
  };
}

const idsIn = (scope: ServerProjectScope) =>
  serverProjectStore(scope)
    .getSnapshot()
    .projects.map(({ id }) => id);

beforeEach(clearServerProjectsCache);

// The first response has a negative count and fails parsing; the second is valid.
test("views share one load; after a failure only a refresh loads again", async () => {
  const { requests } = scriptResponses([project("a", { tasksCount: -1 })], [project("a")]);
  const show = () => renderHook(() => useServerProjects({ scope: "work" })).result;
  const view = show();
  // This second view mounts while the first one's load is pending and has to join it.
  expect(show().current.loading).toBe(true);
  await waitFor(() =>
    expect(view.current.error).toBe("Project list entry 0 has an invalid tasksCount."),
  );
  // A view mounted after the failure shows the stored error instead of sending another request.
  expect(show().current.status).toBe("error");
  // `refresh` is passed on without its object, so it must work without a `this`.
  await act(view.current.refresh);
  expect(view.current).toMatchObject({
    status: "ready",
    projects: [{ id: "a", description: null }],
  });
  // Three views and one refresh add up to two requests: the failed load and the retry.
  expect(requests.map(({ path }) => path)).toEqual([
    "/v1/projects?scope=work",
    "/v1/projects?scope=work",
  ]);
});

test.each([
  ["a local change", () => patchServerProjectCache("a", { title: "New" }), ["a"]],
  ["clearing", clearServerProjectsCache, []],
])("%s drops a load in flight", async (_name, interrupt, expected) => {
  scriptResponses([project("stale")]);
  hydrateServerProjects([project("a")]);
  const load = refreshServerProjects();
  // Runs before the response has been handled, so the load finishes after the interruption and its
  // "stale" entry must not appear.
  interrupt();
  await load;
  expect(idsIn("all")).toEqual(expected);
});

test("creating, patching and deleting keep each scope's list right", async () => {
  scriptResponses(
    project("new", { isWork: true, initialWorkspaceId: "w1" }),
    new Response(null, { status: 204 }),
  );
  hydrateServerProjects([project("a"), project("b"), project("c", { isWork: 1 })]);
  await createServerProject("New");
  patchServerProjectCache("a", { isWork: true });
  await deleteServerProject("c");
  // The new project goes to the front. Once patched to work, "a" is gone from the personal list
  // but is not added to the work list.
  expect([idsIn("all"), idsIn("work"), idsIn("personal")]).toEqual([
    ["new", "a", "b"],
    ["new"],
    ["b"],
  ]);
});

test("a project created for the previous account stays out of the next one's list", async () => {
  // The response is a function, so the account switch happens while the creation request is under
  // way.
  scriptResponses(() => {
    clearServerProjectsCache();
    hydrateServerProjects([]);
    return project("old", { initialWorkspaceId: "w1" });
  });
  await createServerProject("Old");
  expect(idsIn("all")).toEqual([]);
});

test("a project created during the first load does not replace that load's list", async () => {
  scriptResponses([project("new"), project("a")]);
  const load = refreshServerProjects();
  // No list has been loaded yet, so unlike the patch in the test above, this insertion must let
  // the pending load deliver both entries.
  upsertServerProjectCache(parseServerProject(project("new")));
  await load;
  expect(idsIn("all")).toEqual(["new", "a"]);
});

test("the Studio demo is created only as the given account", async () => {
  const demo = project("demo", {
    origin: "import",
    importSourceKey: "system:studio-release-board",
    initialWorkspaceId: "w1",
  });
  const fetchForIdentity = vi.spyOn(scriptResponses(demo).host.api, "fetchForIdentity");
  const identity = { accountId: "account-1", serverUrl: "https://code.example" };
  expect(await ensureStudioDemoProject(identity)).toMatchObject(demo);
  // The identity must be passed along with the request, rather than left to whichever account is
  // active.
  expect(fetchForIdentity.mock.calls).toMatchObject([
    [identity, "/v1/studio/demo-project", { method: "POST" }],
  ]);
});

test("an embedded target's listing is split by scope", async () => {
  const listProjects = async () => [project("a"), project("b", { isWork: true })];
  // `listProjects` takes no scope, so the caller has to filter by `isWork`. Looking up "b" by id
  // still works although the personal list leaves it out.
  setTestHost({
    targetRuntime: {
      embeddedTarget: { executionEnvironmentId: "e1", machineId: "m1", listProjects },
    },
  });
  await refreshServerProjects("personal");
  expect(idsIn("personal")).toEqual(["a"]);
  expect(await fetchServerProjectById("b")).toMatchObject({ id: "b" });
});

test("single requests report what the server refused or left out", async () => {
  // One response for each of the first four calls: a 404 reads as null, a 403 rejects with the
  // server's message, and the two projects lack a workspace id and the demo's import fields
  // respectively. The ".." id is rejected for its path.
  scriptResponses(
    new Response("gone", { status: 404 }),
    Response.json({ error: "No access" }, { status: 403 }),
    project("a"),
    project("a", { initialWorkspaceId: "w1" }),
  );
  expect(await fetchServerProjectById("a")).toBeNull();
  await expect(fetchServerProjectById("a")).rejects.toThrow("403: No access");
  await expect(createServerProject("A")).rejects.toThrow("missing its initial workspace id");
  await expect(
    ensureStudioDemoProject({ accountId: "account-1", serverUrl: "https://code.example" }),
  ).rejects.toThrow("did not confirm the Studio demo");
  await expect(fetchServerProjectById("..")).rejects.toThrow("The request path is invalid.");
});

// A `zoda` key in the sent record is read as `code`; a value that is not a record becomes an
// incomplete result.
test.each([
  [
    { status: "ready", zoda: "ok" },
    { status: "ready", code: "ok" },
  ],
  ["ready", { status: "incomplete", code: "initialization_result_invalid" }],
])("the initialization %j reads as %j, and a bad team is left out", (sent, read) => {
  // An invalid team costs the entry only that field, not its place in the list.
  const [parsed] = parseServerProjectList([
    project("a", { projectIntelligenceInitialization: sent, magenticTeam: {} }),
  ]);
  expect(parsed?.projectIntelligenceInitialization).toEqual(read);
  expect(parsed).not.toHaveProperty("magenticTeam");
});

// The changes apply to the manager alone, so "planner" leaves the team without a manager role, and
// " Lead" fails on its leading space.
test.each([
  [{}, true],
  [{ roleId: "planner" }, false],
  [{ model: "Auto" }, false],
  [{ label: " Lead" }, false],
  [{ reasoning: "minimal" }, false],
])("a team whose manager has %j is accepted: %s", (changes, accepted) => {
  const role = (roleId: string) => ({
    roleId,
    label: "Role",
    model: "large",
    reasoning: "auto",
    integrationAccountId: "i1",
  });
  const team = {
    digest: "a".repeat(64),
    teamRoles: [{ ...role("manager"), ...changes }, role("coder_1"), role("reviewer")],
  };
  // The unknown `extra` field is dropped from an accepted team.
  expect(parseProjectMagenticTeam({ ...team, extra: 1 })).toEqual(accepted ? team : undefined);
});
