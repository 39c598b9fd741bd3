/*
 * Renders pills, chips, choice groups, switches, checkboxes and radios to the DOM and finds them
 * by role, accessible name or test id. Colours, padding and direction are read back with
 * `getComputedStyle` or inline styles and compared with the dark palette, so those expectations
 * hold only while that theme is active. Clicks are judged by the callbacks they fire. The switch
 * gets a new value only when its test rerenders it, just as a real caller would have to do.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { rgb } from "@zanvo/zoda/testing/testPage";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import { DARK_THEME as palette } from "../../theme/zodaTheme";
import { ControlChip, type ControlChipProps, Pill, type PillProps } from "../buttons/chips";
import { SettingRowControlScope, UnifiedLookScope } from "../styles/controlScopes";
import { ChoiceGroup } from "./choiceGroups";
import { Checkbox, ControlToggle, Radio } from "./choices";

const press = () => {};

/**
 * The computed value of an element that has no background. The table below writes this case as
 * `null`.
 */
const TRANSPARENT = "rgba(0, 0, 0, 0)";

function fillOf(testID: string): string {
  return getComputedStyle(screen.getByTestId(testID)).backgroundColor;
}

// Columns are the props, the expected fill, the text colour and the corner radius. The bare pill
// is the only one with 5px corners; a variant or a handler makes it fully round, which reads back
// as 999px.
test.each([
  [{}, palette.modal.tag, palette.textSubtle, "5px"],
  [{ variant: "quiet" }, null, palette.textSecondary, "999px"],
  [{ onPress: press }, palette.surface2, palette.text, "999px"],
  [{ onPress: press, variant: "quiet", disabled: true }, null, palette.textTertiary, "999px"],
  [{ selected: true, variant: "quiet" }, palette.surface2, palette.text, "999px"],
] satisfies [Partial<PillProps>, string | null, string, string][])(
  "a pill with %j",
  (props, fill, color, radius) => {
    render(<Pill label="Tag" {...props} testID="pill" />);
    expect([fillOf("pill"), screen.getByText("Tag").style.color]).toEqual([
      fill ? rgb(fill) : TRANSPARENT,
      rgb(color),
    ]);
    expect(getComputedStyle(screen.getByTestId("pill")).borderTopLeftRadius).toBe(radius);
    // Having `onPress` is what makes a pill a button, even while it is disabled. The selected row
    // without a handler must expose no button role.
    expect(screen.queryByRole("button") !== null).toBe("onPress" in props);
  },
);

test("a busy pill ignores presses and reports that it is busy", () => {
  const pressed = vi.fn();
  render(<Pill label="Sync" icon="folder" loading onPress={pressed} />);
  const pill = screen.getByRole("button", { name: "Sync" });
  fireEvent.click(pill);
  expect(pressed).not.toHaveBeenCalled();
  expect([pill.getAttribute("aria-busy"), pill.getAttribute("aria-disabled")]).toEqual([
    "true",
    "true",
  ]);
});

test("a chip shows and announces its count, including zero", () => {
  // Unmounts after reading, because `getByRole` throws when it finds more than one button and the
  // helper is called three times in one test.
  const chip = (props: Partial<ControlChipProps>) => {
    const { unmount } = render(<ControlChip label="Open" onPress={press} {...props} />);
    const button = screen.getByRole("button");
    const rendered = [button.getAttribute("aria-label"), button.getAttribute("aria-pressed")];
    unmount();
    return rendered;
  };
  // Zero is falsy, so a plain truthiness check on the count would lose it. The name must still be
  // "Open 0".
  expect(chip({ count: 0 })).toEqual(["Open 0", null]);
  expect(chip({ active: true })).toEqual(["Open", "true"]);
  // An explicit `selected: false` wins over `active`, and the attribute is then absent, not
  // "false".
  expect(chip({ active: true, selected: false })).toEqual(["Open", null]);
});

const OPTIONS = [
  { id: "a", label: "Local", description: "Here" },
  { id: "b", label: "Cloud" },
  { id: "c", label: "Off", disabled: true },
];

