/*
 * Pins down which texts the route parser accepts, with one table of paths and their exact routes
 * and one of paths that must give null. Further tests cover the rebuilding of a route from
 * separate search parameters and the helpers that derive a session surface, home tab or product
 * from a parsed route. Many refused paths differ from an accepted one in a single detail, so a
 * loosened rule shows up as one failing row.
 */
import { routeProduct } from "@zanvo/zoda/desktop/productPolicy";
import { expect, test } from "vitest";
import { activeSessionRouteSurface, homeTabForCanonicalRoute } from "../canonicalRoute";
import { parseCanonicalRoutePath, parseCanonicalRouteWithSearchParams } from "./parseRoute";

/**
 * Has the 64 hexadecimal digits that a report hash must have, and doubles as the source map
 * generation id.
 */
const HEX = "a".repeat(64);
/**
 * A complete mapped screen query. The rows that use it are refused because of what they add or
 * where they put it, not because of the ids.
 */
const SCREEN = `workspaceId=w&sourceMapGenerationId=${HEX}&mapNodeId=screen:a&screenId=mapped-${"0".repeat(24)}`;
/**
 * Names the work item "t1", so it fits the task path "t1" and is refused on "t2".
 */
const ATTEMPT = "workItemRevision=3&workItemId=t1&attemptId=try1";
/**
 * What the Develop rows have in common; each adds its own subtab and task by spreading it.
 */
const DEVELOP = { type: "project", projectId: "p", section: "intelligence", app: "develop" };

// What the builders write is covered by the round trip; these are aliases, fallbacks and queries.
test.each([
  ["  ", { type: "home" }],
  ["/home/machines", { type: "machines" }],
  [" /sessions/abc#frag ", { type: "session", sessionId: "abc", section: null }],
  ["/sessions/imported", { type: "sessions-imported" }],
  ["/lines/foo/bar", { type: "lines", section: "runs" }],
  [
    "/lines/projects/p/runs/external",
    { type: "lines", section: "runs", projectId: "p", runId: "external", runSource: "line" },
  ],
  ["/develop/projects", { type: "develop", allProjects: true }],
  ["/develop/projects/", { type: "develop" }],
  ["/develop/projects/p/tasks", DEVELOP],
  [
    `/develop/projects/p/tasks/t1?${ATTEMPT}`,
    { ...DEVELOP, subtab: "work", taskId: "t1", taskTab: "steps" },
  ],
  ["/develop/projects/p/qa?scenarioId=b&packageId=a", { ...DEVELOP, subtab: "qa" }],
  [
    "/project/p/intelligence/%71a",
    { type: "project", projectId: "p", section: "intelligence", subtab: "qa" },
  ],
  ["/project-settings/p/other", { type: "project-settings", projectId: "p", section: "profile" }],
  ["/project-settings/p", { type: "project-settings", projectId: "p" }],
  ["/shift", { type: "shift", section: "today" }],
  ["/shift/knowledge/xyz", { type: "shift", section: "knowledge", knowledgeTab: "search" }],
  ["/shift/sources/syncs", { type: "shift", section: "sources", sourcesTab: "syncs" }],
  ["/shift/entity/ticket", { type: "shift", section: "entity", entityId: "ticket" }],
  ["/shift/meeting/m", { type: "shift", section: "meeting", id: "m" }],
  ["/shift/services", { type: "shift", section: "services", service: "outlook", view: "all" }],
  [
    "/flow/instances/d/overview",
    { type: "flow", section: "instances", definitionId: "d", instanceId: "overview" },
  ],
  ["/flow/recordings?record=1&request=12", { type: "flow", section: "recordings" }],
  [
    `/settings/connected-apps/consent?request=${"x".repeat(43)}`,
    { type: "settings", section: "connected-apps" },
  ],
  ["/studio", { type: "studio", section: "home", projectId: null }],
  ["/studio/projects/p/journeys?", { type: "studio", section: "journeys", projectId: "p" }],
  [
    "/studio/projects/p/recordings/edit",
    { type: "studio", section: "recordings", projectId: "p", recordingId: "edit" },
  ],
])("%s is a route", (path, route) => {
  // Strict equality also tells an undefined key from an absent one, so a route must leave out the
  // optional fields it does not use.
  expect(parseCanonicalRoutePath(path)).toStrictEqual(route);
});

