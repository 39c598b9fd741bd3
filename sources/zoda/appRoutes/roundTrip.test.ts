/*
 * Checks that the path builders and parseCanonicalRoutePath undo each other. builtRoutes turns
 * three ids into pairs of a path and its expected route. The first test feeds it random awkward
 * ids and parses each path twice, as built and as the URL class rewrites it. The tables after it
 * cover fixed paths, exact encodings and the errors for bad input. A new builder that takes ids is
 * covered by adding a pair to builtRoutes.
 */
import { seededRandom } from "@zanvo/zoda/testing/seededRandom";
import { expect, test } from "vitest";
import * as routes from "./index";

/**
 * Fragments that can break a path when they are joined into an id. "/", "?", "#" and "\\" can end
 * a segment, as URL parsing treats a backslash like a slash for https. "%2F" and "~20" look like
 * escapes and would change if they were decoded once too often. "+", "&" and "=" matter in
 * queries, and dots can form segments that a browser resolves. "__proto__" tests lookups in plain
 * objects, while "runs" and "external" are route words standing where an id belongs.
 */
const PIECES = [
  "a",
  "Z9",
  "/",
  "\\",
  "?",
  "#",
  "%",
  "%2F",
  "%2e",
  "~",
  "~20",
  "+",
  " ",
  "&",
  "=",
  ".",
  "..",
  ":",
  "é",
  "😀",
  "__proto__",
  "runs",
  "external",
];
/**
 * Has the length of a SHA-256 digest in hex and is used wherever a route carries one.
 */
const SHA = "b".repeat(64);

