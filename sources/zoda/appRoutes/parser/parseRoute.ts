/*
 * Turns link text into a typed route, or null when it does not match exactly. The path is
 * normalised, checked for ambiguity and given to the Studio parser or the ordered list of path
 * forms; a query is then accepted only if the resulting route has a reader for it. A second entry
 * point serves callers that hold path and search parameters apart: it filters the parameters,
 * writes them as a query and sends the text through the same parser, so both ways obey the same
 * rules.
 */
import type { CanonicalRoute, LinesRoute, ProjectRoute } from "../canonicalRoute";
import {
  MAPPED_SCREEN_KEYS,
  readDevelopQaScenarioSelection,
  readMapApiFlowTarget,
  readMappedScreenTarget,
} from "../developTargets";
import { normalizeClientRoutePath } from "../paths/globalPaths";
import { readExactQuery } from "../routeQueries";
import { isAmbiguousPath, isExactIdentity, splitAtFirst } from "../routeSegments";
import { ZODA_LAUNCHER_PATH } from "../routeVocabulary";
import { parseStudioRoute, readJourneyQuery, STUDIO_PATH } from "../studioRoutes";
import { readWorkbenchAttemptSearch } from "../workbenchAttempts";
import {
  GLOBAL_FORMS,
  MARKETPLACE_FORMS,
  PROJECT_FORMS,
  SESSION_FORMS,
  WORKSPACE_FORMS,
} from "./pageForms";
import { readFirstMatch } from "./pathForms";
import { DEVELOP_FORMS, FLOW_FORMS, LINES_FORMS, SHIFT_FORMS } from "./productForms";

/**
 * Forms are tried in this order, so a new one must stand before any broader form that also matches
 * its paths.
 */
const PATH_FORMS = [
  ...LINES_FORMS,
  ...DEVELOP_FORMS,
  ...SHIFT_FORMS,
  ...FLOW_FORMS,
  ...GLOBAL_FORMS,
  ...MARKETPLACE_FORMS,
  ...PROJECT_FORMS,
  ...WORKSPACE_FORMS,
  ...SESSION_FORMS,
];

const CONSENT_LINK = /^\/settings\/connected-apps\/consent\?request=[\w-]{43}$/;
const RECORDINGS_LINK = /^\/flow\/recordings\?(?:tab=settings|record=1(?:&request=\d+)?)$/;

/** Null for any text that is not a canonical route. Never throws. */
export function parseCanonicalRoutePath(text: string): CanonicalRoute | null {
  // Only an absent "?" takes the short way; an empty query, as in "/sessions/s?", still has to be
  // accepted by a reader below.
  const [path, rest] = splitAtFirst(text, "?");
  if (rest === undefined) return parsePath(text);
  // A "#" before the "?" means that the question mark is part of the fragment, as in
  // "/sessions/s#a?b".
  if (path.includes("#")) return null;
  // The two fixed links are compared with the raw text, so a leading space or another parameter
  // order is refused. They must come before the general steps, which accept no query for settings
  // or recordings.
  if (CONSENT_LINK.test(text)) return { type: "settings", section: "connected-apps" };
  if (RECORDINGS_LINK.test(text)) return { type: "flow", section: "recordings" };
  if (text.startsWith(`${STUDIO_PATH}/`)) return parseStudioRoute(text);

  const base = parsePath(path);
  // A fragment after the query is dropped before the query is read.
  const [query] = splitAtFirst(rest, "#");
  if (base?.type === "project") return withProjectQuery(base, query);
  if (!isRunList(base)) return null;
  // Exactly one `pipeline` is accepted. A repeated or foreign key leaves the filter undefined,
  // which fails the identity check just as a value with a leading blank does.
  const pipelineFilter = readExactQuery(query, ["pipeline"])?.pipeline;
  return isExactIdentity(pipelineFilter) ? { ...base, pipelineFilter } : null;
}

/**
 * Follows the parser exactly, so every path form added there also widens what is accepted here.
 */
export function isSafeStandaloneLaunchPath(path: string): boolean {
  return parseCanonicalRoutePath(path) !== null;
}

function parsePath(text: string): CanonicalRoute | null {
  // Normalising comes before the fragment is cut off; blank text thereby becomes the home page,
  // while "#x" leaves no valid path.
  const [path] = splitAtFirst(normalizeClientRoutePath(text), "#");
  if (isAmbiguousPath(path)) return null;
  // A path with the Studio prefix never falls back to the forms: if the Studio parser refuses it,
  // the result is null.
  return path.startsWith(STUDIO_PATH) ? parseStudioRoute(path) : readFirstMatch(PATH_FORMS, path);
}

