/*
 * Renders the notices and notes into a test DOM and checks what a user or a screen reader would
 * get: roles, live regions, text, colours and the place of the popover. The collapsible notice is
 * driven by rerendering it with another `expanded` value, since it keeps no state of its own. The
 * info hint does keep its own, so it is opened by a click and closed by a key.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import {
  CompactRowWarning,
  InfoHint,
  Note,
  PersistentNotice,
  PersistentNoticeBody,
} from "./inlineNotes";

// Hoisted above the imports, so that the window measures 400 by 800 before any imported module can
// read its size.
vi.hoisted(() => {
  Object.defineProperties(document.documentElement, {
    clientWidth: { value: 400 },
    clientHeight: { value: 800 },
  });
});

/**
 * Two actions share a label and have no test id, so their labels alone cannot serve as React keys.
 */
const actions = (press = () => {}) => [
  { label: "Back up", onPress: press },
  { label: "Later", onPress: press, disabled: true },
  { label: "Later", onPress: press },
];

test("only a danger notice is an alert, and it is announced once", () => {
  const { container, rerender } = render(<PersistentNotice title="Old backup" />);
  // Nested live regions could make a screen reader read the same notice twice, so exactly one is
  // expected in each form.
  const regions = () => container.querySelectorAll("[aria-live]").length;
  expect([screen.queryByRole("alert"), regions()]).toEqual([null, 1]);
  rerender(<PersistentNotice title="Old backup" tone="danger" />);
  expect([screen.getByRole("alert").textContent, regions()]).toEqual(["Old backup", 1]);
  rerender(<PersistentNotice title="Old backup" tone="danger" onToggle={() => {}} />);
  expect([screen.getByRole("alert").textContent, regions()]).toEqual(["Old backup", 1]);
});

test("a collapsible notice shows its body while expanded", () => {
  const toggle = vi.fn();
  const press = vi.fn();
  const notice = (expanded: boolean) => (
    <PersistentNotice
      title="Old backup"
      description="Make a new one."
      actions={actions(press)}
      expanded={expanded}
      onToggle={toggle}
      toggleTestID="toggle"
      testID="notice"
    />
  );
  const { rerender } = render(notice(false));
  const row = screen.getByTestId("toggle");
  expect(row.getAttribute("aria-expanded")).toBe("false");
  expect(screen.queryByTestId("notice-body")).toBeNull();
  fireEvent.click(row);
  expect(toggle).toHaveBeenCalledTimes(1);

  rerender(notice(true));
  expect(screen.getByTestId("notice-body").textContent).toBe("Make a new one.Back upLaterLater");
  for (const button of screen.getAllByRole("button", { name: /Back up|Later/ })) {
    fireEvent.click(button);
  }
  // Three buttons were clicked, but the disabled one must not call its handler.
  expect(press).toHaveBeenCalledTimes(2);
});

test("a notice without a description or actions has no body", () => {
  const { container } = render(<PersistentNoticeBody actions={[]} />);
  expect(container.innerHTML).toBe("");
});

test("a note renders text muted and elements unchanged", () => {
  const words = "Words";
  // The string and the number are separate children, yet they must end up together in one muted
  // text.
  const { rerender } = render(
    <Note icon="info" title="Title">
      {words}
      {3}
    </Note>,
  );
  expect(screen.getByText("Words3").style.color).toBe("rgb(140, 140, 143)");
  rerender(
    <Note icon="info" title="Title">
      <Text style={{ color: "#010203" }}>{words}</Text>
    </Note>,
  );
  expect(screen.getByText(words).style.color).toBe("rgb(1, 2, 3)");
});

test("a row's warning gives its message a test id", () => {
  render(<CompactRowWarning message="Expires soon" testID="warning" />);
  expect(screen.getByTestId("warning-message").textContent).toBe("Expires soon");
});

test("an info hint opens beside its button and closes by Escape", () => {
  render(<InfoHint text="Help" accessibilityLabel="About keys" testID="hint" />);
  const button = screen.getByRole("button", { name: "About keys" });
  // The hint measures the view around its button, not the button itself, so that is the element
  // given a rectangle.
  vi.spyOn(button.parentElement as Element, "getBoundingClientRect").mockReturnValue(
    new DOMRect(100, 200, 24, 24),
  );
  fireEvent.click(button);
  const popover = screen.getByRole("dialog", { name: "About keys" });
  // The top is 200 + 24 for the button's lower edge plus a gap of 4. At 200 the button is in the
  // upper half of the 800 high window, so the popover opens below.
  expect([popover.style.left, popover.style.top]).toEqual(["100px", "228px"]);
  fireEvent.keyDown(document.body, { key: "Escape" });
  expect(screen.queryByTestId("hint-popover")).toBeNull();
});
