/*
 * Checks how the input tells the line break of an Enter that the host handled from other text that
 * arrives after it.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { MultiTextInput } from "./multiTextInput";

// Without a page the input takes the phone's path.
vi.mock("@zanvo/zoda/platform/browser/page", async (load) => ({
  ...(await load<object>()),
  pageWindow: () => undefined,
}));

// Only the first text is one character longer than the value and equal to it without line breaks;
// dictation also adds one character, but not a line break.
test.each([
  ["drops its line break", "a\nb\n c", false],
  ["keeps a paste that follows", "a\nb c\npasted", true],
  ["keeps dictation that follows", "a\nb c!", true],
])("on the phone a handled Enter %s", (_, text, isKept) => {
  const onChangeText = vi.fn();
  render(<MultiTextInput value={"a\nb c"} onChangeText={onChangeText} onKeyPress={() => true} />);
  fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter" });
  fireEvent.change(screen.getByRole("textbox"), { target: { value: text } });
  expect(onChangeText.mock.calls).toEqual(isKept ? [[text]] : []);
});
