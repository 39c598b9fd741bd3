/*
 * Feeds raw program output to terminalText and compares the lines a terminal would still show.
 */
import { expect, test } from "vitest";
import { terminalText } from "./terminalText";

// After "12%", three backspaces let "34%" replace it whole; the final backspace erases nothing
// because no text follows.
test.each([
  ["\u001B[1;32mpassed\u001B[0m", "passed"],
  ["\u001B]8;;https://a.example\u0007link\u001B]8;;\u001B\\", "link"],
  ["\u001B(B\u001B[?25lready\u001B[K", "ready"],
  ["Start\r\nLoading 10%\rLoading 55%\r\u001B[KDone\r\nEnd", "Start\nDone\nEnd"],
  ["Load 1\u001B[2K\u001B[1GLoad 2", "Load 2"],
  ["a 1%\nb 1%\n\u001B[2A\u001B[2Ka 9%\nb 9%\nEnd", "a 9%\nb 9%\nEnd"],
  ["one\ntwo\n\u001B[2A\u001B[JDone", "Done"],
  ["12%\b\b\b34%\b", "34%"],
])("%j reads %j", (output, text) => {
  expect(terminalText(output)).toBe(text);
});
