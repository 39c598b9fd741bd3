/*
 * Checks the counts, hunks and line numbers of a diff, and its fallback for very different texts.
 */
import { expect, test } from "vitest";
import { calculateUnifiedDiff } from "./unifiedDiff";

const lines = (prefix: string, count: number) =>
  Array.from({ length: count }, (_, index) => prefix + index).join("\n");

// In the last case the change signs make "---a" and "+++a", which look like a patch's file headers
// but must count as lines.
test.each([
  ["a", "a\nb", 1, 0],
  ["", "a\nb\n", 2, 0],
  ["a\n", "a", 0, 0],
  ["--a\nb", "++a\nb", 1, 1],
])("%j to %j adds %i and removes %i lines", (oldText, newText, additions, deletions) => {
  expect(calculateUnifiedDiff(oldText, newText).stats).toEqual({ additions, deletions });
});

test("hunks keep their context and the line numbers of each side", () => {
  const { hunks } = calculateUnifiedDiff("a\nb\nc\nd\ne", "x\na\nb\nc\nd", 1);
  expect(
    hunks.map((hunk) => hunk.map(({ kind, number, text }) => `${kind} ${number} ${text}`)),
  ).toEqual([
    ["added 1 x", "context 2 a"],
    ["context 5 d", "removed 5 e"],
  ]);
});

test("two large unrelated texts count as wholly replaced instead of freezing the screen", () => {
  // The 50,000 changed lines exceed the search limit, so every line is listed as removed or added.
  expect(calculateUnifiedDiff(lines("a", 20_000), lines("b", 30_000)).stats).toEqual({
    additions: 30_000,
    deletions: 20_000,
  });
});
