/*
 * Renders the menu pieces and the tabs into a DOM and checks what a user or a screen reader would
 * get from them: colours, text, ARIA attributes, focus and callbacks. The table of item states
 * goes through one helper that renders, reads and unmounts a single item per row. The other tests
 * render their own tree, and some rerender it to see how the same element changes. Expected
 * colours come from the dark palette, so the tests rely on that being the theme in use without a
 * provider.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { Text, View } from "react-native";
import { expect, test, vi } from "vitest";
import { DARK_THEME as palette } from "../../theme/zodaTheme";
import { ControlTabs } from "../fields/tabs";
import {
  ControlMenu,
  ControlMenuItem,
  type ControlMenuItemProps,
  MenuDivider,
  MenuTrigger,
} from "./controlMenus";

/** Returns an item's highlight, check mark and ARIA attributes. */
function renderItem(props: Partial<ControlMenuItemProps>) {
  // The test id comes after the spread so that a row can't replace the one the next line looks up.
  const { container, unmount } = render(<ControlMenuItem label="Open" {...props} testID="item" />);
  const item = screen.getByTestId("item");
  // The colour has to be read while the item is mounted. A transparent background computes to
  // rgba(0, 0, 0, 0), which is how an unhighlighted item is recognised below.
  const { backgroundColor } = getComputedStyle(item);
  const result = {
    highlighted: backgroundColor !== "rgba(0, 0, 0, 0)",
    mark: container.querySelector("svg")?.getAttribute("stroke") ?? null,
    aria: ["aria-selected", "aria-checked", "aria-current"].filter(
      (name) => item.getAttribute(name) === "true",
    ),
  };
  // Without this, a second call in the same test would find two elements with the same test id.
  unmount();
  return result;
}

// The attributes expected are those on the DOM element, not the props the item passes on:
// `selected: true` is passed as aria-selected, yet arrives as aria-current on a plain menu item
// and as aria-checked on a radio item. With `current: true, selected: false` the location is still
// announced, but highlight and check mark are gone, because `selected` outranks `current` for the
// looks.
test.each([
  [{}, false, null, []],
  [{ selected: true }, true, palette.selectionMark, ["aria-current"]],
  [{ selected: true, selectionMark: "none" }, true, null, ["aria-current"]],
  [{ selected: true, disabled: true }, false, palette.textTertiary, ["aria-current"]],
  [{ current: true }, true, palette.selectionMark, ["aria-current"]],
  [{ current: true, selected: false }, false, null, ["aria-current"]],
  [{ accessibilityRole: "menuitemradio", selected: false }, false, null, []],
  [
    { accessibilityRole: "menuitemradio", selected: true },
    true,
    palette.selectionMark,
    ["aria-checked"],
  ],
  [
    { accessibilityRole: "menuitemcheckbox", accessibilityState: { checked: true } },
    true,
    palette.selectionMark,
    ["aria-checked"],
  ],
] satisfies [Partial<ControlMenuItemProps>, boolean, string | null, string[]][])(
  "a menu item with %j",
  (props, highlighted, mark, aria) => {
    expect(renderItem(props)).toEqual({ highlighted, mark, aria });
  },
);

test("an item shows at most one detail, and none if it is icon-only", () => {
  const { rerender } = render(
    <ControlMenuItem label="Copy" description="All of it" inlineDetail="short" testID="item" />,
  );
  // Looked up again on each call, so it also holds if a rerender replaces the element.
  const item = () => screen.getByTestId("item");
  expect(item().textContent).toBe("CopyAll of it");
  rerender(<ControlMenuItem label="Copy" inlineDetail="short" testID="item" />);
  expect(item().textContent).toBe("Copyshort");
  rerender(
    <ControlMenuItem label="Copy" inlineDetail="short" icon="copy" iconOnly testID="item" />,
  );
  expect([item().textContent, item().getAttribute("aria-label")]).toEqual(["", "Copy"]);
});

