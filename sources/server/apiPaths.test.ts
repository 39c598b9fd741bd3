/*
 * Checks the request path builders from the outside, by the strings they return and the errors
 * they throw. The first table fixes exact paths, the next two fix the errors for unknown names and
 * for values that would change the route. The last test calls the module's exported builders with
 * hostile ids, so a builder added later is covered without a new entry.
 */
import { expect, test } from "vitest";
import * as paths from "./apiPaths";

// The paths are built while the table is evaluated, before a test runs, so a builder that throws
// here stops the whole file from loading. Several rows differ only in colons: Project Intelligence
// routes keep them, while the task outcome and usage routes escape them.
test.each([
  [paths.sessionPath("a b/ü"), "/v1/sessions/a%20b%2F%C3%BC"],
  [paths.sessionMessagesPath("team:s1"), "/v3/sessions/team%3As1/messages"],
  [
    paths.projectIntelligencePath("team:alpha", "publications.prepare", "claimId=c7"),
    "/v1/projects/team:alpha/intelligence/publications/prepare?claimId=c7",
  ],
  [
    paths.projectIntelligencePath("p 1", "records", new URLSearchParams({ kind: "a b" })),
    "/v1/projects/p%201/intelligence/records?kind=a+b",
  ],
  [paths.providesConfigurationRoot("?"), "/v1/contribution-configuration"],
  [paths.providesConfigurationRoot("?a=?"), "/v1/contribution-configuration?a=?"],
  [
    paths.projectIntelligenceSourcePassagePath("p", "e:1", 3),
    "/v1/projects/p/intelligence/evidence/e:1/revisions/3/passage",
  ],
  [
    paths.projectIntelligenceAuthoredSubmissionPath("p", "w:1", "o", "side panel", 2),
    "/v1/projects/p/intelligence/authored-work-items/w:1/operations/o?surface=side+panel&submissionSchemaVersion=2",
  ],
  [
    paths.projectIntelligenceAuthoredSubmissionPath("p", "w", "o", "panel"),
    "/v1/projects/p/intelligence/authored-work-items/w/operations/o?surface=panel",
  ],
  [
    paths.projectIntelligenceWorkItemPath("p:1", "w:1", "start:now"),
    "/v1/projects/p:1/intelligence/work-items/w:1/start:now",
  ],
  [
    paths.projectIntelligenceTaskOutcomePath("p:1", "w:1", "done"),
    "/v1/projects/p%3A1/intelligence/work-items/w%3A1/done",
  ],
  [
    paths.projectIntelligenceUsagePath("team:alpha"),
    "/v1/projects/team%3Aalpha/intelligence/usage",
  ],
  [paths.searchStatusPath("m 1"), "/v1/search/status?machineId=m%201"],
  [paths.searchStatusPath(""), "/v1/search/status"],
  [paths.connectionsInventoryPath(), "/v1/connections"],
  [paths.connectionsInventoryPath(null, 50), "/v1/connections?limit=50"],
  [paths.connectionsInventoryPath("a b", 0), "/v1/connections?cursor=a+b"],
  [paths.mcpPendingAuthorizationPath("a", "approve"), "/v1/mcp/authorize/pending/a/approve"],
  [
    paths.providesConfigurationItem("i", "oauth.refresh"),
    "/v1/contribution-configuration/i/oauth/refresh",
  ],
  [paths.providesConfigurationItem("i"), "/v1/contribution-configuration/i"],
  [paths.browserApiPath("tabs.close"), "/v1/browser/tabs/close"],
])("%s", (path, expected) => {
  expect(path).toBe(expected);
});

// The calls are wrapped in functions so that the error arises inside `expect`. Names such as
// "constructor" and "__proto__" exist on every plain object and would be found by a bare property
// read of the route table.
test.each([
  [
    () => paths.projectIntelligencePath("p", "grants"),
    "Unknown Project Intelligence route: grants",
  ],
  [() => paths.browserApiPath("constructor"), "Unknown browser API route: constructor"],
  [
    () => paths.providesConfigurationAction("__proto__"),
    "Unknown contribution configuration action: __proto__",
  ],
  [
    () => paths.providesConfigurationItem("i", "toString"),
    "Unknown contribution configuration item action: toString",
  ],
  [
    () => paths.mcpPendingAuthorizationPath("a", "revoke"),
    "Unknown pending authorization action: revoke",
  ],
  [
    () => paths.projectIntelligenceAuthoredSubmissionPath("p", "w", "o", "panel", 3),
    "Unsupported authored submission version",
  ],
])("an unknown route name throws before any request: %#", (build, message) => {
  expect(build).toThrow(message);
});

// A URL parser reads "%2E" as a dot and, for http addresses, a backslash as a slash. That is why
// ".%2E" and "\.." are refused like "..", and "done?force=true" because it would start a query.
test.each([
  () => paths.sessionPath(".."),
  () => paths.workspacePath("."),
  () => paths.projectIntelligenceRecordPath("p", "..", "r"),
  () => paths.projectIntelligencePath("..", "records"),
  () => paths.projectIntelligenceWorkItemPath("p", "w", ".%2E"),
  () => paths.projectIntelligenceWorkItemPath("p", "w", "a/../../delete"),
  () => paths.projectIntelligenceTaskOutcomePath("p", "w", "done?force=true"),
  () => paths.projectIntelligenceTaskOutcomePath("p", "w", "\\.."),
  () => paths.extensionAssetPrefix(".."),
])("an id cannot redirect to another endpoint: %#", (build) => {
  expect(build).toThrow("The request path is invalid.");
});

test("file paths are recognized", () => {
  expect(paths.isFileContentPath(paths.fileContentPath("f1"))).toBe(true);
  // Shares the letters of "/v1/files" but not the slash after them, which the check requires.
  expect(paths.isFileContentPath("/v1/filesystem")).toBe(false);
  expect(paths.isFileContentPath({})).toBe(false);
});

test("no builder lets an argument add or remove a path segment", () => {
  // These two are taken out because they return no path: one gives a boolean, the other a single
  // segment.
  const { isFileContentPath: _, encodeProjectIntelligencePathSegment: __, ...builders } = paths;
  for (const [name, builder] of Object.entries(builders)) {
    for (const id of ["..", "a/../b"]) {
      let path: string;
      try {
        // `length` counts the parameters before the first one with a default value, so the
        // authored submission builder gets four ids and keeps version 1. A builder without
        // parameters is called with none.
        path = Reflect.apply(builder, undefined, Array(builder.length).fill(id));
      } catch (error) {
        // A builder may refuse the id, but only with one of the module's own errors; another
        // exception, such as a failed property read, fails the test.
        expect(String(error), name).toMatch(/path is invalid|Unknown /);
        continue;
      }
      // Parsing resolves dot segments, so the pathname equals the text before "?" only when there
      // was nothing to resolve. An escaped "a%2F..%2Fb" stays one segment and passes.
      expect(new URL(path, "https://code.example").pathname, name).toBe(path.split("?")[0]);
    }
  }
});
