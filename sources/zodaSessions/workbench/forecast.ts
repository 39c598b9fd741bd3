/** Sums the remaining cost and duration of planned work and forecasts when it will be finished. */
import { toIsoTime } from "@zanvo/zoda/lib/time";
import { isActive, type WorkbenchEntity, type WorkbenchEntityRef } from "./entities";
import { DEFAULT_HOURS_PER_DAY } from "./plan";
import { isHeld, isRelease, workbenchLeaves } from "./queue";

const HOUR_MS = 3_600_000;
const DAY_MS = 86_400_000;

type Entities = readonly WorkbenchEntity[];

/** A sum is null as soon as one of its terms is unknown. Durations are milliseconds. */
export interface WorkbenchEstimateTotals {
  readonly cost: number | null;
  readonly duration: number | null;
  readonly count: number;
  /** How many leaves lack a duration or a cost. */
  readonly unknown: number;
  readonly unknownDuration: number;
}

export interface WorkbenchSchedule {
  readonly duration: number;
  /** Some of the work can never start. */
  readonly blocked: boolean;
}

export interface WorkbenchForecast extends WorkbenchEstimateTotals {
  /** The time taken by the work that can be scheduled, with unknown durations as 0. */
  readonly knownDuration: number;
  /** The sum of the durations, however many run at once. */
  readonly remainingEffort: number | null;
  readonly blocked: boolean;
  /** YYYY-MM-DD, in UTC. */
  readonly projectedFinishDate: string | null;
  readonly deadlineStatus: "on_time" | "late" | "unknown";
}

export interface WorkbenchForecastOptions {
  readonly maxTasks?: number;
  readonly hoursPerDay?: number;
  readonly asOfUtc?: string;
  /** YYYY-MM-DD. */
  readonly deadline?: string | null;
}

function durationOf({ estimate }: WorkbenchEntity): number | null {
  const duration = estimate?.status === "recorded" ? estimate.remainingDurationMilliseconds : null;
  return duration === null ? null : Math.max(0, duration);
}

function costOf({ estimate }: WorkbenchEntity): number | null {
  return estimate?.status === "recorded" ? estimate.remainingCostUsd : null;
}

function pendingLeaves(refs: readonly WorkbenchEntityRef[], entities: Entities): Entities {
  return workbenchLeaves(refs, entities).filter(({ done }) => !done);
}

function totalsOf(pending: Entities): WorkbenchEstimateTotals {
  const sum = (terms: (number | null)[]) =>
    terms.reduce((total, term) => (total === null || term === null ? null : total + term), 0);
  return {
    cost: sum(pending.map(costOf)),
    duration: sum(pending.map(durationOf)),
    count: pending.length,
    unknown: pending.filter((leaf) => durationOf(leaf) === null || costOf(leaf) === null).length,
    unknownDuration: pending.filter((leaf) => durationOf(leaf) === null).length,
  };
}

export function workbenchEstimate(
  ref: WorkbenchEntityRef,
  entities: Entities,
): WorkbenchEstimateTotals {
  return totalsOf(pendingLeaves([ref], entities));
}

export function workbenchForecast(
  refs: readonly WorkbenchEntityRef[],
  entities: Entities,
  options: WorkbenchForecastOptions = {},
): WorkbenchForecast {
  const pending = pendingLeaves(refs, entities);
  const totals = totalsOf(pending);
  const schedule = scheduleWorkbenchDuration(pending, entities, options.maxTasks ?? 1);
  const duration = totals.duration === null || schedule.blocked ? null : schedule.duration;
  const projectedFinishDate = duration === null ? null : finishDate(duration, options);
  return {
    ...totals,
    duration,
    knownDuration: schedule.duration,
    remainingEffort: totals.duration,
    blocked: schedule.blocked,
    projectedFinishDate,
    deadlineStatus: deadlineStatus(projectedFinishDate, options.deadline),
  };
}

/** Null when the start is no valid time, or the date has no four-digit year. */
function finishDate(duration: number, options: WorkbenchForecastOptions): string | null {
  const { hoursPerDay: hours = 0, asOfUtc } = options;
  const hoursPerDay = Number.isFinite(hours) && hours > 0 ? hours : DEFAULT_HOURS_PER_DAY;
  const workingDays = Math.ceil(duration / HOUR_MS / hoursPerDay);
  const start = asOfUtc ? Date.parse(asOfUtc) : Date.now();
  const finish = toIsoTime(start + Math.max(0, workingDays - 1) * DAY_MS);
  return finish?.match(/^\d{4}-\d{2}-\d{2}/)?.[0] ?? null;
}

function deadlineStatus(finish: string | null, deadline: string | null | undefined) {
  if (!finish || !deadline) return "unknown";
  return finish <= deadline ? "on_time" : "late";
}

/** List scheduling: starts the leaves in order, as their dependencies and the run slots allow. */
export function scheduleWorkbenchDuration(
  pending: Entities,
  entities: Entities,
  maxTasks: number,
): WorkbenchSchedule {
  if (hasRunningWorkOutside(pending, entities)) return { duration: 0, blocked: true };
  const slots = Math.max(1, Math.floor(maxTasks));
  const successful = new Set(
    entities
      .filter((entity) => isWorkItem(entity) && entity.successful)
      .map(({ ref }) => ref.recordId),
  );
  const waiting = new Set(pending);
  const finishTimes = new Map<WorkbenchEntity, number>();
  let now = 0;

  function canStart(leaf: WorkbenchEntity): boolean {
    const busySlots = [...finishTimes.keys()].filter((running) => !isRelease(running)).length;
    return (
      !isHeld(leaf) &&
      (isRelease(leaf) || busySlots < slots) &&
      leaf.dependsOn.every((id) => successful.has(id))
    );
  }

  function finishDueWork(): void {
    for (const [leaf, time] of finishTimes) {
      if (time > now) continue;
      finishTimes.delete(leaf);
      successful.add(leaf.ref.recordId);
    }
  }

  for (;;) {
    const waitingBefore = waiting.size;
    for (const leaf of waiting) {
      if (!canStart(leaf)) continue;
      waiting.delete(leaf);
      finishTimes.set(leaf, now + (durationOf(leaf) ?? 0));
      finishDueWork();
    }
    if (waiting.size === 0)
      return { duration: Math.max(now, ...finishTimes.values()), blocked: false };
    if (finishTimes.size > 0) {
      now = Math.min(...finishTimes.values());
      finishDueWork();
    } else if (waiting.size === waitingBefore) {
      return { duration: now, blocked: true };
    }
  }
}

function isWorkItem({ ref }: WorkbenchEntity): boolean {
  return ref.recordKind === "work_item";
}

/** Such work holds a run slot for a time that the selection cannot know. */
function hasRunningWorkOutside(pending: Entities, entities: Entities): boolean {
  const selected = new Set(pending);
  const everything = entities.map(({ ref }) => ref);
  return pendingLeaves(everything, entities).some(
    (leaf) => isWorkItem(leaf) && !isRelease(leaf) && isActive(leaf) && !selected.has(leaf),
  );
}
