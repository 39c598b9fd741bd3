/*
 * Renders buttons, form controls, text and an icon together on a faked phone and checks the sizes
 * that the density rules give them. The fake has to be in place before the imports run, so it is
 * hoisted above them. The sizes are read from computed styles, since jsdom does no layout.
 */
import { render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { FormControl, FormHeader } from "../../forms/formSurface";
import { ControlIcon, ControlText } from "../text/controlText";
import { ControlButton, ControlIconButton } from "./buttons";

// The tokens detect the device once, on import, so fake a phone before that.
vi.hoisted(() => {
  Object.assign(globalThis, { matchMedia: () => ({ matches: true, addEventListener() {} }) });
  Object.defineProperties(window.screen, { width: { value: 390 }, height: { value: 844 } });
});

test("controls grow to the size of a finger on a phone", () => {
  const text = "Text";
  const { container } = render(
    <>
      <ControlButton label="Save" size="sm" testID="button" />
      <ControlIconButton size="sm" testID="glyph" />
      <ControlIconButton round testID="round" />
      <FormHeader title="Form" onClose={() => {}} testID="form" />
      <FormControl onPress={() => {}} testID="field" />
      <ControlText>{text}</ControlText>
      <ControlIcon name="check" size={12} />
    </>,
  );
  // Unset lengths parse to NaN and drop out. A text button thus yields one entry, its height, and
  // a glyph button yields its width and height.
  const size = (id: string) => {
    const { width, height, minHeight } = getComputedStyle(screen.getByTestId(id));
    return [width, height, minHeight].filter((length) => Number.parseFloat(length) > 0);
  };
  expect(size("button")).toEqual(["44px"]);
  expect([size("glyph"), size("round"), size("form-close")]).toEqual(
    Array(3).fill(["40px", "40px"]),
  );
  expect(size("field-press")).toEqual(["48px"]);
  expect(screen.getByText(text).style.fontSize).toBe("15px");
  // The child selector skips the glyphs inside the buttons and finds the bare icon, which was
  // asked for at 12.
  expect(container.querySelector(":scope > svg")?.getAttribute("width")).toBe("15");
});