/** Each entry pairs a built path with the route that it must parse to. */
function builtRoutes(
  a: string,
  b: string,
  c: string,
): (readonly [string, routes.CanonicalRoute])[] {
  // Shared by the expected routes of a project's Develop views, which parse to the type "project"
  // with `app` set.
  const develop = {
    type: "project",
    projectId: a,
    section: "intelligence",
    app: "develop",
  } as const;
  const studio = { type: "studio", projectId: a } as const;
  // Two of the ids carry an outer space on purpose. Ticket ids are exact, so for the id "x" the
  // collection must come back as " x" and not as "x".
  const ticket = {
    packageId: a,
    providesId: b,
    sourceId: c,
    collectionId: ` ${a}`,
    recordId: `${b} `,
  };
  // Only the workspace and the map node vary with the random ids. The other two fields are
  // constants of a fixed form.
  const screen = {
    workspaceId: b,
    sourceMapGenerationId: SHA,
    mapNodeId: `screen:${c}`,
    screenId: `mapped-${"1".repeat(24)}`,
  };
  const flow = { workspaceId: b, endpointId: "items:list" };
  const scenario = { packageId: "pkg.1", scenarioId: "s-2" };
  // The revision is a number in the route, so the parser has to convert it from text: "1000000"
  // would not equal 1_000_000.
  const reference = { kind: "comparison", id: "x_1", revision: 1_000_000, sha256: SHA } as const;
  const pairId = `cmp_${"c".repeat(32)}`;
  // Some pairs test more than encoding. The device id is passed with outer spaces and expected
  // without them, while the file path has to keep its leading space. The blank requestId is
  // expected as null. The Develop QA path carries its scenario in the query, but the expected
  // route holds only the subtab. The browse path ".." shows that a dot segment survives when it is
  // a path value.
  return [
    [
      routes.machineRoutePath(a, "projects"),
      { type: "machine", machineId: a, section: "projects" },
    ],
    [routes.deviceRoutePath(` ${a} `), { type: "device", deviceId: a }],
    [routes.providerAccountRoutePath(a), { type: "provider-account", accountId: a }],
    [routes.newAgentSessionRoutePath(a), { type: "new-agent", agentPresetId: a }],
    [routes.settingsRoutePath(a), { type: "settings", section: a }],
    [routes.marketplaceRoutePath("updates"), { type: "marketplace", section: "updates" }],
    [
      routes.marketplaceImportRoutePath("mcp"),
      { type: "marketplace", section: "import", importKind: "mcp" },
    ],
    [
      routes.marketplacePackageRoutePath(a),
      { type: "marketplace", section: "discover", packageId: a, packageTab: "overview" },
    ],
    [
      routes.projectRoutePath(a, "intelligence", "lanes"),
      { type: "project", projectId: a, section: "intelligence", subtab: "lanes" },
    ],
    [routes.intelligenceRoutePath(a), { type: "project", projectId: a, section: "intelligence" }],
    [
      routes.projectSettingsRoutePath(a, "budget"),
      { type: "project-settings", projectId: a, section: "budget" },
    ],
    [routes.linesRoutePath(a, "workers"), { type: "lines", projectId: a, section: "workers" }],
    [
      routes.linesRunsRoutePath(a, b),
      { type: "lines", projectId: a, section: "runs", pipelineFilter: b },
    ],
    [
      routes.linesRunRoutePath(a, b),
      { type: "lines", projectId: a, section: "runs", runId: b, runSource: "line" },
    ],
    [
      routes.linesRunRoutePath(a, b, "external"),
      { type: "lines", projectId: a, section: "runs", runId: b, runSource: "external" },
    ],
    [routes.developRoutePath(null, "cost"), { type: "develop", section: "cost" }],
    [routes.developRoutePath(a, "planning"), { ...develop, subtab: "planning" }],
    [
      routes.developTaskRoutePath(a, b, "checks"),
      { ...develop, subtab: "work", taskId: b, taskTab: "checks" },
    ],
    [
      routes.developJourneyDocsPath(a, "j:1", b, "r"),
      {
        ...develop,
        subtab: "docs",
        journeyId: "j:1",
        journeyWorkspaceId: b,
        journeyRevisionId: "r",
      },
    ],
    [routes.developQaScenarioPath(a, scenario), { ...develop, subtab: "qa" }],
    [
      routes.developMapMappedScreenPath(a, screen),
      { ...develop, subtab: "map", mappedScreenTarget: screen },
    ],
    [routes.developMapApiFlowPath(a, flow), { ...develop, subtab: "map", mapApiFlowTarget: flow }],
    [routes.flowBlueprintsRoutePath(a), { type: "flow", section: "blueprints", definitionId: a }],
    [routes.flowDesignerRoutePath(a), { type: "flow", section: "designer", definitionId: a }],
    [routes.flowVersionsRoutePath(a), { type: "flow", section: "versions", definitionId: a }],
    [
      routes.flowInstancesRoutePath(a, b, "runs"),
      {
        type: "flow",
        section: "instances",
        definitionId: a,
        instanceId: b,
        instanceSection: "runs",
      },
    ],
    [
      routes.flowScopedRoutePath(routes.flowRunRoutePath(a, b, "logs"), c),
      {
        type: "flow",
        section: "runs",
        definitionId: a,
        runId: b,
        runSection: "logs",
        projectId: c,
      },
    ],
    [routes.workflowFileRoutePath(a), { type: "flow", section: "templates", projectId: a }],
    [routes.shiftRoutePath("tickets", ticket), { type: "shift", section: "tickets", ...ticket }],
    [
      routes.shiftEntityRoutePath("person", a),
      { type: "shift", section: "entity", entityType: "person", entityId: a },
    ],
    [
      routes.shiftServiceRoutePath("jira", "tempo"),
      { type: "shift", section: "services", service: "jira", view: "tempo" },
    ],
    [
      routes.workspaceRoutePath(a, "memory"),
      { type: "workspace", workspaceId: a, section: "memory" },
    ],
    [
      routes.workspaceResourceRoutePath(a, "team", b, "edit"),
      { type: "workspace-resource", workspaceId: a, resource: "team", slug: b, intent: "edit" },
    ],
    [
      routes.newWorkspaceSessionRoutePath(a, b),
      { type: "workspace-new-session", workspaceId: a, workItemId: b },
    ],
    [routes.sessionRoutePath(a, "/plan/"), { type: "session", sessionId: a, section: "plan" }],
    [
      routes.sessionFileRoutePath(a, ` ${b}`),
      { type: "session", sessionId: a, section: "files", targetPath: ` ${b}` },
    ],
    [
      routes.sessionBrowseRoutePath(a, ".."),
      { type: "session", sessionId: a, section: "browse", targetPath: ".." },
    ],
    [
      routes.sessionMessageRoutePath(a, b, c),
      { type: "session-message", sessionId: a, messageId: b, toolCallId: c },
    ],
    [
      routes.sessionNotificationRoutePath({ sessionId: a, requestId: " ", workflowRunId: b }),
      {
        type: "session-notification",
        sessionId: a,
        focus: "latest",
        requestId: null,
        workflowRunId: b,
      },
    ],
    [
      routes.comparisonsRoutePath(reference, "arm"),
      { type: "comparisons", reference, selectedArmId: "arm" },
    ],
    [routes.comparisonPairPath(pairId), { type: "comparisons", reference: null, pairId }],
    [routes.studioHomePath(a), { ...studio, section: "overview" }],
    [
      routes.studioScenariosPath(a, scenario, b),
      { ...studio, section: "scenarios", requestedScenario: scenario, workspaceId: b },
    ],
    [
      routes.studioMockScenarioPath(a, scenario),
      { ...studio, section: "mocks", requestedScenario: scenario },
    ],
    [
      routes.studioMockMappedScreenPath(a, { ...screen, ...scenario }),
      {
        ...studio,
        section: "mocks",
        requestedMapTarget: { ...screen, ...scenario },
        requestedScenario: scenario,
      },
    ],
    [
      routes.studioJourneysPath(a, "j", b, "r"),
      { ...studio, section: "journeys", journeyId: "j", workspaceId: b, revisionId: "r" },
    ],
    [
      routes.studioAgentTestsPath(a, b, "t.1"),
      { ...studio, section: "agent-tests", workspaceId: b, testId: "t.1" },
    ],
    [routes.studioRunsPath(a, "run-1"), { ...studio, section: "runs", runId: "run-1" }],
    [
      routes.studioRecordingsPath(a, "r1", true),
      { ...studio, section: "recordings", recordingId: "r1", edit: true },
    ],
  ];
}

