/*
 * Checks through the rendered text that headlines lose their asterisks, even an unfinished last
 * one, while asterisks within ordinary lines stay.
 */
import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { ReasoningText } from "./reasoningText";

test.each([
  [
    "**Checking the totals**\n\nThey use **kwargs.\n\n**Next",
    "Checking the totals\n\nThey use **kwargs.\n\nNext",
  ],
  ["2 ** 3 is\n**8** here.", "2 ** 3 is\n**8** here."],
])("only the headlines of %j lose their asterisks", (text, shown) => {
  expect(render(<ReasoningText text={text} />).container.textContent).toBe(shown);
});
