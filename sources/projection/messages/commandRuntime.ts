/** Reads and merges the state of the agent's slash-command workflows. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import type { CommandRuntimeState } from "@zanvo/zoda/records/storeMessage";
import { copyBoolean, copyFiniteNumber, copyString, type Draft } from "./fieldReaders";
import { readSessionEnvelope } from "./sessionEnvelope";

/** Each workflow's flag, with the fields that go when the flag turns false. */
const WORKFLOWS = [
  ["loopActive", ["loopRound"]],
  ["goalActive", ["goalText"]],
  ["scheduleActive", ["scheduleText", "scheduleStatus"]],
  ["compactActive", []],
  ["subagentActive", ["subagentText"]],
  ["handoffActive", ["handoffText"]],
  ["btwActive", ["btwText", "btwStatus"]],
] as const;

/**
 * Strings are copied whatever they hold, so an event can blank a text with "" while its workflow
 * stays active.
 */
const TEXT_FIELDS = [
  "loopStatus",
  "goalText",
  "goalStatus",
  "scheduleText",
  "scheduleStatus",
  "subagentText",
  "handoffText",
  "btwText",
  "btwStatus",
] as const;

/**
 * Null covers both another type of event and a command-runtime event in which no known field had
 * the right type, so a non-null patch holds at least one field.
 */
export function readCommandRuntimeFromDecryptedMessage(
  row: DecryptedSessionMessage,
): CommandRuntimeState | null {
  const event = readSessionEnvelope(row.content)?.ev;
  if (event?.t !== "command-runtime") return null;
  const patch: Draft<CommandRuntimeState> = {};
  for (const [flag] of WORKFLOWS) copyBoolean(event, patch, flag);
  copyFiniteNumber(event, patch, "loopCount");
  copyFiniteNumber(event, patch, "loopRound");
  for (const field of TEXT_FIELDS) copyString(event, patch, field);
  return Object.keys(patch).length > 0 ? patch : null;
}

/**
 * Fields of the patch win, and fields it lacks keep their previous value. A null `previous`
 * spreads to nothing.
 */
export function mergeCommandRuntime(
  previous: UnknownRecord | null | undefined,
  patch: CommandRuntimeState,
): CommandRuntimeState {
  const merged: Draft<CommandRuntimeState> = { ...previous, ...patch };
  for (const [flag, fields] of WORKFLOWS) {
    // Only an explicit false clears; a missing flag leaves the texts alone. As this runs after the
    // spread, a text sent along with the false flag goes too: goalText "x" with the patch {
    // goalActive: false } leaves just { goalActive: false }.
    if (patch[flag] === false) for (const field of fields) delete merged[field];
  }
  // A new loop must not inherit the "done" of the previous one.
  if (patch.loopActive === true && patch.loopStatus === undefined) delete merged.loopStatus;
  return merged;
}
