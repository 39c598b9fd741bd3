/*
 * Pins down how controls look and behave in a browser, from glyph and colour choice to refs, keys
 * and ARIA attributes. The pure helpers are called directly, while text and pressables are
 * rendered and checked through the resulting DOM elements. Expected values are written out, so a
 * change to a default size, an icon table or the precedence of states shows up here.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { createRef } from "react";
import type { View } from "react-native";
import { expect, test, vi } from "vitest";
import { DARK_THEME } from "../../theme/zodaTheme";
import { ControlPressable } from "../interaction";
import {
  ControlText,
  controlFill,
  controlFocusStyle,
  controlLayoutStyle,
  useControlTargetRef,
} from "./controlText";
import { controlGlyph } from "./controlTextGlyphs";

test("a label takes the control's weight unless its caller has one", () => {
  const text = "Save";
  const { rerender } = render(<ControlText controlLabel>{text}</ControlText>);
  const label = () => screen.getByText(text).style;
  expect([label().fontWeight, label().fontSize]).toEqual(["500", "13px"]);
  rerender(
    <ControlText controlLabel size={20} style={{ fontWeight: "600" }}>
      {text}
    </ControlText>,
  );
  // The caller's style comes last in the style array and so beats the label's weight, while the
  // size goes through its own prop.
  expect([label().fontWeight, label().fontSize]).toEqual(["600", "20px"]);
});

// Each row gives the name asked for, the expected source and the glyph's name in that source.
// "trash-2" and "trash-alt" end at the same name in different sources, because an exact stroke
// name is matched before the older names are translated.
test.each([
  ["trash-2", "stroke", "trash-2"], // has a stroke glyph of this name
  ["trash-alt", "line", "trash-2"], // from the older icon names
  ["exclamation-triangle", "stroke", "triangle-alert"],
  ["star-outline", "line", "bookmark"], // by the semantic name without "-outline"
  ["flask", "stroke", "flask-conical"],
  ["bulb-outline", "stroke", "lightbulb"],
  ["save-filled", "product", "save-filled"],
  ["constructor", "product", "constructor"], // an inherited property, not a table entry
])("the glyph of %s comes from the %s source", (name, source, glyph) => {
  expect(controlGlyph(name)).toEqual({ source, name: glyph });
});

test("a caller's style only positions a control", () => {
  // Padding, border and text properties are dropped by prefix, `height` and `opacity` by full
  // name. `shadowRadius` stays because only the shadow's colour and opacity are listed. Flattening
  // skips the null and lets the nested width of 120 replace 100.
  const style = {
    marginTop: 4,
    paddingHorizontal: 8,
    height: 30,
    width: 100,
    borderRadius: 3,
    textAlign: "center",
    shadowRadius: 2,
    opacity: 0.01,
  } as const;
  expect(controlLayoutStyle([style, null, [{ width: 120 }]])).toEqual({
    marginTop: 4,
    width: 120,
    shadowRadius: 2,
  });
});

test("disabled overrides selected, which overrides hovered and pressed", () => {
  // "#123456" stands for the resting colour, so a result equal to it means that no state changed
  // the fill.
  const fill = (state: object, selected: boolean, disabled: boolean) =>
    controlFill(state, selected, disabled, "#123456", DARK_THEME);
  const { surface2, surface3 } = DARK_THEME;
  // Pressing would give `surface3` on a selected control; being disabled holds it at `surface2`.
  expect(fill({ pressed: true }, true, true)).toBe(surface2);
  expect(fill({ pressed: true }, false, true)).toBe("#123456");
  expect(fill({ pressed: true }, true, false)).toBe(surface3);
  expect(fill({ hovered: true }, false, false)).toBe(surface2);
  expect(fill({}, false, false)).toBe("#123456");
});

test("the focus ring is the browser's own, shown only for the keyboard", () => {
  // Only the ring's colour, width and offset are set. Leaving out the style lets the browser
  // decide when to draw it.
  expect(controlFocusStyle()).not.toHaveProperty("outlineStyle");
});

/**
 * Lives outside the component, so the ref stays the same between renders and only the title
 * changes.
 */
const target = createRef<View>();

/**
 * The title travels through the ref callback and the hint through the pressable's own prop, so
 * both routes are covered together.
 */
function Titled({ title }: { readonly title?: string }) {
  return <ControlPressable ref={useControlTargetRef(target, title)} accessibilityHint="Once." />;
}

test("a control's view reaches its caller's ref, with tooltip and hint", () => {
  const { rerender, unmount } = render(<Titled title="More" />);
  const element = target.current as unknown as HTMLElement;
  expect([element.title, element.getAttribute("aria-description")]).toEqual(["More", "Once."]);
  rerender(<Titled />);
  // `element` was taken from the first render, so the tooltip has to be removed from the existing
  // node.
  expect(element.hasAttribute("title")).toBe(false);
  unmount();
  // React calls the ref callback with null on unmount, and the hook passes that on without
  // touching attributes.
  expect(target.current).toBeNull();
});

// The last number is the expected count of presses. As in a browser, a link reacts to Enter but
// not to the space bar.
test.each([
  ["radio", " ", 1],
  ["radio", "Enter", 1],
  ["button", " ", 1],
  ["link", "Enter", 1],
  ["link", " ", 0],
] as const)("a %s handles the key %j", (role, key, presses) => {
  const press = vi.fn();
  render(<ControlPressable role={role} onPress={press} testID="control" />);
  const control = screen.getByTestId("control");
  // Both halves of the key press are sent, so a control that acted on each of them would count
  // two.
  fireEvent.keyDown(control, { key });
  fireEvent.keyUp(control, { key });
  // A real browser would click a native button itself.
  if (control.tagName === "BUTTON") fireEvent.click(control);
  expect(press).toHaveBeenCalledTimes(presses);
});

// A state that the role does not allow is translated or dropped. Selection becomes `aria-pressed`
// on a button and `aria-current` on a menu item, a radio keeps only `aria-checked`, and without a
// role nothing is left.
test.each([
  ["tab", { "aria-selected": true }, ["aria-selected"]],
  [
    "button",
    { "aria-selected": true, "aria-valuetext": "Main" },
    ["aria-pressed", "aria-description"],
  ],
  ["menuitem", { "aria-selected": true }, ["aria-current"]],
  ["link", { "aria-selected": false }, []],
  ["radio", { "aria-selected": true, "aria-checked": true }, ["aria-checked"]],
  [undefined, { "aria-selected": true, "aria-checked": true }, []],
] as const)("the role %s gets only the states that ARIA allows on it", (role, states, expected) => {
  render(<ControlPressable role={role} {...states} testID="control" />);
  const attributes = screen.getByTestId("control").getAttributeNames();
  // The comparison includes the order in which the attributes appear on the element.
  expect(attributes.filter((name) => name.startsWith("aria-"))).toEqual(expected);
});

test("a held key presses once, and keys from a child element are ignored", () => {
  const press = vi.fn();
  render(
    <ControlPressable role="radio" onPress={press} testID="control">
      <input data-testid="field" />
    </ControlPressable>,
  );
  const control = screen.getByTestId("control");
  // `fireEvent` returns false if the event's default was prevented. The repeated space is thus
  // swallowed without a press, while the one typed in the field keeps its default and can enter
  // text.
  expect(fireEvent.keyDown(control, { key: " ", repeat: true })).toBe(false);
  expect(fireEvent.keyDown(screen.getByTestId("field"), { key: " " })).toBe(true);
  expect(press).not.toHaveBeenCalled();
});
