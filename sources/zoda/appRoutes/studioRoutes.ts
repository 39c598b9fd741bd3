/** Studio paths. Queries and items are canonical only under a project, although they can be built without one. */

import {
  type QaScenarioSelection,
  readDevelopQaScenarioSelection,
  readStudioMappedScreenTarget,
  type StudioMappedScreenTarget,
} from "./developTargets";
import { formQuery, isAbsentOr, readExactQuery } from "./routeQueries";
import {
  identitySegment,
  isAmbiguousPath,
  isJourneyIdentifier,
  isOpaqueWorkspaceId,
  isStudioItemIdentifier,
  splitAtFirst,
  withDecodedIds,
} from "./routeSegments";

export const STUDIO_PATH = "/studio";

/**
 * The keys are the path segments and the values their labels. Renaming a key changes the paths
 * that are built and accepted, while a label can change freely.
 */
export const STUDIO_SECTIONS = {
  overview: "Overview",
  mocks: "Mocks",
  scenarios: "Scenarios",
  journeys: "Journeys",
  "agent-tests": "Agent tests",
  runs: "Runs",
  recordings: "Recordings",
} as const;

export type StudioSection = keyof typeof STUDIO_SECTIONS;

/**
 * What a path or query points at beyond its section. An item segment fills `runId`, or
 * `recordingId` with `edit`; the remaining fields come from queries, so one parsed route does not
 * hold both groups.
 */
interface StudioTarget {
  readonly runId?: string;
  readonly recordingId?: string;
  /**
   * Present only as `true`: readItem leaves the key out for a recording that is opened without
   * "/edit".
   */
  readonly edit?: true;
  readonly workspaceId?: string;
  readonly testId?: string;
  readonly journeyId?: string;
  readonly revisionId?: string;
  readonly requestedMapTarget?: StudioMappedScreenTarget;
  readonly requestedScenario?: QaScenarioSelection;
}

export interface StudioRoute extends StudioTarget {
  readonly type: "studio";
  /**
   * "home" stands for the bare "/studio" path. It is no key of STUDIO_SECTIONS, so "/studio/home"
   * does not parse.
   */
  readonly section: StudioSection | "home";
  /** Null for the unscoped studio. */
  readonly projectId: string | null;
}

type OptionalId = string | null | undefined;

/**
 * Captures project, section, item and "/edit", still encoded.
 * "/studio/projects/p/recordings/r1/edit" gives "p", "recordings", "r1" and "/edit". "/edit" can
 * only follow an item, and a trailing slash prevents a match because each segment needs a
 * character.
 */
const PROJECT_PATH = /^\/studio\/projects\/([^/]+)\/([^/]+)(?:\/([^/]+)(\/edit)?)?$/;
const INVALID_WORKSPACE = "Invalid Studio workspace identity";

export function isStudioSection(text: string): text is StudioSection {
  // `Object.hasOwn` keeps inherited names such as "constructor" from passing as sections, which
  // `in` would let through.
  return Object.hasOwn(STUDIO_SECTIONS, text);
}

/**
 * Only null and undefined lead to the unscoped home. A blank project id is still a string, so
 * identitySegment throws instead of quietly opening another page.
 */
export function studioHomePath(projectId?: OptionalId): string {
  return typeof projectId === "string" ? studioSectionPath(projectId, "overview") : STUDIO_PATH;
}

export function studioSectionPath(projectId: OptionalId, section: StudioSection): string {
  const scope =
    typeof projectId === "string" ? `/projects/${identitySegment(projectId, "projectId")}` : "";
  return `${STUDIO_PATH}${scope}/${section}`;
}

export function studioMockScenarioPath(
  projectId: OptionalId,
  selection: QaScenarioSelection | string,
  workspaceId?: OptionalId,
): string {
  const query = scenarioQuery(selection, workspaceId);
  return `${studioSectionPath(projectId, "mocks")}?${query}`;
}

export function studioScenariosPath(
  projectId?: OptionalId,
  selection?: QaScenarioSelection | string | null,
  workspaceId?: OptionalId,
): string {
  // Without a selection the workspace id is dropped too, because readScenarioQuery accepts a
  // workspace only together with a scenario.
  const query = selection ? scenarioQuery(selection, workspaceId) : "";
  return withQuery(studioSectionPath(projectId, "scenarios"), query);
}

