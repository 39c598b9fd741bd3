/** A project's recent attempts at its work items, with their forecasts and task safety views. */
import {
  count,
  filledText,
  isDistinct,
  listUpTo,
  nonEmptyText,
  positiveCount,
  textList,
} from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { hasOwner, type ProjectOwner } from "../scope";
import { dateTime, nullishText } from "../valueSchemas";
import {
  eventSchema,
  isEventOfAttempt,
  runtimeSchema,
  sourceRefSchema,
  turnOutcomeSchema,
} from "./event";
import { type ExecutionForecast, forecastSchema } from "./forecast";
import { isSafetyOfTask, safetyEntrySchema, type WorkbenchTaskSafetyEntry } from "./taskSafety";

/**
 * Caps the forecasts as well as the attempts, because a list of forecasts must match the attempts
 * one to one.
 */
const MAXIMUM_ATTEMPTS = 500;
const MAXIMUM_EVENTS_PER_ATTEMPT = 64;
const MAXIMUM_SAFETY_ENTRIES = 500;

/**
 * Accepts a missing key as well as null, so readers have to allow for undefined too.
 */
const optionalTime = v.nullish(dateTime);

const incidentSchema = v.object({
  incidentId: v.string(),
  condition: v.string(),
  cause: v.string(),
  status: v.string(),
  openedAtUtc: dateTime,
  lastObservedAtUtc: dateTime,
  resolvedAtUtc: optionalTime,
  nextNotificationAtUtc: dateTime,
  notificationCount: count,
  evidenceEventIds: textList,
});

const attemptSchema = v.object({
  attemptId: nonEmptyText,
  workItemId: nonEmptyText,
  sessionId: nonEmptyText,
  workItemRevision: positiveCount,
  source: v.nullish(sourceRefSchema),
  lastSequence: count,
  startedAtUtc: optionalTime,
  finishedAtUtc: optionalTime,
  lastUsefulProgressAtUtc: optionalTime,
  latestUsefulSummary: nullishText,
  lastHeartbeatAtUtc: optionalTime,
  runtime: v.nullish(runtimeSchema),
  completedCheckpoints: count,
  hasSequenceGaps: v.boolean(),
  incidents: v.array(incidentSchema),
  /** Only some of the events; the event pages hold them all. */
  events: listUpTo(eventSchema, MAXIMUM_EVENTS_PER_ATTEMPT),
  zodaTurnOutcome: v.optional(turnOutcomeSchema),
  isCurrentOwner: v.boolean(),
});

/**
 * The optional parts may be left out altogether. A missing taskSafety is treated as an empty list,
 * and missing forecasts skip the matching with attempts. An empty forecasts list is not the same
 * as a missing one: it fails as soon as there is an attempt.
 */
const overviewSchema = v.object({
  projectId: v.string(),
  snapshotAtUtc: dateTime,
  attempts: listUpTo(attemptSchema, MAXIMUM_ATTEMPTS),
  truncated: v.boolean(),
  forecastCoverage: v.optional(filledText),
  taskSafetyCoverage: v.optional(v.picklist(["available", "unavailable"])),
  taskSafety: v.optional(listUpTo(safetyEntrySchema, MAXIMUM_SAFETY_ENTRIES)),
  forecasts: v.optional(listUpTo(forecastSchema, MAXIMUM_ATTEMPTS)),
});

export type ExecutionIncident = v.InferOutput<typeof incidentSchema>;
export type ExecutionAttempt = v.InferOutput<typeof attemptSchema>;
export type ExecutionProgressOverview = v.InferOutput<typeof overviewSchema>;

/**
 * Accepts or refuses the overview as a whole: a single event of another owner makes the result
 * false, and no partial overview is kept.
 */
export function isExecutionProgressOverview(
  value: unknown,
  owner: ProjectOwner,
): value is ExecutionProgressOverview {
  // The schema check has to stay first, since the later conditions read fields whose presence and
  // type only it establishes.
  return (
    v.is(overviewSchema, value) &&
    value.projectId === owner.projectId &&
    value.attempts.every(
      (attempt) => ownsItsEvents(attempt, owner) && outcomeMatchesEvents(attempt),
    ) &&
    safetyFitsProject(value.taskSafety ?? [], owner.projectId) &&
    (!value.forecasts || forecastsMatchAttempts(value.forecasts, value.attempts))
  );
}

function ownsItsEvents(attempt: ExecutionAttempt, owner: ProjectOwner): boolean {
  // An event has to agree on the owner, the session and the attempt. An attempt without events
  // passes.
  return attempt.events.every(
    (event) =>
      hasOwner(event, owner) &&
      event.sessionId === attempt.sessionId &&
      isEventOfAttempt(event, attempt),
  );
}

function outcomeMatchesEvents({
  events,
  zodaTurnOutcome,
  finishedAtUtc,
}: ExecutionAttempt): boolean {
  // Events without an outcome contribute nothing, so the list has one entry for each event that
  // reports one.
  const reported = events.flatMap(({ input }) => input.zodaTurn?.receipt.executionOutcome ?? []);
  // If the attempt states no outcome, none of its listed events may report one.
  if (zodaTurnOutcome === undefined) return reported.length === 0;
  // A stated outcome needs a finish time and exactly one event reporting the same value. Two
  // events that both report it give a length of 2 and fail.
  return Boolean(finishedAtUtc) && reported.length === 1 && reported[0] === zodaTurnOutcome;
}

function safetyFitsProject(
  entries: readonly WorkbenchTaskSafetyEntry[],
  projectId: string,
): boolean {
  // Two entries for one work item are refused even if they are equal, so a task has at most one
  // safety view. An empty list passes.
  return (
    isDistinct(entries.map(({ workItemId }) => workItemId)) &&
    entries.every(({ workItemId, safety }) => isSafetyOfTask(safety, projectId, workItemId))
  );
}

/** Exactly one forecast for each attempt, made for the revision that the attempt runs. */
function forecastsMatchAttempts(
  forecasts: readonly ExecutionForecast[],
  attempts: readonly ExecutionAttempt[],
): boolean {
  // Equal lengths, distinct forecast keys and the lookup below together prove the one-to-one
  // match. They also catch a repeated attempt: two attempts with one key leave one map entry,
  // which two distinct forecasts cannot both find.
  if (forecasts.length !== attempts.length || !isDistinct(forecasts.map(attemptKey))) return false;
  const revisions = new Map(
    attempts.map((attempt) => [attemptKey(attempt), attempt.workItemRevision]),
  );
  return forecasts.every((forecast) => {
    // Undefined when no attempt has this key. Both paths below then give false, because a
    // projection's revision is a number.
    const revision = revisions.get(attemptKey(forecast));
    const { projection } = forecast;
    if (!projection) return revision !== undefined;
    // For an attempt at revision 3, a projection with current revision 4 passes only if
    // scopeMatchesCurrentRevision is false. If the flag is true, the current revision has to be 3
    // as well.
    return (
      projection.attemptWorkItemRevision === revision &&
      (!projection.scopeMatchesCurrentRevision || projection.currentWorkItemRevision === revision)
    );
  });
}

function attemptKey({ workItemId, attemptId }: ExecutionAttempt | ExecutionForecast): string {
  // Encoding the pair as JSON keeps the ids apart. Joined by commas, "a" with "b,c" and "a,b" with
  // "c" would both become "a,b,c".
  return JSON.stringify([workItemId, attemptId]);
}