/**
 * A single run is excluded because the pipeline filter applies to the list. The guard also tells
 * the compiler that `projectId` is present.
 */
function isRunList(
  route: CanonicalRoute | null,
): route is LinesRoute & { readonly projectId: string } {
  return (
    route?.type === "lines" &&
    route.section === "runs" &&
    route.projectId !== undefined &&
    route.runId === undefined
  );
}

function withProjectQuery(base: ProjectRoute, query: string): ProjectRoute | null {
  // Tested before `app`, so an attempt query is accepted on the work tab of plain project pages as
  // well as in Develop.
  if (base.subtab === "work") {
    const attempt = readWorkbenchAttemptSearch(query);
    if (attempt.kind !== "target") return null;
    // The attempt is checked but not stored in the route. A path that names a task must agree with
    // the query; one without a task accepts any work item.
    return base.taskId === undefined || base.taskId === attempt.target.workItemId ? base : null;
  }
  if (base.app !== "develop") return null;
  // A valid scenario selection only admits the link; the route returned does not contain it.
  if (base.subtab === "qa") return readDevelopQaScenarioSelection(query) && base;
  if (base.subtab === "map") return withMapTarget(base, query);
  return base.subtab === "docs" ? withJourney(base, query) : null;
}

/**
 * The order of the two readers decides nothing for a valid link: a screen query has no
 * `endpointId`, and a flow query lacks three of the screen's ids.
 */
function withMapTarget(base: ProjectRoute, query: string): ProjectRoute | null {
  const mapApiFlowTarget = readMapApiFlowTarget(query);
  if (mapApiFlowTarget) return { ...base, mapApiFlowTarget };
  const mappedScreenTarget = readMappedScreenTarget(query);
  return mappedScreenTarget && { ...base, mappedScreenTarget };
}

function withJourney(base: ProjectRoute, query: string): ProjectRoute | null {
  const { journeyId, workspaceId, revisionId } = readJourneyQuery(query) ?? {};
  // The revision is optional, but a journey without its workspace, as in "docs?journeyId=j", is
  // refused.
  if (!journeyId || !workspaceId) return null;
  return {
    ...base,
    journeyId,
    journeyWorkspaceId: workspaceId,
    ...(revisionId && { journeyRevisionId: revisionId }),
  };
}

/** The router reports these path parameters among the search parameters. */
const PATH_PARAMETERS = ["projectId", "surface", "section"];

/** Rebuilds a route from a path and the screen's search parameters. Routes without a query ignore them. */
export function parseCanonicalRouteWithSearchParams(
  path: string | null | undefined,
  params: Readonly<Record<string, string | readonly string[] | null | undefined>>,
): CanonicalRoute | null {
  const route = parseCanonicalRoutePath(path ?? ZODA_LAUNCHER_PATH);
  const allowedKeys = searchKeysOf(route);
  // Covers two cases: a route that takes no query, whose parameters are ignored, and a null route,
  // which is returned as null.
  if (!allowedKeys) return route;
  const query = new URLSearchParams();
  for (const [key, value] of Object.entries(params)) {
    if (PATH_PARAMETERS.includes(key)) continue;
    // One unknown key voids the route; dropping it silently would open a page other than the one
    // asked for.
    if (!allowedKeys.includes(key)) return null;
    // Brings all values to a flat list: null gives no items, "a" gives one and ["a", "b"] gives
    // two, which are appended under the same key.
    for (const item of [value ?? []].flat()) {
      if (typeof item !== "string") return null;
      query.append(key, item);
    }
  }
  const search = query.toString();
  // The text is parsed again so that the values meet the same checks as in a written link. `path`
  // should have no query of its own, since this adds the "?".
  return search ? parseCanonicalRoutePath(`${path}?${search}`) : route;
}

/**
 * Null means that parameters are ignored, a list that no others are allowed. Only names are judged
 * here; missing, mixed or malformed values are left to the second parse.
 */
function searchKeysOf(route: CanonicalRoute | null): readonly string[] | null {
  if (isRunList(route)) return ["pipeline"];
  const studioSection = route?.type === "studio" ? route.section : null;
  const developSubtab = route?.type === "project" && route.app === "develop" ? route.subtab : null;
  if (studioSection === "mocks" || studioSection === "scenarios")
    return [...MAPPED_SCREEN_KEYS, "packageId", "scenarioId"];
  // Covers both kinds of map target at once; a mixture of the two passes this list and is refused
  // by the second parse.
  if (developSubtab === "map") return [...MAPPED_SCREEN_KEYS, "endpointId"];
  return studioSection === "journeys" || developSubtab === "docs"
    ? ["journeyId", "workspaceId", "revisionId"]
    : null;
}
