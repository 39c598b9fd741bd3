/*
 * Builds the Flow paths that the Flow forms of the parser read back. Paths below a definition
 * start from definitionPath, which demands an id, and optional parts are appended only when they
 * are filled. Project scope comes last: flowScopedRoutePath takes a finished, unscoped path and
 * inserts the project after the prefix.
 */
import { isFilledText } from "@zanvo/zoda/lib/records";
import { recordingsLibraryPath } from "../recordings";
import { optionalSegment, trimmedSegment } from "../routeSegments";
import {
  FLOW_OVERVIEW_PATH,
  FLOW_PREFIX,
  type FlowInstanceSection,
  type FlowRunSection,
} from "../routeVocabulary";

export const flowOverviewRoutePath = (): string => FLOW_OVERVIEW_PATH;
export const flowAllInstancesRoutePath = (): string => `${FLOW_PREFIX}/instances`;
export const flowRecentRunsRoutePath = (): string => `${FLOW_PREFIX}/runs`;
export const flowTemplatesRoutePath = (): string => `${FLOW_PREFIX}/templates`;
export const flowRecordingsRoutePath = recordingsLibraryPath;

function definitionPath(section: string, definitionId: string): string {
  return `${FLOW_PREFIX}/${section}/${trimmedSegment(definitionId, "definitionId")}`;
}

export const flowDesignerRoutePath = (definitionId: string): string =>
  definitionPath("designer", definitionId);
export const flowVersionsRoutePath = (definitionId: string): string =>
  definitionPath("versions", definitionId);
export const flowDefinitionRunsRoutePath = (definitionId: string): string =>
  definitionPath("runs", definitionId);

export function flowBlueprintsRoutePath(definitionId?: string | null): string {
  return `${FLOW_PREFIX}/blueprints${optionalSegment(definitionId)}`;
}

export function flowInstancesRoutePath(
  definitionId: string,
  instanceId?: string | null,
  child?: FlowInstanceSection | null,
): string {
  const path = definitionPath("instances", definitionId);
  // Without this check a blank instance id would drop out and the child would take its place:
  // `/flow/instances/d/runs` parses as the instance "runs".
  if (child && !isFilledText(instanceId))
    throw new Error("Instance child routes require an instanceId.");
  return `${path}${optionalSegment(instanceId)}${optionalSegment(child)}`;
}

export function flowRunRoutePath(
  definitionId: string,
  runId: string,
  runSection?: FlowRunSection | null,
): string {
  return `${flowDefinitionRunsRoutePath(definitionId)}/${trimmedSegment(runId, "runId")}${optionalSegment(runSection)}`;
}

export function workflowFileRoutePath(projectId?: string | null): string {
  return flowScopedRoutePath(flowTemplatesRoutePath(), projectId);
}

/** Moves a Flow path under a project. Without a project the path stays as it is. */
export function flowScopedRoutePath(path: string, projectId?: string | null): string {
  // A blank project id counts as none, so it does not throw.
  if (!isFilledText(projectId)) return path;
  // The slash is part of the test, so the bare prefix and words that merely begin with it are
  // refused.
  if (!path.startsWith(`${FLOW_PREFIX}/`)) throw new Error("Expected a Flow route");
  // The slice keeps its leading slash: `/flow/runs/d` under project p becomes
  // `/flow/project/p/runs/d`.
  return `${FLOW_PREFIX}/project/${trimmedSegment(projectId, "projectId")}${path.slice(FLOW_PREFIX.length)}`;
}
