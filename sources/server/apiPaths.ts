/** Builders for the code server's request paths that several clients share. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { pathSegment, verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { pathTemplate, requestPath, requestQuery } from "./requestPath";

type PathValue = string | number;
/**
 * A string is inserted as it is, so the caller must have encoded it; `URLSearchParams` encodes
 * itself.
 */
type Query = string | URLSearchParams;

/**
 * Maps the route names that callers use to the path below `/intelligence`. The values are inserted
 * without escaping, so an entry must be valid path text. A dot in a name often stands where the
 * path has a slash, but the mapping is explicit: "processes/estimate" is a name with a slash.
 */
const PROJECT_INTELLIGENCE_ROUTES: Readonly<Record<string, string>> = {
  records: "records",
  "records-by-kind": "records-by-kind",
  "current-context": "current-context",
  progress: "progress",
  "source-captures": "source-captures",
  "authored-work-items": "authored-work-items",
  processes: "processes",
  "process-options": "process-options",
  "processes/estimate": "processes/estimate",
  "processes/estimate-preview": "processes/estimate-preview",
  journeys: "journeys",
  "source-analysis": "source-analysis",
  "publications.prepare": "publications/prepare",
  publications: "publications",
  "mcp-read-grants": "mcp-read-grants",
  "session-execution-grants": "session-execution-grants",
  "session-execution-grants.current": "session-execution-grants/current",
};

/**
 * Unlike the other tables this one holds whole paths, since `browserApiPath` returns the value
 * unchanged.
 */
const BROWSER_ROUTES: Readonly<Record<string, string>> = {
  "sessions.list": "/v1/browser/sessions/list",
  "sessions.open": "/v1/browser/sessions/open",
  "tabs.list": "/v1/browser/tabs/list",
  viewport: "/v1/browser/viewport",
  "tabs.new": "/v1/browser/tabs/new",
  navigate: "/v1/browser/navigate",
  "history.back": "/v1/browser/history/back",
  "history.forward": "/v1/browser/history/forward",
  reload: "/v1/browser/reload",
  "tabs.close": "/v1/browser/tabs/close",
  frame: "/v1/browser/frame",
  "streams.start": "/v1/browser/streams/start",
  "streams.stop": "/v1/browser/streams/stop",
  "input.click": "/v1/browser/input/click",
  "input.key": "/v1/browser/input/key",
  "input.scroll": "/v1/browser/input/scroll",
  control: "/v1/browser/control",
};

/**
 * Actions on the configuration as a whole; the values follow `/v1/contribution-configuration/`
 * directly.
 */
const CONFIGURATION_ACTIONS: Readonly<Record<string, string>> = {
  contract: "contract",
  validate: "validate",
  "oauth.start": "oauth/start",
  "oauth.callback": "oauth/callback",
  "migrate-dialect": "migrate-dialect",
};

/**
 * Actions on one item; the values follow the item's id. A name from the table above is unknown
 * here, and the reverse.
 */
const CONFIGURATION_ITEM_ACTIONS: Readonly<Record<string, string>> = {
  reset: "reset",
  diff: "diff",
  migrate: "migrate",
  "oauth.refresh": "oauth/refresh",
  "oauth.logout": "oauth/logout",
  health: "health",
  leases: "leases",
  grants: "grants",
};

/** Project Intelligence ids contain colons, which its routes need unescaped. */
export function encodeProjectIntelligencePathSegment(value: unknown): string {
  // The value is escaped in full first and only the colons are restored: "team:alpha" becomes
  // "team%3Aalpha" and then "team:alpha" again. Slashes and dot segments therefore get the same
  // treatment as in other routes.
  return pathSegment(String(value)).replaceAll("%3A", ":");
}

/**
 * A template tag that encodes the inserted values and leaves the literal text alone. Paths built
 * with `requestPath` escape colons instead, so exchanging the two tags changes the address of an
 * id such as "w:1".
 */
const intelligencePath = pathTemplate(encodeProjectIntelligencePathSegment);

/**
 * Project "p 1", route "records" and a query of kind "a b" give
 * `/v1/projects/p%201/intelligence/records?kind=a+b`. An unknown route throws before a path is
 * built.
 */
