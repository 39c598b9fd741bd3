/** Paths of projects and of their Lines and Develop views. */

import { isFilledText, isOneOf } from "@zanvo/zoda/lib/records";
import { type QaScenarioSelection, readDevelopQaScenarioSelection } from "../developTargets";
import { formQuery, isAbsentOr } from "../routeQueries";
import {
  identitySegment,
  isExactIdentity,
  isJourneyIdentifier,
  isOpaqueWorkspaceId,
  optionalSegment,
  trimmedSegment,
} from "../routeSegments";
import {
  DEVELOP_ALL_PROJECTS_PATH,
  DEVELOP_PATH,
  DEVELOP_TASK_TABS,
  type DevelopProjectSubtab,
  type DevelopTaskTab,
  INTELLIGENCE_PATH,
  INTELLIGENCE_SUBTABS,
  LINES_PATH,
  type LinesRunSource,
  type LinesSection,
  PROJECT_SETTINGS_PREFIX,
  PROJECT_SETTINGS_SECTIONS,
  PROJECTS_PREFIX,
  type ProjectSection,
} from "../routeVocabulary";

const projectSegment = (projectId: string): string => trimmedSegment(projectId, "projectId");

/**
 * Null, undefined and "" select the root without a project. A string of spaces is truthy, so it
 * reaches projectSegment and throws, whereas intelligenceRoutePath treats it as no project.
 */
function scopedTo(root: string, projectId: string | null | undefined): string {
  return projectId ? `${root}/projects/${projectSegment(projectId)}` : root;
}

export function isProjectRouteSubtab(section: string, subtab?: string | null): boolean {
  return section === "intelligence" && isOneOf(INTELLIGENCE_SUBTABS, subtab);
}

export function projectRoutePath(
  projectId: string,
  section: ProjectSection = "overview",
  subtab?: string | null,
): string {
  // This runs before the project id is looked at, so a wrong subtab is the error reported even
  // when the id is empty too. Only "intelligence" accepts subtabs.
  if (subtab && !isProjectRouteSubtab(section, subtab))
    throw new Error(`${subtab} is not a valid ${section} project route subtab`);
  return `${PROJECTS_PREFIX}/${projectSegment(projectId)}/${section}${optionalSegment(subtab)}`;
}

export function intelligenceRoutePath(projectId?: string | null): string {
  return isFilledText(projectId) ? projectRoutePath(projectId, "intelligence") : INTELLIGENCE_PATH;
}

export function projectSettingsRoutePath(projectId: string, section?: string | null): string {
  const path = `${PROJECT_SETTINGS_PREFIX}/${projectSegment(projectId)}`;
  // The section is a free string here, so it needs a check at run time. Null or "" skips the check
  // and gives the bare settings path of the project.
  if (section && !isOneOf(PROJECT_SETTINGS_SECTIONS, section))
    throw new Error(`${section} is not a project settings section`);
  return `${path}${optionalSegment(section)}`;
}

export function linesRoutePath(projectId?: string | null, section: LinesSection = "runs"): string {
  return `${scopedTo(LINES_PATH, projectId)}/${section}`;
}

/** The pipeline filter is canonical only under a project. */
export function linesRunsRoutePath(projectId?: string | null, pipeline?: string | null): string {
  const path = linesRoutePath(projectId, "runs");
  // The value is encoded as it stands, without trimming. A space becomes "%20" here, whereas the
  // queries made by formQuery write it as "+".
  return pipeline ? `${path}?pipeline=${encodeURIComponent(pipeline)}` : path;
}

export function linesRunRoutePath(
  projectId: string,
  runId: string,
  source: LinesRunSource = "line",
): string {
  // An id such as " r" is refused instead of trimmed, because trimming could name a different run.
  // The project id, by contrast, is trimmed.
  if (!isExactIdentity(runId)) throw new Error("An exact run identity is required.");
  // The source comes before the id, as in `/lines/projects/p/runs/external/r`. The parser tells
  // the two kinds of run apart by this word.
  const runs = source === "external" ? "runs/external" : "runs";
  return `${LINES_PATH}/projects/${projectSegment(projectId)}/${runs}/${identitySegment(runId, "runId")}`;
}

export function developRoutePath(
  projectId?: string | null,
  section?: DevelopProjectSubtab | null,
): string {
  return `${scopedTo(DEVELOP_PATH, projectId)}${optionalSegment(section)}`;
}

export function developTaskRoutePath(
  projectId: string,
  taskId: string,
  tab: DevelopTaskTab = "steps",
): string {
  if (!isExactIdentity(taskId)) throw new Error("An exact task identity is required.");
  // The type already limits the tab, but only at compile time. This also stops a string that was
  // cast to the type.
  if (!isOneOf(DEVELOP_TASK_TABS, tab)) throw new Error("Unsupported Develop task tab.");
  const path = `${DEVELOP_ALL_PROJECTS_PATH}/${projectSegment(projectId)}/tasks/${identitySegment(taskId, "taskId")}`;
  // "steps" is left out because the parser assumes it when a task path has no tab.
  return tab === "steps" ? path : `${path}/${tab}`;
}

/** The result is canonical only under a project. */
export function developJourneyDocsPath(
  projectId: string | null | undefined,
  journeyId: string,
  workspaceId: string,
  revisionId?: string | null,
): string {
  // The journey and the workspace are required. The revision may be absent, but one that is given
  // has to be a valid identifier.
  if (
    !isJourneyIdentifier(journeyId) ||
    !isOpaqueWorkspaceId(workspaceId) ||
    !isAbsentOr(isJourneyIdentifier, revisionId)
  ) {
    throw new Error("Exact journey and workspace identities are required.");
  }
  // An absent revision leaves no trace in the query: journey "j1" in workspace "w 1" gives
  // `?journeyId=j1&workspaceId=w+1`.
  return `${developRoutePath(projectId, "docs")}?${formQuery({ journeyId, workspaceId, revisionId })}`;
}

export function developQaScenarioPath(
  projectId: string,
  selection: QaScenarioSelection | string,
): string {
  // The selection may be text or an object, and the reader brings both to one form. An unreadable
  // selection shares its error with a blank project id, so the message does not tell which of them
  // was wrong.
  const scenario = readDevelopQaScenarioSelection(selection);
  if (!isFilledText(projectId) || !scenario)
    throw new Error("An exact QA project, package and scenario are required.");
  return `${developRoutePath(projectId, "qa")}?${formQuery({ ...scenario })}`;
}
