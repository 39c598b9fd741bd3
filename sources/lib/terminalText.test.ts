import { expect, test } from "vitest";
import { terminalText } from "./terminalText";

test.each([
  ["\u001B[1;32mpassed\u001B[0m", "passed"],
  ["\u001B]8;;https://a.example\u0007link\u001B]8;;\u001B\\", "link"],
  ["\u001B(B\u001B[?25lready\u001B[K", "ready"],
  ["Start\r\nLoading 10%\rLoading 55%\r\u001B[KDone\r\nEnd", "Start\nDone\nEnd"],
])("%j reads %j", (output, text) => {
  expect(terminalText(output)).toBe(text);
});