export function projectIntelligencePath(
  projectId: PathValue,
  route: string,
  query?: Query,
): string {
  const path = routeOf(PROJECT_INTELLIGENCE_ROUTES, route, "Project Intelligence route");
  // The route's path stands outside the tagged part because it may contain a slash of its own, as
  // "publications/prepare" does, and the tag would treat that as part of a value.
  return `${intelligencePath`/v1/projects/${projectId}/intelligence`}/${path}${queryText(query)}`;
}

export function projectIntelligenceAuthoredSubmissionPath(
  projectId: PathValue,
  workItemId: PathValue,
  operationId: PathValue,
  surface: string,
  version = 1,
): string {
  // Checked at run time as well, because the parameter's type admits any number; version 3 throws
  // instead of being sent.
  if (version !== 1 && version !== 2) {
    throw new TypeError("Unsupported authored submission version");
  }
  const query = new URLSearchParams({ surface });
  // Version 1 is expressed by leaving the parameter out, so those addresses have only `surface` in
  // the query.
  if (version === 2) query.set("submissionSchemaVersion", "2");
  // `URLSearchParams` turns into text without a leading "?", which is therefore written here. The
  // surface "side panel" comes out as `surface=side+panel`.
  return `${intelligencePath`/v1/projects/${projectId}/intelligence/authored-work-items/${workItemId}/operations/${operationId}`}?${query}`;
}

/**
 * The record kind is encoded like an id and is not looked up in a table, so a kind unknown to this
 * module still gives a path.
 */
export function projectIntelligenceRecordPath(
  projectId: PathValue,
  recordKind: PathValue,
  recordId: PathValue,
): string {
  return intelligencePath`/v1/projects/${projectId}/intelligence/records/${recordKind}/${recordId}`;
}

export function projectIntelligenceClaimCorrectionPath(
  projectId: PathValue,
  claimId: PathValue,
): string {
  return intelligencePath`/v1/projects/${projectId}/intelligence/claims/${claimId}/corrections`;
}

export function projectIntelligenceDecisionReviewPath(
  projectId: PathValue,
  decisionId: PathValue,
): string {
  return intelligencePath`/v1/projects/${projectId}/intelligence/decisions/${decisionId}/review`;
}

/**
 * `revision` may be a number: 3 gives `/revisions/3/passage`.
 */
export function projectIntelligenceSourcePassagePath(
  projectId: PathValue,
  evidenceId: PathValue,
  revision: PathValue,
): string {
  return intelligencePath`/v1/projects/${projectId}/intelligence/evidence/${evidenceId}/revisions/${revision}/passage`;
}

export function projectIntelligenceReadGrantPath(projectId: PathValue, grantId: PathValue): string {
  return intelligencePath`/v1/projects/${projectId}/intelligence/mcp-read-grants/${grantId}`;
}

export function projectIntelligenceSessionExecutionGrantPath(
  projectId: PathValue,
  grantId: PathValue,
): string {
  return intelligencePath`/v1/projects/${projectId}/intelligence/session-execution-grants/${grantId}`;
}

export function projectIntelligenceWorkbenchRetryPath(
  projectId: PathValue,
  workItemId: PathValue,
): string {
  return intelligencePath`/v1/projects/${projectId}/intelligence/work-items/${workItemId}/retry`;
}

export function projectIntelligenceWorkbenchOrphanReleasePath(
  projectId: PathValue,
  workItemId: PathValue,
): string {
  return intelligencePath`/v1/projects/${projectId}/intelligence/work-items/${workItemId}/release-orphan`;
}

export function projectIntelligenceWorkItemPath(
  projectId: PathValue,
  workItemId: PathValue,
  action: string,
): string {
  // The action is not limited to a table, and it is inserted verbatim: "start:now" keeps its
  // colon, while "a/../../delete" throws instead of being escaped. It stays outside the tag so
  // that this stricter check applies.
  return `${intelligencePath`/v1/projects/${projectId}/intelligence/work-items/${workItemId}`}/${verbatimPathSegment(action)}`;
}

export function projectIntelligenceExecutionProgressPath(projectId: PathValue): string {
  return intelligencePath`/v1/projects/${projectId}/intelligence/execution-progress`;
}

/** This route and the next need their colons escaped. */
export function projectIntelligenceTaskOutcomePath(
  projectId: PathValue,
  workItemId: PathValue,
  outcome: string,
): string {
  // The ids "p:1" and "w:1" become "p%3A1" and "w%3A1" here. The outcome is checked and inserted
  // verbatim, so "done?force=true" throws rather than adding a query.
  return `${requestPath`/v1/projects/${projectId}/intelligence/work-items/${workItemId}`}/${verbatimPathSegment(outcome)}`;
}