test.each([
  "#x",
  "/demo",
  "/sessions/new",
  "/sessions/%20",
  "/sessions/%E0%A4%A",
  "/sessions/s?x=1",
  "/sessions/s#a?b",
  "/lines/projects/p/runs#a?pipeline=b",
  "/sessions/s/files/~zz",
  "/lines/projects/p/runs/%20r",
  "/lines/projects/%E0",
  "/lines/runs?pipeline=x",
  "/lines/projects/p/runs?pipeline=a&pipeline=b",
  "/lines/projects/p/runs?pipeline=%20a",
  " /flow/recordings?record=1",
  "/shift/services/calendar/all",
  "/shift/services/constructor/all",
  "/shift/today/a/b/c/d/e",
  "/flow/project/p/project/q/overview",
  "/flow/designer/d/x",
  "/flow/recordings?request=12&record=1",
  "/flow/project/p/recordings?record=1",
  "/projects/p",
  "/projects/p/overview/work",
  "/machines/m",
  "/home/projects",
  "/marketplace/packages/p/overview",
  `/settings/connected-apps/consent?request=${"x".repeat(44)}`,
  "/develop/projects/p/qa?packageId=a%2E1&scenarioId=b",
  "/develop/projects/p/docs?journeyId=j",
  `/develop/projects/p/tasks/t2?${ATTEMPT}`,
  `/develop/projects/p/map?${SCREEN}&x=1`,
  `/projects/p/intelligence/map?${SCREEN}`,
  `/analytics/comparisons/reports/run/a/1000001/${HEX}`,
  `/analytics/comparisons/reports/case/a/1/${HEX}/arms/x`,
  "/studio/constructor",
  "/studio/runs/r1",
  "/studio/mocks?packageId=a&scenarioId=b",
  "/studio/projects/p/overview?",
  "/studio/projects/p/runs/r1/edit",
  "/studio/projects/p/runs/-x",
  "/studio/projects/p/journeys?revisionId=r",
  "/studio/projects/p/mocks?packageId=a&scenarioId=b&workspaceId=",
  `/studio/projects/p/mocks?${SCREEN}&packageId=a`,
  "/studio/projects/./overview",
  "/studio/projects/%2e%2E/journeys?",
  "/sessions/%2E",
  "/sessions/s/browse/..",
])("%s is not a route", (path) => {
  // Rows with broken escapes, such as "/sessions/%E0%A4%A", also prove that the parser returns
  // null instead of throwing.
  expect(parseCanonicalRoutePath(path)).toBeNull();
});

test("search parameters are applied only to routes that carry a query", () => {
  // This path is a project's run list, the only Lines page that takes a query.
  const runs = (params: Record<string, string | string[]>) =>
    parseCanonicalRouteWithSearchParams("/lines/projects/p/runs", params);
  // The `projectId` parameter is skipped as a path parameter, so "p" from the path wins over
  // "other".
  expect(runs({ pipeline: "main", projectId: "other" })).toMatchObject({
    projectId: "p",
    pipelineFilter: "main",
  });
  // With the only parameter skipped, no query is left and the plain route comes back.
  expect(runs({ section: "x" })).toEqual({ type: "lines", section: "runs", projectId: "p" });
  // Both values are appended, which makes a repeated key, and the parser refuses that as it does
  // in a written link.
  expect(runs({ pipeline: ["a", "b"] })).toBeNull();
  // The same unknown key that voids a run list is ignored for a session, which has no query to
  // check it against.
  expect(runs({ other: "a" })).toBeNull();
  expect(parseCanonicalRouteWithSearchParams("/sessions/s", { other: "a" })).toMatchObject({
    sessionId: "s",
  });
  // A missing path stands for the launcher path, which is the home page.
  expect(parseCanonicalRouteWithSearchParams(undefined, {})).toEqual({ type: "home" });
});

test("a route names its session surface, home tab and product", () => {
  // The escaped slash must reach the surface decoded, as "a/b".
  const files = parseCanonicalRoutePath("/sessions/s/files/a~2Fb");
  expect(activeSessionRouteSurface(files, "s")).toEqual({ section: "files", targetPath: "a/b" });
  // A surface belongs to one session; asking for another gives null.
  expect(activeSessionRouteSurface(files, "other")).toBeNull();
  // Comparisons have no tab of their own and light up the analytics tab.
  expect(homeTabForCanonicalRoute(parseCanonicalRoutePath("/analytics/comparisons"))).toBe(
    "analytics",
  );
  // A Develop link is a project route, and its product is "intelligence".
  expect(routeProduct(parseCanonicalRoutePath("/develop/projects/p"))).toBe("intelligence");
});
