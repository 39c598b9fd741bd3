/** A project's workbench plan: its defaults, its branches and what each item inherits. */
import { randomUuid } from "@zanvo/zoda/platform/crypto";
import {
  indexEntities,
  type WorkbenchEntity,
  type WorkbenchEntityRef,
  type WorkbenchStep,
  workbenchKey,
} from "./entities";

export const WORKBENCH_BRANCHES_NEEDED = "Set main and next branches to plan a release";
/**
 * Also used by the forecast when the given hours are missing, not finite or not above zero.
 */
export const DEFAULT_HOURS_PER_DAY = 1.5;

export interface WorkbenchVersions {
  readonly mainBranch: string;
  readonly nextBranch: string;
  readonly mainVersion: string | null;
  readonly nextVersion: string | null;
  readonly bugfixTargets: readonly string[];
}

/** Null, and the strategy "inherit", take the value from the nearest ancestor. */
export interface WorkbenchItemPlan {
  readonly item: WorkbenchEntityRef;
  /**
   * Has no value that means "inherit": false on an item overrides true on its ancestor.
   */
  readonly fastMode: boolean;
  readonly strategy: string;
  readonly branch: string | null;
  /**
   * An empty list inherits just as null does.
   */
  readonly targets: readonly string[] | null;
  readonly launch: object | null;
  /**
   * Belongs to this item alone and is not passed down to descendants.
   */
  readonly verification?: object;
}

export interface WorkbenchPlan {
  readonly workbenchId: string;
  readonly revision: number;
  readonly predecessorRevision: number | null;
  readonly scope: { readonly accountId: string; readonly projectId: string };
  readonly queue: readonly WorkbenchEntityRef[];
  readonly strategy: {
    readonly mode: string;
    readonly maxAgents: number;
    readonly maxTasks: number;
  };
  readonly versions: WorkbenchVersions;
  /**
   * The targets of work that is neither a bug nor a release; without it such work targets "next".
   */
  readonly defaultWorkTargets?: readonly string[];
  readonly items: readonly WorkbenchItemPlan[];
  /** YYYY-MM-DD. */
  readonly deadline: string | null;
  readonly hoursPerDay: number;
  readonly baseline: object | null;
}

/** A project that is still prototyping works directly on its default branch. */
export function defaultWorkbenchPlan(
  accountId: string,
  projectId: string,
  project?: { readonly phase?: string | null; readonly defaultBranch?: string | null } | null,
): WorkbenchPlan {
  const prototyping = project?.phase === "prototyping";
  // A prototyping project without a default branch gets an empty name here, which
  // workbenchBranchesSet rejects until a branch is chosen.
  const mainBranch = prototyping ? (project.defaultBranch?.trim() ?? "") : "main";
  // The two branch names must differ, so the next branch is left empty when the main one is
  // already "next". A prototype on "trunk" gets "trunk" and "next"; one on "next" gets "next" and
  // an empty name.
  return {
    workbenchId: "workbench",
    revision: 0,
    predecessorRevision: null,
    scope: { accountId, projectId },
    queue: [],
    strategy: { mode: "single", maxAgents: 1, maxTasks: 1 },
    versions: {
      mainBranch,
      nextBranch: mainBranch === "next" ? "" : "next",
      mainVersion: null,
      nextVersion: null,
      bugfixTargets: prototyping ? ["main"] : ["next", "main"],
    },
    ...(prototyping && { defaultWorkTargets: ["main"] }),
    items: [],
    deadline: null,
    hoursPerDay: DEFAULT_HOURS_PER_DAY,
    baseline: null,
  };
}

/**
 * Resolves each field separately along the ancestry, so the strategy may come from the parent
 * while the branch comes from the grandparent.
 */
