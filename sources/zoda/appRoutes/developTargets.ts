/** The targets that Develop and Studio links carry in their query: map screens, API flows and QA scenarios. */

import { isOneOf } from "@zanvo/zoda/lib/records";
import { formQuery, type RouteQuery, readExactQuery } from "./routeQueries";
import {
  identitySegment,
  isJourneyIdentifier,
  isMapNodeId,
  isMappedScreenIdentifier,
  isOpaqueWorkspaceId,
  isQaIdentifier,
  isSourceMapGenerationId,
} from "./routeSegments";
import { DEVELOP_ALL_PROJECTS_PATH } from "./routeVocabulary";

/**
 * All four ids are needed to name a screen; the reader returns them together or returns null.
 */
export interface MappedScreenTarget {
  readonly workspaceId: string;
  readonly sourceMapGenerationId: string;
  readonly mapNodeId: string;
  readonly screenId: string;
}

export interface MapApiFlowTarget {
  readonly workspaceId: string;
  readonly endpointId: string;
}

export interface QaScenarioSelection {
  readonly packageId: string;
  readonly scenarioId: string;
}

/** Carries both ids of a scenario or neither. */
export type StudioMappedScreenTarget = MappedScreenTarget & Partial<QaScenarioSelection>;

export const MAPPED_SCREEN_KEYS = [
  "workspaceId",
  "sourceMapGenerationId",
  "mapNodeId",
  "screenId",
] as const;
const QA_KEYS = ["packageId", "scenarioId"] as const;

/**
 * Same keys as the target, but with values of unknown type, so objects from outside can be handed
 * to the readers and are narrowed only by the id checks.
 */
type Unchecked<Target> = { readonly [Key in keyof Target]?: unknown };

export function readMappedScreenTarget(
  input: RouteQuery | Unchecked<MappedScreenTarget>,
): MappedScreenTarget | null {
  // A query is first turned into an object, so both kinds of input pass the same checks below.
  const values =
    typeof input === "string" || input instanceof URLSearchParams
      ? readExactQuery(input, MAPPED_SCREEN_KEYS)
      : input;
  // A surplus key voids the whole target. A missing key passes here, since only present keys are
  // looked at, and fails below as an undefined id.
  if (!values || !Object.keys(values).every((key) => isOneOf(MAPPED_SCREEN_KEYS, key))) return null;
  const { workspaceId, sourceMapGenerationId, mapNodeId, screenId } = values;
  const isValid =
    isOpaqueWorkspaceId(workspaceId) &&
    isSourceMapGenerationId(sourceMapGenerationId) &&
    isMapNodeId(mapNodeId) &&
    isMappedScreenIdentifier(screenId);
  return isValid ? { workspaceId, sourceMapGenerationId, mapNodeId, screenId } : null;
}

export function mappedScreenSearch(target: MappedScreenTarget): string {
  // Writing goes through the reader, so a target that could not be read back throws instead of
  // becoming a dead link.
  const checked = readMappedScreenTarget(target);
  if (!checked) throw new Error("Invalid mapped screen identity");
  return formQuery({ ...checked });
}

export function developMapMappedScreenPath(projectId: string, target: MappedScreenTarget): string {
  return `${developMapPath(projectId)}?${mappedScreenSearch(target)}`;
}

export function readMapApiFlowTarget(query: RouteQuery): MapApiFlowTarget | null {
  const { workspaceId, endpointId } = readExactQuery(query, ["workspaceId", "endpointId"]) ?? {};
  return isOpaqueWorkspaceId(workspaceId) && isJourneyIdentifier(endpointId)
    ? { workspaceId, endpointId }
    : null;
}

export function developMapApiFlowPath(
  projectId: string,
  { workspaceId, endpointId }: MapApiFlowTarget,
): string {
  const query = formQuery({ workspaceId, endpointId });
  // The finished query is read back before use, which tests the ids in the form in which they will
  // arrive.
  if (!readMapApiFlowTarget(query)) throw new Error("Invalid API flow target");
  return `${developMapPath(projectId)}?${query}`;
}

function developMapPath(projectId: string): string {
  return `${DEVELOP_ALL_PROJECTS_PATH}/${identitySegment(projectId, "projectId")}/map`;
}

export function readStudioMappedScreenTarget(query: string): StudioMappedScreenTarget | null {
  // The two QA ids are split off because `readMappedScreenTarget` refuses any key beyond its own
  // four.
  const { packageId, scenarioId, ...screen } =
    readExactQuery(query, [...MAPPED_SCREEN_KEYS, ...QA_KEYS]) ?? {};
  const target = readMappedScreenTarget(screen);
  // A null target ends here as null, and a valid one without QA ids is returned as it is. With
  // only `packageId` present the code goes on, the selection is null, and so is the whole result.
  if (!target || (packageId === undefined && scenarioId === undefined)) return target;
  const selection = readDevelopQaScenarioSelection({ packageId, scenarioId });
  return selection && { ...target, ...selection };
}

/** A query text must consist of exactly the two ids, written without escapes. */
export function readDevelopQaScenarioSelection(
  input: string | Unchecked<QaScenarioSelection> | null | undefined,
): QaScenarioSelection | null {
  if (typeof input === "string") {
    // Tested on the raw text because decoding would hide escapes: "packageId=a%2E1&scenarioId=b"
    // fails on the percent sign, although it decodes to "a.1". The pattern leaves the names open;
    // `readExactQuery` checks them, so either order works. The nested call receives an object or
    // null and therefore recurses only once.
    const isPlain = /^\??\w+=[\w.-]+&\w+=[\w.-]+$/.test(input);
    return isPlain ? readDevelopQaScenarioSelection(readExactQuery(input, QA_KEYS)) : null;
  }
  // A null input, such as a query that could not be read, becomes two undefined ids and so gives
  // null.
  const { packageId, scenarioId } = input ?? {};
  return isQaIdentifier(packageId) && isQaIdentifier(scenarioId) ? { packageId, scenarioId } : null;
}