test.each([undefined, "cards", "rows"] as const)("a group of choices as %s", (variant) => {
  const change = vi.fn();
  render(
    <ChoiceGroup
      options={OPTIONS}
      variant={variant}
      value="b"
      onChange={(id) => change("change", id)}
      onCommit={(id) => change("commit", id)}
      testID="where"
      accessibilityLabel="Where"
    />,
  );
  expect(screen.getByRole("radiogroup", { name: "Where" }).childElementCount).toBe(3);
  expect(screen.getByRole("radio", { checked: true })).toBe(screen.getByTestId("where-b"));
  // `value` stays "b" throughout, since nothing feeds the clicks back. Clicking "b" again is still
  // reported, the disabled "c" reports nothing, and `onChange` comes before `onCommit` for each
  // option.
  for (const option of screen.getAllByRole("radio")) fireEvent.click(option);
  expect(change.mock.calls).toEqual([
    ["change", "a"],
    ["commit", "a"],
    ["change", "b"],
    ["commit", "b"],
  ]);
  // The description of "a" appears for cards and rows but not for the default variant.
  expect(screen.queryByText("Here") !== null).toBe(variant !== undefined);
});

test("cards are stacked in a window narrower than 400", () => {
  const direction = (width: number) => {
    // `configurable` lets the second call redefine the property; without it, going from 399 to 400
    // would throw.
    Object.defineProperty(document.documentElement, "clientWidth", {
      value: width,
      configurable: true,
    });
    // The new width is noticed only through a resize event, so it has to follow the redefinition.
    fireEvent(window, new Event("resize"));
    return getComputedStyle(screen.getByRole("radiogroup")).flexDirection;
  };
  render(<ChoiceGroup options={OPTIONS} variant="cards" onChange={press} />);
  expect([direction(399), direction(400)]).toEqual(["column", "row"]);
});

test("a switch reports the opposite of its value, and nothing while disabled", () => {
  const change = vi.fn();
  const { rerender } = render(<ControlToggle value label="Notify" onChange={change} />);
  const toggle = screen.getByRole("switch", { name: "Notify", checked: true });
  fireEvent.click(toggle);
  // Follows the report of `false` with the matching value, so that the next click reports `true`.
  // The third click lands on a disabled switch and adds no call.
  rerender(<ControlToggle value={false} label="Notify" onChange={change} />);
  fireEvent.click(toggle);
  rerender(<ControlToggle value disabled label="Notify" onChange={change} />);
  fireEvent.click(toggle);
  expect(change.mock.calls).toEqual([[false], [true]]);
});

// Both scopes are needed: the switch drops its visible label only if it is a row's control and the
// unified look is on.
test("in a setting row the switch hides its label but keeps it as its accessible name", () => {
  render(
    <UnifiedLookScope>
      <SettingRowControlScope>
        <ControlToggle value label="Notify" onChange={press} />
      </SettingRowControlScope>
    </UnifiedLookScope>,
  );
  expect(screen.getByRole("switch", { name: "Notify" }).textContent).toBe("");
});

test("checkboxes and radios keep their role even if another is passed", () => {
  // Typed as `object` so that the spread compiles although `role` is omitted from the props.
  const other = { role: "switch" } as object;
  const pressed = vi.fn();
  render(
    <>
      <Checkbox {...other} label="Stored" detail="On paper" outlined checked onPress={pressed} />
      <Radio {...other} label="Fast">
        <Text>Very fast</Text>
      </Radio>
    </>,
  );
  const checkbox = screen.getByRole("checkbox", { name: "Stored", checked: true });
  fireEvent.click(checkbox);
  expect(pressed).toHaveBeenCalledTimes(1);
  // An outlined option's padding belongs to its wrapper, not to the control.
  expect(getComputedStyle(checkbox.parentElement as Element).paddingTop).toBe("13px");
  expect(getComputedStyle(checkbox).paddingTop).toBe("0px");
  // The children replace the visible label, while the name still comes from `label`.
  expect(screen.getByRole("radio", { name: "Fast", checked: false }).textContent).toBe("Very fast");
});
