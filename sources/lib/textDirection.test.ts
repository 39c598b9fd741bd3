/*
 * Checks where inWrittenOrder puts its invisible marks and which texts startsRightToLeft accepts.
 */
import { expect, test } from "vitest";
import { inWrittenOrder, startsRightToLeft } from "./textDirection";

test.each([
  ["cat א > ב", "cat א| > ב|"],
  ["cp א ב /קובץ/גדול", "cp א| ב| /קובץ|/גדול|"],
  ['git commit -m "תיקון באג" -- تقرير', 'git commit -m "תיקון באג"| -- تقرير|'],
])("the arguments of %j are displayed in their order", (command, marked) => {
  // Each "|" in the table stands for the mark U+200E, which would be invisible here.
  expect(inWrittenOrder(command, "command")).toBe(marked.replaceAll("|", "\u200E"));
});

test("a sentence in code keeps its own order, and operators theirs", () => {
  // Without "command", words joined by a comma form one phrase, with a single mark at its end.
  const marked = "if (א| > ב|) // שלום, עולם|";
  expect(inWrittenOrder("if (א > ב) // שלום, עולם")).toBe(marked.replaceAll("|", "\u200E"));
});

// Digits and punctuation before the first letter are skipped.
test.each([
  ["1. «مرحبا» src/a.ts", true],
  ["src/a.ts – מרחב", false],
  ["12", false],
])("%j begins on the right: %s", (text, isRight) => {
  expect(startsRightToLeft(text)).toBe(isRight);
});
