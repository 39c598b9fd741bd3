/*
 * Feeds texts of different shapes to a new parser each and checks whether it returns blocks or
 * null.
 */
import { expect, test } from "vitest";
import { createLimitedParser } from "./markdownLimits";

/**
 * With one span in each cell, 900 rows and the header count 901 × 4 × 2 + 1 = 7,209 views, below
 * the limit of 10,000; 3,000 rows count 24,009.
 */
const table = (rows: number) => `|a|b|c|d|\n|-|-|-|-|\n${"|1|2|3|4|\n".repeat(rows)}`;
const nestedList = (depth: number) =>
  Array.from({ length: depth }, (_, level) => `${"  ".repeat(level)}- item`).join("\n");

test.each([
  ["a table of 900 rows", table(900), true],
  ["a list of six levels", nestedList(6), true],
  ["a long code block", `\`\`\`\n${"line\n".repeat(100_000)}`, true],
  ["a table of 3,000 rows", table(3000), false],
  ["thousands of spans in a quote", `> ${"*a* ".repeat(20_000)}`, false],
  ["thousands of pieces of code in bold text", `**${"`a`".repeat(6000)}`, false],
  ["a list of 20 levels", nestedList(20), false],
  ["a quote of 20 levels", `${"> ".repeat(20)}text`, false],
])("only text within the limits is formatted: %s", (_, text, isFormatted) => {
  expect(createLimitedParser()(text) !== null).toBe(isFormatted);
});