test("every built path parses back to its route, also after a browser has normalized it", () => {
  // The fixed seed makes the rounds draw the same ids on each run, so a failure can be repeated.
  const random = seededRandom(16);
  const hostileId = (): string => {
    // Joins one to four pieces, so that combinations arise too: "." twice gives "..", and "%"
    // before "2F" cannot be told from a real escape. The result is trimmed because many builders
    // trim their ids and linesRunRoutePath refuses outer spaces. An untrimmed id would not come
    // back as it went in.
    const id = Array.from({ length: 1 + random.below(4) }, () => random.pick(PIECES))
      .join("")
      .trim();
    // These three ids are refused by the builders, as the table of errors below shows for blank
    // and dot segments, so another id is drawn. Dots inside a longer id, such as "a..", are kept.
    return ["", ".", ".."].includes(id) ? hostileId() : id;
  };
  for (let round = 0; round < 150; round += 1) {
    const [a, b, c] = [hostileId(), hostileId(), hostileId()];
    for (const [path, route] of builtRoutes(a, b, c)) {
      // The URL class resolves dot segments and turns backslashes into slashes, as a browser does.
      // The host only serves to make the path absolute. The hash is not taken along, so an
      // unencoded "#" in an id would cut off the rest of the path and fail the comparison.
      const { pathname, search } = new URL(path, "https://app.test");
      // The strict comparison also fails on a key that is present but undefined, so optional
      // fields have to be left out of the route altogether. The second argument of `expect` shows
      // the path when a check fails.
      expect(routes.parseCanonicalRoutePath(path), path).toStrictEqual(route);
      // The query is appended again because some routes, such as the pipeline filter, keep an id
      // there.
      expect(routes.parseCanonicalRoutePath(pathname + search), path).toEqual(route);
    }
    // The collection id is the separator of the joined id itself. If it were not escaped, the text
    // would split into six parts instead of five and parse to null.
    const ticket = { packageId: a, providesId: b, sourceId: c, collectionId: "~", recordId: "A/1" };
    expect(routes.parseTicketEntityId(routes.ticketEntityId(ticket))).toEqual(ticket);
  }
});

