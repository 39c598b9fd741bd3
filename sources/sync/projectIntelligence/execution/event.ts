/** One recorded event of an attempt at a work item. */
import { count, nonEmptyText, positiveCount } from "@zanvo/zoda/lib/schemas";
import { TURN_EXECUTION_OUTCOMES } from "@zanvo/zoda/records/turnMetadata";
import * as v from "valibot";
import { dateTime, nullishText } from "../valueSchemas";

const TURN_ENDED = "zoda_turn_ended";

export const turnOutcomeSchema = v.picklist(TURN_EXECUTION_OUTCOMES);

export const sourceRefSchema = v.object({ sourceId: nonEmptyText, revision: positiveCount });

export const runtimeSchema = v.object({
  phase: v.string(),
  phaseId: v.string(),
  phaseStartedAtUtc: dateTime,
  expectedUntilUtc: v.nullish(dateTime),
  errorFingerprint: nullishText,
});

/**
 * The end must be a different message with a higher sequence than the start. Since a start is at
 * least 1, an end is at least 2 in practice: 1 to 2 passes, 2 to 2 does not.
 */
const turnEndSchema = v.pipe(
  v.object({
    receipt: v.object({
      schemaVersion: v.literal(1),
      binding: v.object({
        accountId: nonEmptyText,
        sessionId: nonEmptyText,
        acceptedMessageId: nonEmptyText,
        turnId: nonEmptyText,
      }),
      executionOutcome: turnOutcomeSchema,
    }),
    startMessageId: nonEmptyText,
    startSequence: positiveCount,
    terminalMessageId: nonEmptyText,
    terminalSequence: count,
  }),
  v.check(
    (turn) =>
      turn.terminalMessageId !== turn.startMessageId && turn.terminalSequence > turn.startSequence,
  ),
);

const eventFields = v.object({
  eventId: nonEmptyText,
  /** The event's position for paging. */
  cursor: count,
  accountId: v.string(),
  projectId: v.string(),
  sessionId: nonEmptyText,
  receivedAtUtc: dateTime,
  input: v.object({
    attemptId: nonEmptyText,
    workItemId: nonEmptyText,
    workItemRevision: positiveCount,
    sequence: count,
    kind: v.string(),
    summary: v.string(),
    occurredAtUtc: dateTime,
    evidence: v.array(v.object({ evidenceId: nonEmptyText, revision: positiveCount })),
    source: v.nullish(sourceRefSchema),
    stepId: nullishText,
    stepRevision: v.nullish(positiveCount),
    runtime: v.nullish(runtimeSchema),
    zodaTurn: v.optional(turnEndSchema),
  }),
});

export type ZodaTurnEnd = v.InferOutput<typeof turnEndSchema>;
export type ExecutionRuntime = v.InferOutput<typeof runtimeSchema>;
export type ExecutionProgressEvent = v.InferOutput<typeof eventFields>;

/**
 * The check runs only once the fields have the right types, so the function can compare them
 * without testing them again. It is a hoisted declaration, which is why it can be used above its
 * definition.
 */
export const eventSchema = v.pipe(eventFields, v.check(hasFittingTurnEnd));

/** Exactly the events that end a turn carry its receipt. The attempt's id is the turn's id. */
function hasFittingTurnEnd({ accountId, sessionId, input }: ExecutionProgressEvent): boolean {
  // An ordinary event must leave the member out altogether.
  if (input.kind !== TURN_ENDED) return input.zodaTurn === undefined;
  // For a turn end without a receipt the binding is undefined, so the first comparison is false
  // and the event is refused before the other members are read.
  const binding = input.zodaTurn?.receipt.binding;
  return (
    binding?.accountId === accountId &&
    binding.sessionId === sessionId &&
    binding.turnId === input.attemptId
  );
}

export function isEventOfAttempt(
  { input }: ExecutionProgressEvent,
  attempt: { readonly workItemId: string; readonly attemptId: string },
): boolean {
  // Compares only the two attempt ids. The account and project of the event are not looked at, so
  // callers must check those separately.
  return input.workItemId === attempt.workItemId && input.attemptId === attempt.attemptId;
}