export function inheritedWorkbenchItemPlan(
  entity: WorkbenchEntity,
  entities: readonly WorkbenchEntity[],
  plan: WorkbenchPlan,
): WorkbenchItemPlan {
  const planOf = (key: string) => plan.items.find(({ item }) => workbenchKey(item) === key);
  // Nearest first. Members without an item plan drop out, so the first element may already belong
  // to an ancestor.
  const chain = ancestryKeys(entity, entities).flatMap((key) => planOf(key) ?? []);
  const verification = planOf(workbenchKey(entity.ref))?.verification;
  const defaultBranch = entity.kind === "release" ? plan.versions.mainBranch : null;
  // Fast mode comes from the nearest plan whatever it says, while the other inherited fields skip
  // plans that leave them open. With a parent plan of fast mode false and strategy "inherit" under
  // a grandparent of true and "single", the result is false and "single".
  return {
    item: entity.ref,
    fastMode: chain[0]?.fastMode ?? false,
    strategy: chain.find(({ strategy }) => strategy !== "inherit")?.strategy ?? "inherit",
    branch: chain.find(({ branch }) => branch !== null)?.branch ?? defaultBranch,
    targets: chain.find(({ targets }) => targets?.length)?.targets ?? defaultTargets(entity, plan),
    launch: chain.find(({ launch }) => launch)?.launch ?? null,
    ...(verification && { verification }),
  };
}

/** An item plan that changes nothing about its entity. */
export function newWorkbenchItemPlanBase(
  entity: WorkbenchEntity,
  entities: readonly WorkbenchEntity[],
  plan: WorkbenchPlan,
): WorkbenchItemPlan {
  // Fast mode is copied from the resolved plan because a plain false would switch off what an
  // ancestor had switched on.
  const { item, fastMode } = inheritedWorkbenchItemPlan(entity, entities, plan);
  return { item, fastMode, strategy: "inherit", branch: null, targets: null, launch: null };
}

/** The entity's key, then its ancestors', up to a missing parent or a cycle. */
function ancestryKeys(entity: WorkbenchEntity, entities: readonly WorkbenchEntity[]): string[] {
  const byKey = indexEntities(entities);
  const keys = new Set<string>();
  let member: WorkbenchEntity | undefined = entity;
  // The set stops the walk at a key already seen and keeps insertion order, which gives callers
  // the nearest member first.
  while (member && !keys.has(workbenchKey(member.ref))) {
    keys.add(workbenchKey(member.ref));
    member = byKey.get(member.parentKey ?? "");
  }
  return [...keys];
}

function defaultTargets({ kind }: WorkbenchEntity, plan: WorkbenchPlan): readonly string[] {
  if (kind === "bug") return plan.versions.bugfixTargets;
  return kind === "release" ? ["main"] : (plan.defaultWorkTargets ?? ["next"]);
}

/** Also refuses a leading "-", which git would read as an option. */
export function validWorkbenchBranch(name: string): boolean {
  // The first pattern limits characters and length, the second refuses bad positions and
  // sequences. "release/1.2" passes; "a..b", "a//b", "main/" and "x.lock" do not.
  return /^[\w./-]{1,120}$/.test(name) && !/^[/-]|[/.]$|\.lock$|\.\.|\/\//i.test(name);
}

export function workbenchBranchesSet({
  mainBranch,
  nextBranch,
}: Pick<WorkbenchVersions, "mainBranch" | "nextBranch">): boolean {
  // Two valid but equal names also count as not set.
  return mainBranch !== nextBranch && [mainBranch, nextBranch].every(validWorkbenchBranch);
}

/** Null for a release that is only planned. */
export function normalizeWorkbenchReleaseId(id: string | null | undefined): string | null {
  // Only the prefix with exactly 32 hexadecimal digits marks a planned release; "planned_12" is
  // returned unchanged as a real id.
  return !id || /^planned_[0-9a-f]{32}$/i.test(id) ? null : id;
}

export function createWorkbenchId(): string {
  try {
    return randomUuid();
  } catch {
    // The cryptography library has not loaded yet; these ids only need to be distinct.
    return `pi-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 12)}`;
  }
}

/** Why no step of the task can be chosen for verification; null when one can. */
export function verificationStepReason(
  status: string,
  steps: readonly Pick<WorkbenchStep, "executionStatus">[],
): string | null {
  // Comes before the look at the steps, so a finished task is refused even if one of its steps is
  // still open.
  if (status === "achieved") {
    return "This task is already finished and cannot be reopened for verification. Choose checks before work is completed.";
  }
  // An empty list of steps also gives the reason, as there is nothing to choose.
  return steps.some(({ executionStatus }) => executionStatus !== "achieved")
    ? null
    : "Add an unfinished verification step before selecting another run.";
}
