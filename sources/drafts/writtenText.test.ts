/*
 * Checks that trimming a written text keeps its first line's indentation when several lines
 * remain, and drops it otherwise.
 */
import { expect, test } from "vitest";
import { trimWritten } from "./writtenText";

test.each([
  ["  if a:\n    b()\n\nWhy?", "  if a:\n    b()\n\nWhy?"],
  ["\n \t\n\tif a:\n\t\tb()\n  \n", "\tif a:\n\t\tb()"],
  [" /compact ", "/compact"],
  ["\n  port: 3000\n", "port: 3000"],
  [" \n ", ""],
])("of %j, %j is sent", (written, sent) => {
  expect(trimWritten(written)).toBe(sent);
});