export function studioMockMappedScreenPath(
  projectId: OptionalId,
  target: StudioMappedScreenTarget,
): string {
  const { workspaceId, sourceMapGenerationId, mapNodeId, screenId } = target;
  // An empty package or scenario id becomes null here, so formQuery omits its key instead of
  // writing an empty value.
  const query = formQuery({
    workspaceId,
    sourceMapGenerationId,
    mapNodeId,
    screenId,
    packageId: target.packageId || null,
    scenarioId: target.scenarioId || null,
  });
  // Reads the finished query back with the reader that readMapQuery uses, so building and parsing
  // cannot disagree about which targets are valid.
  if (!readStudioMappedScreenTarget(query)) throw new Error("Invalid mapped screen target");
  return `${studioSectionPath(projectId, "mocks")}?${query}`;
}

export function studioJourneysPath(
  projectId?: OptionalId,
  journeyId?: OptionalId,
  workspaceId?: OptionalId,
  revisionId?: OptionalId,
): string {
  const path = studioSectionPath(projectId, "journeys");
  // The same rule as in readJourneyQuery, which refuses a revision without its journey; a link
  // built without this check could not be opened again.
  if (revisionId && !journeyId) throw new Error("A journey revision requires a journey ID");
  checkOptional(isJourneyIdentifier, journeyId, "Invalid Studio journey ID");
  checkOptional(isOpaqueWorkspaceId, workspaceId, INVALID_WORKSPACE);
  checkOptional(isJourneyIdentifier, revisionId, "Invalid Studio journey revision ID");
  return withQuery(path, formQuery({ journeyId, workspaceId, revisionId }));
}

export function studioAgentTestsPath(
  projectId?: OptionalId,
  workspaceId?: OptionalId,
  testId?: OptionalId,
): string {
  const path = studioSectionPath(projectId, "agent-tests");
  checkOptional(isOpaqueWorkspaceId, workspaceId, INVALID_WORKSPACE);
  checkOptional(isStudioItemIdentifier, testId, "Invalid Studio agent test ID");
  return withQuery(path, formQuery({ workspaceId, testId }));
}

export function studioRunsPath(projectId?: OptionalId, runId?: OptionalId): string {
  const path = studioSectionPath(projectId, "runs");
  checkOptional(isStudioItemIdentifier, runId, "Invalid Studio run ID");
  // The id goes in unencoded: the pattern checked above allows only word characters, "." and "-"
  // after a leading letter or digit, which excludes "/", "%" and "..".
  return runId ? `${path}/${runId}` : path;
}

export function studioRecordingsPath(
  projectId?: OptionalId,
  recordingId?: OptionalId,
  edit = false,
): string {
  const path = studioSectionPath(projectId, "recordings");
  checkOptional(isStudioItemIdentifier, recordingId, "Invalid Studio recording ID");
  // `edit` has no effect without a recording, since the parser knows "/edit" only after an item.
  return recordingId ? `${path}/${recordingId}${edit ? "/edit" : ""}` : path;
}

function scenarioQuery(input: QaScenarioSelection | string, workspaceId: OptionalId): string {
  const selection = readDevelopQaScenarioSelection(input);
  if (!selection) throw new Error("Invalid Studio scenario selection");
  checkOptional(isOpaqueWorkspaceId, workspaceId, INVALID_WORKSPACE);
  // `workspaceId` is spread last, so the argument decides the value even if the selection had a
  // key of that name. formQuery then drops it when it is null or undefined.
  return formQuery({ ...selection, workspaceId });
}

/**
 * Null and undefined pass, but an empty string counts as given and must satisfy `isValid`.
 */
function checkOptional(isValid: (id: string) => boolean, id: OptionalId, message: string): void {
  if (!isAbsentOr(isValid, id)) throw new Error(message);
}

function withQuery(path: string, query: string): string {
  return query ? `${path}?${query}` : path;
}