test("the arrow keys move through a menu, skipping disabled items, and Escape closes it", () => {
  const dismiss = vi.fn();
  render(
    <ControlMenu accessibilityLabel="Actions" onDismiss={dismiss}>
      <ControlMenuItem label="First" />
      <ControlMenuItem label="Second" disabled />
      <MenuDivider />
      <ControlMenuItem label="Third" />
    </ControlMenu>,
  );
  // The keys are fired at the focused element and reach the menu's handler only if that element is
  // inside the menu.
  screen.getByRole("menuitem", { name: "First" }).focus();
  // Two items can take the focus, First at 0 and Third at 1. Down goes to 1, down again to 2,
  // which wraps to 0, and up to -1, which is the last one.
  const walked = ["ArrowDown", "ArrowDown", "ArrowUp", "Home", "End"].map((key) => {
    fireEvent.keyDown(document.activeElement as Element, { key });
    return document.activeElement?.getAttribute("aria-label");
  });
  expect(walked).toEqual(["Third", "First", "Third", "First", "Third"]);
  fireEvent.keyDown(document.activeElement as Element, { key: "Escape" });
  expect(dismiss).toHaveBeenCalledTimes(1);
});

test("the arrow keys are left to an input method while it is composing", () => {
  render(
    <ControlMenu>
      <input aria-label="Search" />
      <ControlMenuItem label="First" />
    </ControlMenu>,
  );
  const field = screen.getByRole("textbox");
  field.focus();
  // Without the composing check, this key would move the focus from the field to First.
  fireEvent.keyDown(field, { key: "ArrowDown", isComposing: true });
  expect(document.activeElement).toBe(field);
});

test("a menu stands out by its shadow", () => {
  render(<ControlMenu testID="menu" />);
  expect(getComputedStyle(screen.getByTestId("menu")).boxShadow).toBe(
    "0px 6px 12px rgba(0,0,0,0.35)",
  );
});

test("a trigger reports whether its menu is open", () => {
  const { rerender } = render(
    <MenuTrigger label="Model" accessory={<View />} testID="model" onPress={() => {}} />,
  );
  const trigger = screen.getByRole("button", { name: "Model" });
  expect(trigger.getAttribute("aria-expanded")).toBe("false");
  expect(screen.getByTestId("model-accessory")).toBeTruthy();
  // The menu is open but not hovered, so this shows that an open trigger takes the tint's hover
  // colour: #222222 is rgb(34, 34, 34).
  rerender(<MenuTrigger label="Model" expanded tint={{ rest: "#111111", hover: "#222222" }} />);
  expect(trigger.getAttribute("aria-expanded")).toBe("true");
  expect(getComputedStyle(trigger).backgroundColor).toBe("rgb(34, 34, 34)");
});

test("tabs report a press with their id, the active one too, and a disabled one never", () => {
  const change = vi.fn();
  const tabs = [
    { id: "a", label: "Overview", testID: "a" },
    { id: "b", label: "Runs", badge: 0, icon: <Text>*</Text>, testID: "b" },
    { id: "c", label: "Off", disabled: true, icon: "folder", testID: "c" },
  ];
  const { rerender } = render(<ControlTabs tabs={tabs} value="b" onChange={change} />);
  for (const tab of screen.getAllByRole("tab")) fireEvent.click(tab);
  // Comparing the whole call list also proves that the press event isn't passed along as a second
  // argument.
  expect(change.mock.calls).toEqual([["a"], ["b"]]);
  // A badge of 0 has to appear as text; a plain truthiness check on it would lose it.
  expect(screen.getAllByRole("tab").map((tab) => tab.textContent)).toEqual([
    "Overview",
    "*Runs 0",
    "Off",
  ]);
  expect(
    screen.getByRole("tab", { selected: true }).contains(screen.getByTestId("b-indicator")),
  ).toBe(true);
  // An id that matches no tab leaves the row without a selection instead of falling back to the
  // first tab.
  rerender(<ControlTabs tabs={tabs} value="" onChange={change} />);
  expect(screen.queryByRole("tab", { selected: true })).toBeNull();
});
