/*
 * Drives a dropdown the way a user would, by clicks, typing and keys, and checks what it shows and
 * which callbacks it calls. Most tests render it through one helper that sends `onChange` and
 * `onOpenChange` to a single shared log, so the order between the two can be checked as well. That
 * helper returns an update function for changing props on the mounted dropdown. The remaining
 * tests cover the height limits as plain numbers, provider marks and a trigger supplied by the
 * caller.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { rgb } from "@zanvo/zoda/testing/testPage";
import { useState } from "react";
import { Text, View } from "react-native";
import { expect, test, vi } from "vitest";
import { DARK_THEME as palette } from "../../theme/zodaTheme";
import { ProviderBrandingContext } from "../feedback/avatars";
import { Dropdown, type DropdownProps, dropdownMenuLimits } from "./dropdownControls";

// The second limit is 20 below the first in each row. Tabs lower the third only in a spacious
// menu: 480 - 310 is 170 without them and 480 - 270 is 210 with them, while the compact rows
// differ by 140 either way.
test.each([
  [800, false, false, [640, 620, 500]],
  [800, true, false, [480, 460, 310]],
  [800, true, true, [480, 460, 270]],
  [400, false, true, [340, 320, 200]],
  [400, true, true, [300, 280, 90]],
])("limits in a window of %d, spacious %s, tabs %s", (height, spacious, tabs, limits) => {
  // Object.values follows the order in which the function creates its properties, so reordering
  // them there breaks this test.
  expect(Object.values(dropdownMenuLimits(height, spacious, tabs))).toEqual(limits);
});

/**
 * One entry per case: a plain option, one limited to a tab, one behind "More versions", and a
 * disabled one without a section. The lists expected below depend on this order.
 */
const options = [
  { id: "fast", label: "Fast", section: "Models" },
  { id: "deep", label: "Deep", section: "Models", tabs: ["work"] },
  { id: "old", label: "Old fast", section: "Models", more: true },
  { id: "off", label: "Off", disabled: true },
];
/**
 * Shared by the callbacks so that one list records the order of their calls.
 */
const log = vi.fn();

/**
 * Empties the log, renders, and returns a function that rerenders with changed props. Each update
 * starts again from the props given here, so a prop from an earlier update is gone unless it is
 * repeated.
 */
function renderDropdown(props: Partial<DropdownProps> = {}) {
  log.mockClear();
  const logAs = (name: string) => (value?: unknown) => log(name, value);
  const dropdown = (more: Partial<DropdownProps>) => (
    <Dropdown
      label="Model"
      value="fast"
      options={options}
      onChange={logAs("change")}
      onOpenChange={logAs("open")}
      testID="model"
      {...props}
      {...more}
    />
  );
  const { rerender } = render(dropdown({}));
  return (more: Partial<DropdownProps>) => rerender(dropdown(more));
}

const open = () => fireEvent.click(screen.getByTestId("model"));
const isOpen = () => screen.queryByTestId("model-popover") !== null;
/**
 * The prefix match takes in both the radio items for options and other menu items such as "More
 * versions". Disabled entries are listed too.
 */
const entries = () =>
  [...document.querySelectorAll('[role^="menuitem"]')].map((entry) =>
    entry.getAttribute("aria-label"),
  );
const choose = (name: string) => fireEvent.click(screen.getByLabelText(name));
/**
 * Returns the field so that a test can go on to press Enter in it.
 */
const search = (text: string) => {
  const field = screen.getByRole("textbox", { name: "Search model" });
  fireEvent.change(field, { target: { value: text } });
  return field;
};

test("choosing closes the menu first, and calls onChange only for a new value", () => {
  renderDropdown();
  open();
  expect(screen.getByRole("menuitemradio", { name: "Fast", checked: true })).toBeTruthy();
  choose("Deep");
  // The menu must report that it closed before the change is reported.
  expect(log.mock.calls).toEqual([
    ["open", true],
    ["open", false],
    ["change", "deep"],
  ]);
  expect(isOpen()).toBe(false);
  log.mockClear();
  open();
  choose("Fast");
  // Fast is already the value, so choosing it only closes the menu.
  expect(log.mock.calls).toEqual([
    ["open", true],
    ["open", false],
  ]);
});

