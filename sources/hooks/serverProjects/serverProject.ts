/** A project of the account, as the server lists it. */
import { asRecord, isFilledText, isRecord, nullableString } from "@zanvo/zoda/lib/records";
import { filledText, nonNegativeNumber, requireValid } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { type ProjectMagenticTeam, parseProjectMagenticTeam } from "./magenticTeam";

export type ServerProjectScope = "all" | "work" | "personal";

export interface ProjectIntelligenceInitialization {
  readonly status: string;
  readonly code: string | null;
}

export interface ServerProject {
  readonly id: string;
  readonly title: string;
  readonly description: string | null;
  readonly projectIntelligenceEnabled: boolean;
  /**
   * Null is a project without a team. The member is absent when the server's value was missing or
   * unusable.
   */
  readonly magenticTeam?: ProjectMagenticTeam | null;
  readonly projectIntelligenceInitialization?: ProjectIntelligenceInitialization;
  readonly notesCount: number;
  readonly filesCount: number;
  readonly sessionsCount: number;
  readonly tasksCount: number;
  readonly createdAt: number;
  readonly updatedAt: number;
  /** Any truthy value puts the project in the scope "work". */
  readonly isWork?: unknown;
  /** The server's other members are carried unchanged. */
  readonly [member: string]: unknown;
}

/** The first invalid entry fails the whole list. */
export function parseServerProjectList(value: unknown): ServerProject[] {
  // An answer of another shape throws instead of passing for an empty list.
  if (!Array.isArray(value)) throw new Error("Project list response must be an array.");
  return value.map(parseServerProject);
}

/**
 * As the callback of map it gets the index as position, so an error names the failing entry; a
 * project parsed alone is reported as entry 0.
 */
export function parseServerProject(entry: unknown, position = 0): ServerProject {
  if (!isRecord(entry)) throw new Error(`Project list entry ${position} must be an object.`);
  const field = <Schema extends v.GenericSchema>(name: string, schema: Schema, label = name) =>
    requireValid(schema, entry[name], `Project list entry ${position} has an invalid ${label}.`);

  // These two are taken out so that the spread below cannot carry their raw values into the
  // result.
  const {
    magenticTeam: teamValue,
    projectIntelligenceInitialization: initialization,
    ...others
  } = entry;
  // An unusable team does not fail the project, unlike an invalid id or count: it parses to
  // undefined and the member is left out.
  const magenticTeam = parseProjectMagenticTeam(teamValue);
  // The raw members come first, so the checked fields after them win over raw values of the same
  // name.
  return {
    ...others,
    id: field("id", filledText),
    title: field("title", filledText),
    description: field("description", v.nullish(v.string())) ?? null,
    projectIntelligenceEnabled:
      field(
        "projectIntelligenceEnabled",
        v.optional(v.boolean()),
        "project Intelligence setting",
      ) ?? false,
    ...(magenticTeam !== undefined && { magenticTeam }),
    ...(initialization !== undefined &&
      initialization !== null && {
        projectIntelligenceInitialization: readInitialization(initialization),
      }),
    notesCount: field("notesCount", nonNegativeNumber),
    filesCount: field("filesCount", nonNegativeNumber),
    sessionsCount: field("sessionsCount", nonNegativeNumber),
    tasksCount: field("tasksCount", nonNegativeNumber),
    createdAt: field("createdAt", nonNegativeNumber),
    updatedAt: field("updatedAt", nonNegativeNumber),
  };
}

/**
 * Never throws for a result without a usable status. An empty object, for example, becomes
 * "incomplete", which makes the notice below appear.
 */
function readInitialization(value: unknown): ProjectIntelligenceInitialization {
  const { status, zoda } = asRecord(value);
  return isFilledText(status)
    ? { status, code: nullableString(zoda) }
    : { status: "incomplete", code: "initialization_result_invalid" };
}

/**
 * "work" and "personal" split the projects between them. With isWork set to 1, Boolean gives true,
 * so "work" admits the project and "personal" does not; a missing isWork gives the reverse.
 */
export function scopeAdmits(scope: ServerProjectScope, project: ServerProject): boolean {
  return scope === "all" || Boolean(project.isWork) === (scope === "work");
}

/**
 * Only the status "incomplete" yields a text; a missing initialization or another status gives
 * null.
 */
export function projectIntelligenceInitializationNotice(
  initialization?: Pick<ProjectIntelligenceInitialization, "status"> | null,
): string | null {
  return initialization?.status === "incomplete"
    ? "Project created. Starter rules need another attempt. Open Intelligence → Releases and save project context to retry."
    : null;
}
