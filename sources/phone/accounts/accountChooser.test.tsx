/*
 * Exercises the account row's short and long presses and the parts that the chooser frame drops
 * when space is tight. The window size comes from a mutable object behind a mock and the keyboard
 * height from an in-memory platform module, so a test changes either and then looks at what is
 * still rendered.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { setMemoryKeyboardHeight } from "@zanvo/zoda/platform/keyboard/index.memory";
import { pass } from "@zanvo/zoda/testing/testPage";
import { afterEach, expect, test, vi } from "vitest";
import { NativeAccountChooserFrame, NativeAccountProfileRow } from "./accountChooser";

/**
 * Hoisted because `vi.mock` is moved above the imports and its factory refers to this object.
 * Tests change `height` in place, which takes effect at the next render.
 */
const window = vi.hoisted(() => ({ width: 390, height: 844 }));
vi.mock("@zanvo/zoda/platform/windowSize", async (original) => ({
  ...(await original<object>()),
  useWindowSize: () => window,
}));

// The timers, keyboard height and window are shared by all tests here, so a leftover value would
// leak into the next one.
afterEach(() => {
  vi.useRealTimers();
  setMemoryKeyboardHeight(0);
  window.height = 844;
});

/**
 * Fake timers go in before the mouse goes down, so that a timer started by the press is a fake
 * one. A click follows even a long hold, as in a browser, so the row has to tell the two apart.
 */
function press(element: Element, milliseconds: number): void {
  vi.useFakeTimers();
  fireEvent.mouseDown(element, { button: 0 });
  pass(milliseconds);
  fireEvent.mouseUp(element);
  fireEvent.click(element);
}

test("a long press on a row opens the account's actions", () => {
  const onPress = vi.fn();
  const onRemove = vi.fn();
  render(
    <NativeAccountProfileRow
      title="Ada"
      accountId="abc"
      subtitle="Last used just now"
      details={[{ label: "Account ID", value: "acct_1" }]}
      onPress={onPress}
      onRemove={onRemove}
      testID="row"
    />,
  );
  const row = screen.getByRole("button", { name: "Ada" });
  expect(row.getAttribute("aria-description")).toBe("Press and hold for account actions");

  press(row, 1000);
  expect(screen.getByTestId("row-actions")).toBeTruthy();
  fireEvent.click(screen.getByText("Remove from this phone"));
  expect(onRemove).toHaveBeenCalledOnce();
  expect(screen.queryByTestId("row-actions")).toBeNull();

  // Holding again checks that the menu can reopen after an action has closed it.
  press(row, 1000);
  fireEvent.click(screen.getByText("Show detailed info"));
  expect(screen.getByTestId("native-account-details").textContent).toContain("Account IDacct_1");
  // Two long presses have each ended in a click by now, and neither may count as a normal press.
  expect(onPress).not.toHaveBeenCalled();
  press(row, 50);
  expect(onPress).toHaveBeenCalledOnce();
});

test("a row without actions has no long-press hint or menu", () => {
  render(<NativeAccountProfileRow title="Ada" accountId="abc" subtitle="" onPress={() => {}} />);
  const row = screen.getByRole("button", { name: "Ada" });
  expect(row.getAttribute("aria-description")).toBeNull();
  press(row, 1000);
  expect(screen.queryByRole("menu")).toBeNull();
});

test("a short window hides the footer, and the keyboard also hides the brand and description", () => {
  const parts = ["brand", "heading", "description", "accounts", "actions", "footer"] as const;
  const page = () => {
    // Each slot renders its own name, so the visible texts tell which slots the frame kept.
    const named = parts.map((part) => [part, <span key={part}>{part}</span>]);
    const props = Object.fromEntries(named) as Parameters<typeof NativeAccountChooserFrame>[0];
    return <NativeAccountChooserFrame {...props} />;
  };
  const { rerender } = render(page());
  const shown = () => parts.filter((part) => screen.queryByText(part));
  expect(shown()).toEqual(parts);

  // Changing the object does not notify React, hence the explicit rerender.
  window.height = 739;
  rerender(page());
  expect(shown()).toEqual(["brand", "heading", "description", "accounts", "actions"]);

  // With the window tall again, the keyboard alone must account for the hidden parts, the footer
  // among them.
  window.height = 844;
  act(() => setMemoryKeyboardHeight(300));
  expect(shown()).toEqual(["heading", "accounts", "actions"]);
});