test("the trigger shows the choice, else a placeholder, else the label", () => {
  const update = renderDropdown();
  const shown = () => screen.getByTestId("model").textContent;
  expect(shown()).toBe("Fast");
  update({ value: "", placeholder: "Choose" });
  expect(shown()).toBe("Choose");
  // The placeholder from the update before isn't carried over, which leaves the label as the last
  // resort.
  update({ value: "" });
  expect(shown()).toBe("Model");
});

/**
 * Writes the provider's id as text, so that the mark shows up in textContent.
 */
function FakeMark({ providerId }: { readonly providerId: string }) {
  return <Text>{providerId}</Text>;
}
/**
 * Only the line mark renders anything; if another mark were used, the expected "zanvo" would be
 * missing.
 */
const branding = { useBrandAsset: () => null, Mark: () => null, LineMark: FakeMark };

test("an option's provider mark shows in the menu and in the trigger", () => {
  render(
    <ProviderBrandingContext value={branding}>
      <Dropdown
        label="Model"
        value="fast"
        options={[{ id: "fast", label: "Fast", providerId: "zanvo" }]}
        onChange={log}
        testID="model"
      />
    </ProviderBrandingContext>,
  );
  expect(screen.getByTestId("model").textContent).toBe("zanvoFast");
  open();
  expect(screen.getByRole("menuitemradio").textContent).toBe("zanvoFast");
});

test("more versions expand, and are collapsed again when the menu reopens", () => {
  renderDropdown();
  open();
  expect(entries()).toEqual(["Fast", "Deep", "More versions", "Off"]);
  choose("More versions");
  // The older option takes its place within its section, ahead of the toggle, and Off stays last.
  expect(entries()).toEqual(["Fast", "Deep", "Old fast", "Fewer versions", "Off"]);
  // Closes the expanded menu by a press outside. The next round closes it by Escape, fired at the
  // body to show that the focus needn't be in the menu.
  fireEvent.click(screen.getByTestId("model-popover-outside"));
  open();
  fireEvent.keyDown(document.body, { key: "Escape" });
  expect(isOpen()).toBe(false);
  open();
  expect(entries()).toContain("More versions");
});

test("a search goes through all tabs, and Enter chooses its first match", () => {
  renderDropdown({
    spacious: true,
    tabs: [
      { id: "home", label: "Home" },
      { id: "work", label: "Work", grouped: true },
    ],
  });
  open();
  // The first tab is shown at the start. Options without `tabs` appear under both tabs, while Deep
  // needs "work".
  expect(entries()).toEqual(["Fast", "More versions", "Off"]);
  // Section headings appear only in a tab marked as grouped.
  expect(screen.queryByText("Models")).toBeNull();
  fireEvent.click(screen.getByTestId("dropdown-tab:work"));
  expect(entries()).toEqual(["Fast", "Deep", "More versions", "Off"]);
  expect(screen.getByText("Models")).toBeTruthy();

  search("off");
  expect(entries()).toEqual(["Off"]);
  // No tab is selected during a search, since the results don't belong to one tab.
  expect(screen.queryByRole("tab", { selected: true })).toBeNull();
  // With no match there is nothing to choose, so Enter must leave the menu open.
  fireEvent.keyDown(search("nothing"), { key: "Enter" });
  expect(screen.getByText("No matches")).toBeTruthy();
  expect(isOpen()).toBe(true);
  // Finds an option that is still folded away behind "More versions".
  fireEvent.keyDown(search("old"), { key: "Enter" });
  expect(log).toHaveBeenLastCalledWith("change", "old");
  expect(isOpen()).toBe(false);
});

test("what Enter would choose is highlighted like an item under the pointer, its description too", () => {
  renderDropdown({
    searchable: true,
    options: [
      { id: "fast", label: "Fast", description: "Answers at once" },
      { id: "faster", label: "Faster", description: "Answers sooner" },
    ],
  });
  open();
  search("faster");
  const item = screen.getByRole("menuitemradio", { name: "Faster" });
  // The palette's colours are converted by `rgb` because the DOM returns style colours in that
  // notation.
  expect([item.style.backgroundColor, screen.getByText("Answers sooner").style.color]).toEqual(
    [palette.menuHighlight, palette.textSubtle].map(rgb),
  );
});

