/*
 * Checks the text fields in a DOM, mostly through computed styles and accessible names, so that
 * the tests see what finally reaches the input after scopes, filters and defaults are applied. The
 * active theme is state shared by the tests: the colour expectations rely on the dark one, and the
 * test that switches it has to switch it back.
 */
import { act, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { createRef } from "react";
import type { TextInput } from "react-native";
import { expect, test, vi } from "vitest";
import { setActiveZodaTheme, ZODA_THEME } from "../../theme/zodaTheme";
import { FormButtonScope, UnifiedLookScope } from "../styles/controlScopes";
import {
  ControlField,
  type ControlFieldProps,
  ControlInlineInput,
  ControlSearchInput,
  useFieldColors,
} from "./textFields";

/**
 * Measures one field inside the given scopes. It unmounts before returning, so that the next call
 * finds a single element with the test id. An `auto` height means that only a minimum is set,
 * which is reported as "at least 96px", for example.
 */
function renderField(props: ControlFieldProps, form = false, unified = false) {
  const { unmount } = render(
    <FormButtonScope enabled={form}>
      <UnifiedLookScope enabled={unified}>
        <ControlField {...props} testID="field" />
      </UnifiedLookScope>
    </FormButtonScope>,
  );
  const { height, minHeight } = getComputedStyle(screen.getByTestId("field"));
  unmount();
  return height !== "auto" ? height : `at least ${minHeight}`;
}

test("a framed field takes its height from its scope", () => {
  expect(renderField({})).toBe("32px");
  expect(renderField({ size: "lg" })).toBe("44px");
  expect(renderField({}, true)).toBe("44px");
  // The unified look lowers the form height from 44 to 38; outside a form it would change nothing
  // here.
  expect(renderField({}, true, true)).toBe("38px");
  expect(renderField({ style: { height: 90 } })).toBe("32px");
  expect(renderField({ multiline: true })).toBe("at least 96px");
  // A caller's height survives only on a multiline field; the 90 above is dropped and the field
  // stays at 32.
  expect(renderField({ multiline: true, style: { height: 200 } })).toBe("200px");
});

test("a caller can position an input but not change its look", () => {
  render(
    <ControlField
      testID="field"
      style={{ textAlign: "center", marginTop: 3, color: "red", letterSpacing: 9, opacity: 0.01 }}
    />,
  );
  const style = getComputedStyle(screen.getByTestId("field"));
  expect([style.textAlign, style.marginTop]).toEqual(["center", "3px"]);
  expect([style.letterSpacing, style.opacity]).toEqual(["normal", "1"]);
  // The dark theme's text colour, in place of the caller's red.
  expect(style.color).toBe("rgb(237, 237, 239)");
});

test("a container style can hide the whole input, as under the dots of a PIN", () => {
  render(
    <ControlInlineInput
      testID="pin"
      secureTextEntry
      containerStyle={{ position: "absolute", top: 0, bottom: 0, opacity: 0.01 }}
      style={{ flex: 1 }}
    />,
  );
  const input = screen.getByTestId("pin");
  const container = getComputedStyle(input.parentElement as Element);
  expect([container.opacity, container.position]).toEqual(["0.01", "absolute"]);
  // The input fills its container, and keeps its own height if the container has none.
  const { flexGrow, flexBasis } = getComputedStyle(input);
  // `flex: 1` reaches the input as `flexGrow: 1` and `flexShrink: 1` without a basis, hence
  // `auto`. Passed on unchanged, it would set a basis of zero.
  expect([flexGrow, flexBasis]).toEqual(["1", "auto"]);
});

test("the input is announced with its label and hint, and forwards its ref and focus events", () => {
  const focus = vi.fn();
  const ref = createRef<TextInput>();
  render(
    <ControlField
      ref={ref}
      label="Name"
      hint="As others see it."
      accessibilityHint="On the phone alone."
      onFocus={focus}
      onBlur={focus}
    />,
  );
  const input = screen.getByLabelText("Name");
  const hint = document.getElementById(input.getAttribute("aria-describedby") ?? "");
  expect(hint?.textContent).toBe("As others see it.");
  ref.current?.focus();
  expect(document.activeElement).toBe(input);
  fireEvent.blur(input);
  // One call for the focus and one for the blur, as both handlers are the same mock.
  expect(focus).toHaveBeenCalledTimes(2);
});

test("the clear button empties a search, and a disabled search keeps everything", () => {
  const change = vi.fn();
  const clear = vi.fn();
  const { rerender } = render(<ControlSearchInput value="" onChangeText={change} />);
  expect(screen.queryByRole("button")).toBeNull();
  rerender(<ControlSearchInput value="river" onChangeText={change} />);
  fireEvent.click(screen.getByRole("button", { name: "Clear search" }));
  expect(change.mock.calls).toEqual([[""]]);

  rerender(<ControlSearchInput value="river" onChangeText={change} onClear={clear} />);
  fireEvent.click(screen.getByRole("button", { name: "Clear search" }));
  rerender(<ControlSearchInput value="river" onChangeText={change} onClear={clear} disabled />);
  fireEvent.click(screen.getByRole("button", { name: "Clear search" }));
  // The event is dispatched directly, without typing, so this also exercises the `disabled` check
  // inside `onChangeText`, not just `editable`.
  fireEvent.change(screen.getByLabelText("Search"), { target: { value: "stone" } });
  // `change` was called by the first clear, `clear` by the second, which had `onClear`. The
  // disabled click and edit add nothing to either count.
  expect([change.mock.calls.length, clear.mock.calls.length]).toEqual([1, 1]);
});

test("field colours keep their identity until the theme changes", () => {
  const { result, rerender } = renderHook(useFieldColors);
  const dark = result.current;
  rerender();
  expect(result.current).toBe(dark);
  act(() => setActiveZodaTheme("light"));
  // Read after the switch, so that these are the light theme's colours.
  const { fill, text, muted } = ZODA_THEME;
  expect(result.current).toEqual({ background: fill, text, placeholder: muted });
  // Restores the theme that the other tests expect.
  act(() => setActiveZodaTheme("dark"));
});