export function projectIntelligenceUsagePath(projectId: PathValue): string {
  return requestPath`/v1/projects/${projectId}/intelligence/usage`;
}

export function agentSessionsPath(): string {
  return "/v1/agent-sessions";
}

export function agentSessionRunPath(sessionId: PathValue): string {
  return requestPath`/v1/agent-sessions/${sessionId}/run`;
}

export function agentSessionAbortPath(sessionId: PathValue): string {
  return requestPath`/v1/agent-sessions/${sessionId}/abort`;
}

export function agentSessionCapabilitiesPath(sessionId: PathValue): string {
  return requestPath`/v1/agent-sessions/${sessionId}/capabilities`;
}

export function agentSessionPermissionPendingPath(sessionId: PathValue): string {
  return requestPath`/v1/agent-sessions/${sessionId}/permission/pending`;
}

export function agentSessionMagenticFailuresListPath(sessionId: PathValue): string {
  return requestPath`/v1/agent-sessions/${sessionId}/magentic/failures/list`;
}

export function agentSessionCommandArtifactReadPath(sessionId: PathValue): string {
  return requestPath`/v1/agent-sessions/${sessionId}/project-intelligence/command-artifact/read`;
}

export function agentCapabilitiesPreviewPath(): string {
  return "/v1/agent-capabilities/preview";
}

export function sessionPath(sessionId: PathValue): string {
  return requestPath`/v1/sessions/${sessionId}`;
}

export function sessionZodaUsageDetailsPath(sessionId: PathValue): string {
  return requestPath`/v1/sessions/${sessionId}/zoda-usage-details`;
}

export function sessionTakeOverPath(sessionId: PathValue): string {
  return requestPath`/v1/sessions/${sessionId}/take-over`;
}

/**
 * The message routes are under `/v3`, while the other session routes here are under `/v1`.
 */
export function sessionMessagesPath(sessionId: PathValue): string {
  return requestPath`/v3/sessions/${sessionId}/messages`;
}

export function sessionMessagesByLocalIdPath(sessionId: PathValue): string {
  return requestPath`/v3/sessions/${sessionId}/messages/by-local-id`;
}

export function sessionComparisonsPath(): string {
  return "/v1/session-comparisons";
}

export function sessionComparisonResultPath(comparisonId: PathValue): string {
  return requestPath`/v1/session-comparisons/${comparisonId}/result`;
}

export function workspacePath(workspaceId: PathValue): string {
  return requestPath`/v1/workspaces/${workspaceId}`;
}

export function executionEnvironmentsPath(): string {
  return "/v1/execution-environments";
}

export function executionEnvironmentPath(executionEnvironmentId: PathValue): string {
  return requestPath`/v1/execution-environments/${executionEnvironmentId}`;
}

export function machinesPath(): string {
  return "/v1/machines";
}

export function machineRuntimeDependenciesPath(machineId: PathValue): string {
  return requestPath`/v1/machines/${machineId}/runtime-dependencies`;
}

export function searchPath(): string {
  return "/v1/search";
}

export function searchPreviewPath(): string {
  return "/v1/search/preview";
}

export function searchStatusPath(machineId?: string | null): string {
  // Null, undefined and "" all leave the query out. `encodeURIComponent` writes a space as "%20",
  // so "m 1" gives `?machineId=m%201`, where the builders that use `URLSearchParams` would write
  // "+".
  const query = machineId ? `?machineId=${encodeURIComponent(machineId)}` : "";
  return `/v1/search/status${query}`;
}

export function fileContentPath(fileId: PathValue): string {
  return requestPath`/v1/files/${fileId}`;
}

/**
 * Tests the beginning only: deeper paths below `/v1/files/` pass too, and an absolute URL does
 * not. The final slash keeps `/v1/filesystem` out. Values that are not strings give false, so
 * unchecked data may be passed in.
 */
export function isFileContentPath(value: unknown): value is string {
  return typeof value === "string" && value.startsWith("/v1/files/");
}

export function telemetryIngestPath(): string {
  return "/v1/telemetry";
}

export function installedExtensionsPath(): string {
  return "/v1/extensions/installed";
}

export function extensionCatalogPath(): string {
  return "/v1/extensions/catalog";
}

export function extensionPath(extensionId: PathValue): string {
  return requestPath`/v1/extensions/${extensionId}`;
}