test("the arrow keys go through an open menu, and the focus returns to the trigger", () => {
  const update = renderDropdown();
  const focused = () => document.activeElement?.getAttribute("aria-label");
  const press = (key: string) => fireEvent.keyDown(document.activeElement as Element, { key });
  // A click fired by the test doesn't move the focus, so the trigger gets it here to have
  // something to return to.
  screen.getByTestId("model").focus();
  open();
  // Anything else that took the focus would be a child that ARIA forbids in a menu.
  expect(document.activeElement).toBe(screen.getByRole("menu"));
  // The menu itself has the focus and no item does, so the first press goes to Fast and the second
  // to Deep.
  press("ArrowDown");
  press("ArrowDown");
  expect(focused()).toBe("Deep");
  press("Escape");
  expect([isOpen(), focused()]).toEqual([false, "Model"]);

  update({ searchable: true });
  open();
  // The search field has the focus now. End belongs to its caret and must not jump to the last
  // item, but arrow down still leads into the list.
  press("End");
  expect(focused()).toBe("Search model");
  press("ArrowDown");
  expect(focused()).toBe("Fast");
});

// Twelve options are still shown without a search field; the thirteenth adds one, even while the
// menu is open.
test("only long menus are searchable by default", () => {
  const many = (count: number) =>
    Array.from({ length: count }, (_, index) => ({ id: String(index), label: `Model ${index}` }));
  const update = renderDropdown({ options: many(12) });
  open();
  expect(screen.queryByRole("textbox")).toBeNull();
  update({ options: many(13) });
  expect(screen.getByRole("textbox", { name: "Search model" })).toBeTruthy();
});

test("an action closes the menu before it begins", () => {
  // The check runs inside the action, at the moment it is called. Checking afterwards couldn't
  // tell which of the two came first.
  const act = vi.fn(() => expect(log).toHaveBeenLastCalledWith("open", false));
  renderDropdown({ actions: [{ label: "Add model", onPress: act }] });
  open();
  choose("Add model");
  expect(act).toHaveBeenCalledTimes(1);
});

test("a controlled dropdown disabled while open closes and notifies once, even if the parent ignores it", () => {
  const update = renderDropdown({ open: true });
  expect(isOpen()).toBe(true);
  update({ open: true, disabled: true });
  // The same props again, as from a parent that ignores the request to close. A second
  // notification here would repeat on each render.
  update({ open: true, disabled: true });
  expect(isOpen()).toBe(false);
  expect(log.mock.calls).toEqual([["open", false]]);
  // The trigger is disabled, so this click must add nothing to the log.
  open();
  expect(log).toHaveBeenCalledTimes(1);
});

/**
 * Wires up a trigger in the way a caller has to: the ref on a wrapper that can be measured,
 * `toggle` on the button, and the open state and menu id as ARIA attributes. It shows the id
 * passed to `onChange`, so a test can read the choice from its text.
 */
function OwnTrigger() {
  const [choice, setChoice] = useState("none");
  return (
    <Dropdown
      label="Actions"
      value=""
      options={[{ id: "remove", label: "Remove" }]}
      onChange={setChoice}
      trigger={({ open: shown, toggle, ref, controls }) => (
        <View ref={ref} collapsable={false}>
          <button type="button" onClick={toggle} aria-expanded={shown} aria-controls={controls}>
            {choice}
          </button>
        </View>
      )}
    />
  );
}

test("a caller's own trigger opens the menu and names it", () => {
  render(<OwnTrigger />);
  const trigger = screen.getByRole("button", { name: "none" });
  fireEvent.click(trigger);
  // The id handed to the trigger must be that of the menu element itself, or the ARIA link would
  // lead nowhere.
  expect(trigger.getAttribute("aria-controls")).toBe(screen.getByRole("menu").id);
  choose("Remove");
  expect(trigger.textContent).toBe("remove");
  expect(trigger.getAttribute("aria-expanded")).toBe("false");
});