// These paths take no free id, so one row for each is enough. homeTabRoutePath may return
// undefined, which is why the path type allows it and the test has a default.
test.each<[string | undefined, object]>([
  [routes.machinesRoutePath(), { type: "machines" }],
  [routes.devicesRoutePath(), { type: "devices" }],
  [routes.providersRoutePath(), { type: "providers" }],
  [routes.analyticsRoutePath(), { type: "analytics" }],
  [routes.homeTabRoutePath("projects"), { type: "projects" }],
  [routes.flowOverviewRoutePath(), { type: "flow", section: "overview" }],
  [routes.flowAllInstancesRoutePath(), { type: "flow", section: "instances" }],
  [routes.flowRecentRunsRoutePath(), { type: "flow", section: "runs" }],
  [routes.recordingsLibraryPath(), { type: "flow", section: "recordings" }],
])("the fixed path %s parses to %j", (path = "", route) => {
  expect(routes.parseCanonicalRoutePath(path)).toEqual(route);
});

// The round trip would also pass if builder and parser changed their encoding together. The
// literal paths here catch that, because links that were already saved would stop working.
test("paths, queries and file paths each keep their own encoding", () => {
  expect(routes.linesRunsRoutePath("p 1", "a b")).toBe("/lines/projects/p%201/runs?pipeline=a%20b");
  // Without a project the docs path starts at `/develop`. The space in the workspace id is a "+",
  // not the "%20" of the pipeline filter above.
  expect(routes.developJourneyDocsPath(null, "j1", "w 1")).toBe(
    "/develop/docs?journeyId=j1&workspaceId=w+1",
  );
  // "~" is the escape character of path values, so a "~" in the file name has to be escaped too,
  // as "~7E".
  expect(routes.sessionFileRoutePath("s1", "src/a b~1.txt")).toBe(
    "/sessions/s1/files/src~2Fa~20b~7E1.txt",
  );
});

// Some rows also fix which check comes first or how blanks count. The subtab row has an empty
// project id as well, yet the subtab is reported. The instance id " " counts as missing. The tool
// call id " . " is optional, but it is not blank: it trims to a dot segment and is refused.
test.each<[string, () => string]>([
  ["sessionId is required", () => routes.sessionRoutePath(" ")],
  ["route section is required", () => routes.sessionRoutePath("s", "//")],
  ["file path is required", () => routes.sessionFileRoutePath("s", " ")],
  [
    "work is not a valid overview project route subtab",
    () => routes.projectRoutePath("", "overview", "work"),
  ],
  ["An exact run identity is required.", () => routes.linesRunRoutePath("p", " r")],
  [
    "Instance child routes require an instanceId.",
    () => routes.flowInstancesRoutePath("d", " ", "runs"),
  ],
  ["Expected a Flow route", () => routes.flowScopedRoutePath("/lines/runs", "p")],
  ["Unsupported Shift service view.", () => routes.shiftServiceRoutePath("calendar", "all")],
  [
    "A journey revision requires a journey ID",
    () => routes.studioJourneysPath("p", null, null, "r"),
  ],
  ["Invalid Studio run ID", () => routes.studioRunsPath("p", "")],
  ["The request path is invalid.", () => routes.studioHomePath("..")],
  ["The request path is invalid.", () => routes.sessionMessageRoutePath("s", "m", " . ")],
])("a builder throws: %s", (message, build) => {
  // The builder is passed uncalled so that `expect` can catch its error. A string given to toThrow
  // only has to occur within the message.
  expect(build).toThrow(message);
});
