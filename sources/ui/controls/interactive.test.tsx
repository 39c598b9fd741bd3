/*
 * Checks how `Interactive` combines its own additions with the caller's props: hover fill over
 * style, marker over data attributes, and aria properties over `accessibilityState`. A last test
 * covers which colour an icon takes.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { DARK_THEME as palette } from "../theme/zodaTheme";
import { Interactive, type InteractiveProps } from "./interactive";
import { KitIcon } from "./text/kitIcon";

/**
 * Makes the pressable report hover without a pointer. The cast is needed because the prop is not
 * in the public types.
 */
const hovered = { testOnly_hovered: true } as object;

// The fill replaces the caller's #112233, which is rgb(17, 34, 51), only when `hoverFill` is set
// and the control is enabled.
test.each([
  [{ hoverFill: true }, "rgb(35, 35, 36)"],
  [{ hoverFill: "soft" }, "rgba(255, 255, 255, 0.04)"],
  [{ hoverFill: true, disabled: true }, "rgb(17, 34, 51)"],
  [{}, "rgb(17, 34, 51)"],
] satisfies [InteractiveProps, string][])("under a pointer, with %j", (props, fill) => {
  render(
    <Interactive {...hovered} {...props} style={{ backgroundColor: "#112233" }} testID="area" />,
  );
  expect(getComputedStyle(screen.getByTestId("area")).backgroundColor).toBe(fill);
});

test("a pressable area's marker is merged with the caller's data attributes", () => {
  render(<Interactive dataSet={{ kind: "card", zanvoInteractive: "no" }} testID="area" />);
  const { kind, zanvoInteractive } = screen.getByTestId("area").dataset;
  // The marker is spread last, so the caller's "no" is lost while `kind` survives.
  expect([kind, zanvoInteractive]).toEqual(["card", "true"]);
});

test("a pressable area announces its state, and an aria property overrides it", () => {
  const accessibilityState = { selected: true, expanded: true, busy: true };
  render(<Interactive role="tab" accessibilityState={accessibilityState} aria-busy={false} />);
  expect(screen.getByRole("tab", { selected: true, expanded: true, busy: false })).toBeTruthy();
});

test("an icon's own colour overrides the accent", () => {
  const { container } = render(
    <>
      <KitIcon name="server" />
      <KitIcon name="server" accent />
      <KitIcon name="server" accent color="#123456" />
    </>,
  );
  // An icon may be drawn as an SVG or as text, so the colour is read from the stroke or else from
  // the style.
  const colors = [...container.querySelectorAll<HTMLElement>("svg, [dir]")].map(
    (icon) => icon.getAttribute("stroke") ?? icon.style.color,
  );
  expect(colors).toEqual([palette.textSubtle, palette.accentText, "#123456"]);
});