export function parseStudioRoute(text: string): StudioRoute | null {
  // The fragment is cut off first, so a "?" inside it is not taken for a query: "/studio#a?b" has
  // the path "/studio" and no query.
  const [path, query] = splitAtFirst(splitAtFirst(text, "#")[0], "?");
  // Must come before the pattern, whose segments would accept ".." as a project id.
  if (isAmbiguousPath(path)) return null;
  const match = PROJECT_PATH.exec(path);
  if (!match) return query === undefined ? parseUnscopedRoute(path) : null;

  const [, projectId = "", section = "", item, edit] = match;
  // An item excludes any query, even the empty one left by a bare "?", which is why the test is
  // against undefined.
  if (!isStudioSection(section) || (item && query !== undefined)) return null;
  const target = item ? readItem(section, item, edit !== undefined) : readQuery(section, query);
  // Only the project id still needs decoding, as item ids cannot contain "%". withDecodedIds also
  // removes undefined fields and gives null if the project id does not decode or is blank.
  return target && withDecodedIds({ type: "studio", section, ...target }, { projectId });
}

function parseUnscopedRoute(path: string): StudioRoute | null {
  if (path === STUDIO_PATH) return { type: "studio", section: "home", projectId: null };
  const section = /^\/studio\/(.+)$/.exec(path)?.[1] ?? "";
  return isStudioSection(section) ? { type: "studio", section, projectId: null } : null;
}

function readItem(section: StudioSection, item: string, edit: boolean): StudioTarget | null {
  if (!isStudioItemIdentifier(item)) return null;
  if (section === "recordings") return { recordingId: item, ...(edit && { edit }) };
  return section === "runs" && !edit ? { runId: item } : null;
}

function readQuery(section: StudioSection, query: string | undefined): StudioTarget | null {
  // No "?" at all is valid for every section. An empty query is different: "runs?" falls to the
  // default and is refused, while "journeys?" reads as a target without ids.
  if (query === undefined) return {};
  switch (section) {
    case "agent-tests":
      return readAgentTestQuery(query);
    case "journeys":
      return readJourneyQuery(query);
    case "mocks":
      // The order is a fallback: a query that is no mapped screen may still be a plain scenario,
      // and readScenarioQuery refuses the map keys by itself.
      return readMapQuery(query) ?? readScenarioQuery(query);
    case "scenarios":
      return readScenarioQuery(query);
    default:
      return null;
  }
}

function readAgentTestQuery(query: string): StudioTarget | null {
  const target = readExactQuery(query, ["workspaceId", "testId"]);
  // A refused query makes `target` null, its fields then count as absent, and the null itself is
  // returned. readJourneyQuery relies on the same effect.
  return isAbsentOr(isOpaqueWorkspaceId, target?.workspaceId) &&
    isAbsentOr(isStudioItemIdentifier, target?.testId)
    ? target
    : null;
}

/** The query of a journey link, in Studio and in Develop's docs. */
export function readJourneyQuery(
  query: string,
): Pick<StudioTarget, "journeyId" | "workspaceId" | "revisionId"> | null {
  const target = readExactQuery(query, ["journeyId", "workspaceId", "revisionId"]);
  const { journeyId, workspaceId, revisionId } = target ?? {};
  if (revisionId !== undefined && journeyId === undefined) return null;
  return isAbsentOr(isJourneyIdentifier, journeyId) &&
    isAbsentOr(isOpaqueWorkspaceId, workspaceId) &&
    isAbsentOr(isJourneyIdentifier, revisionId)
    ? target
    : null;
}

function readMapQuery(query: string): StudioTarget | null {
  const requestedMapTarget = readStudioMappedScreenTarget(query);
  // A mapped screen may also name a scenario; it is then offered as `requestedScenario` too, so
  // callers find it in the same field as for a scenario link.
  const requestedScenario = readDevelopQaScenarioSelection(requestedMapTarget);
  return (
    requestedMapTarget && { requestedMapTarget, ...(requestedScenario && { requestedScenario }) }
  );
}

function readScenarioQuery(query: string): StudioTarget | null {
  const values = readExactQuery(query, ["packageId", "scenarioId", "workspaceId"]);
  const requestedScenario = readDevelopQaScenarioSelection(values);
  const workspaceId = values?.workspaceId;
  return requestedScenario && isAbsentOr(isOpaqueWorkspaceId, workspaceId)
    ? { requestedScenario, workspaceId }
    : null;
}
