/*
 * Feeds raw failure values to the error helpers and compares the results with the sentences a user
 * should read. Tables of cases cover single values, attempt log lines and launch failures, and a
 * last test covers the queue's texts. Many expectations hold only the start of a sentence, so the
 * rest of its wording can change freely.
 */
import { expect, test } from "vitest";
import {
  describeWorkbenchError,
  humanizeAttemptLine,
  launchFailureSentence,
  queueFailureText,
  queueLastErrorText,
} from "./errors";

const coded = (zoda: string) => Object.assign(new Error("A good sentence."), { zoda });

// A known code before a colon and a space is split off and its detail dropped, whereas the unknown
// "some_code: detail" stays whole so that its detail survives.
test.each([
  [" budget_reached ", "This task used up its budget, so", "budget_reached"],
  ["budget_reached: raise the cap", "This task used up its budget, so", "budget_reached"],
  ["task_control_lost", "The pause or stop request", "task_control_lost"],
  ["workbench_reviewed_x", "The task could not do that", "workbench_reviewed_x"],
  ["some_code", "Something went wrong.", "some_code"],
  ["some_code: detail", "some_code: detail", null],
  ["budget_reached:detail", "budget_reached:detail", null],
  ["constructor", "constructor", null],
  [" ", "Fallback", null],
  [coded("some_code"), "Something went wrong.", "some_code"],
  [coded("Not.A-code"), "A good sentence.", null],
])("describing %j", (value, beginning, zoda) => {
  const description = describeWorkbenchError(value, "Fallback");
  expect(description.message.slice(0, beginning.length)).toBe(beginning);
  expect(description.zoda).toBe(zoda);
});

test.each([
  ["launch_failed: workbench_stop", "launch failed: The task was stopped"],
  ["workbench_stop: other_detail", "The task was stopped"],
  ["worker_lost after 3 tries, task_gone", "worker lost after 3 tries, task gone"],
])("the attempt line %j", (line, expected) => {
  expect(humanizeAttemptLine(line)).toBe(expected);
});

// The first row contains two codes: the order of the sentence table picks the winner, not the
// position in the text.
test.each([
  [
    "workbench_recovery_outcome_unknown after daemon_spawn_outcome_unknown",
    /^Starting the session did not/,
  ],
  [new Error("workbench_recovery_outcome_unknown: lost"), /^Recovery may or may not/],
  [new Error("Spawn failed (spawn_error) "), /^Spawn failed$/],
  [undefined, /^Starting the session did not/],
])("the launch failure %j", (failure, sentence) => {
  expect(launchFailureSentence(failure)).toMatch(sentence);
});

test("a queue explains an edited task in its own words", () => {
  expect(queueLastErrorText("stopped by workbench_reviewed_revision_changed")).toMatch(
    /^A queued task was edited/,
  );
  // A known code passed as a plain string still gives the fallback, because only Error objects are
  // described here.
  expect(queueFailureText("workbench_stop", "Fallback")).toBe("Fallback");
});
