/*
 * Pins the limits, rounding and wording of the compaction target at values where the result
 * changes. The cases call the module's pure functions directly and share no state.
 */
import { expect, test } from "vitest";
import {
  compactionTargetDefault,
  compactionTargetDefaultNote,
  compactionTargetErrorText,
  formatCompactionTargetShort,
  parseCompactionTarget,
} from "./compactionTarget";

test.each([
  ["20000", 20_000],
  [" 2,000,000 ", 2_000_000],
  [" ", "empty"],
  ["25,0000", "not_a_number"],
  ["1e5", "not_a_number"],
  ["19999", "out_of_range"],
  ["9".repeat(400), "out_of_range"],
])("parsing (%#)", (text, expected) => {
  const result = parseCompactionTarget(text);
  expect(result.ok ? result.tokens : result.reason).toBe(expected);
});

// 1.15 is held slightly below its decimal value and so gives 1.1, while 1.25 is held exactly and
// the tie goes up.
test("the short form rounds the quotient as it is held", () => {
  const targets = [131_072, 1_000_000, 1_150_000, 1_250_000];
  expect(targets.map(formatCompactionTargetShort)).toEqual(["131k", "1M", "1.1M", "1.3M"]);
});

// 85% of 294,118 is just over 250,000; one token less falls short and is cut down to 249,000.
test.each([
  [294_118, "fixed", 250_000],
  [294_117, "share", 249_000],
  [1, "share", 20_000],
  [-1, "unknown", null],
  [Number.NaN, "unknown", null],
])("the default for a window of %d", (window, kind, tokens) => {
  expect(compactionTargetDefault(window)).toEqual({ kind, tokens });
});

test("the note names the window, and a busy runner is recognised by its words", () => {
  expect(compactionTargetDefaultNote(1_048_576, "session")).toBe(
    "New sessions start at 250k when the model has a 1M-token context window. Changing this setting only affects this session.",
  );
  expect(compactionTargetErrorText("The Session Runner is still active.")).toMatch(
    /^The agent is working/,
  );
});