/**
 * Ends with a slash, so the path of an asset can be appended directly.
 */
export function extensionAssetPrefix(extensionId: PathValue): string {
  return requestPath`/v1/extensions/${extensionId}/assets/`;
}

export function catalogExtensionAssetPrefix(extensionId: PathValue): string {
  return requestPath`/v1/extensions/catalog/${extensionId}/assets/`;
}

export function extensionInstallPingPath(extensionId: PathValue): string {
  return requestPath`/v1/extensions/${extensionId}/install-ping`;
}

export function microsoftImportJobsPath(): string {
  return "/v1/extensions/microsoft/jobs";
}

export function mcpStatusPath(): string {
  return "/v1/mcp/status";
}

export function mcpPendingAuthorizationPath(authorizationId: PathValue, action?: string): string {
  const path = requestPath`/v1/mcp/authorize/pending/${authorizationId}`;
  // Only undefined means that no action was given. An empty string goes on to the check and
  // throws, unlike in `providesConfigurationItem`.
  if (action === undefined) return path;
  // After this check the action is one of two fixed words, so it can be appended without escaping.
  if (action !== "approve" && action !== "deny") {
    throw new TypeError(`Unknown pending authorization action: ${action}`);
  }
  return `${path}/${action}`;
}

/**
 * A null cursor and a limit of 0 are left out: cursor "a b" with limit 0 gives `?cursor=a+b`. With
 * nothing left there is no "?" either.
 */
export function connectionsInventoryPath(cursor?: string | null, limit?: number): string {
  return `/v1/connections${requestQuery({ cursor, limit })}`;
}

export function integrationsPath(): string {
  return "/v1/integrations";
}

export function projectEvaluationsPath(projectId: PathValue): string {
  return requestPath`/v1/projects/${projectId}/evaluations`;
}

export function providesConfigurationRoot(query?: Query): string {
  return `/v1/contribution-configuration${queryText(query)}`;
}

/**
 * Only names in `CONFIGURATION_ACTIONS` are accepted: "oauth.start" gives
 * `/v1/contribution-configuration/oauth/start`, and "__proto__" throws.
 */
export function providesConfigurationAction(action: string, query?: Query): string {
  const path = routeOf(CONFIGURATION_ACTIONS, action, "contribution configuration action");
  return `/v1/contribution-configuration/${path}${queryText(query)}`;
}

export function providesConfigurationItem(itemId: PathValue, action?: string): string {
  const path = requestPath`/v1/contribution-configuration/${itemId}`;
  // An empty action counts as none and gives the path of the item itself.
  if (!action) return path;
  const actionPath = routeOf(
    CONFIGURATION_ITEM_ACTIONS,
    action,
    "contribution configuration item action",
  );
  // Appended outside the tag so that the slash in a value such as "oauth/refresh" stays a
  // separator.
  return `${path}/${actionPath}`;
}

export function providesConfigurationSecretRotation(
  itemId: PathValue,
  secretId: PathValue,
): string {
  return requestPath`/v1/contribution-configuration/${itemId}/secrets/${secretId}/rotate`;
}

export function providesConfigurationGrant(itemId: PathValue, grantId: PathValue): string {
  return requestPath`/v1/contribution-configuration/${itemId}/grants/${grantId}`;
}

/**
 * No id goes into these paths, so the result is one of the table's values or an error.
 */
export function browserApiPath(route: string): string {
  return routeOf(BROWSER_ROUTES, route, "browser API route");
}

/**
 * Turns a name into its table entry or throws, so a mistyped name fails in the caller before a
 * request is made. `kind` serves only the error text.
 */
function routeOf(table: Readonly<Record<string, string>>, name: string, kind: string): string {
  // `lookUp` replaces a bare `table[name]`, which for "constructor" would return the function
  // inherited from `Object.prototype` instead of undefined.
  const path = lookUp(table, name);
  if (path === undefined) throw new TypeError(`Unknown ${kind}: ${name}`);
  return path;
}

function queryText(query: Query | undefined): string {
  // Removes one leading "?" so that callers may pass a query with or without it: "a=1" and "?a=1"
  // both end as "?a=1". A later "?" is kept, as in "?a=?".
  const text = String(query ?? "").replace(/^\?/, "");
  // Undefined, "", a lone "?" and empty `URLSearchParams` all arrive here as "" and add nothing to
  // the path.
  return text ? `?${text}` : "";
}
