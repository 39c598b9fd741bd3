/*
 * Checks the colour rules first as a pure function, then the rendered buttons through their
 * computed styles, ARIA attributes and events. The helpers render one button with the given props
 * and return what the tests compare. Expected colours come from the dark theme where a value is
 * passed through unchanged, and are written as `rgb` strings where the page reports them.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import type { ComponentProps } from "react";
import { View } from "react-native";
import { expect, test, vi } from "vitest";
import { DARK_THEME as palette } from "../../theme/zodaTheme";
import { FormButtonScope, HeaderActionScope, NoticeActionScope } from "../styles/controlScopes";
import { buttonPalette, ControlButton, ControlIconButton, RoundIconButton } from "./buttons";

/**
 * Both flags are set, as they are under a mouse, so these rows also prove that the pressed fill
 * wins over the hovered one.
 */
const PRESSED = { pressed: true, hovered: true };

// The flag column names at most one of disabled and selected. The rows with `PRESSED` and
// "disabled" show that a disabled button ignores the pointer, while a selected one moves to its
// stronger fill.
test.each([
  ["primary", {}, "disabled", "#EDEDEF66", palette.primaryFg],
  ["ghost", PRESSED, "disabled", "transparent", palette.textTertiary],
  ["attention", {}, "disabled", palette.buttonOff, palette.textTertiary],
  ["primary", {}, "selected", palette.buttonFillHover, palette.text],
  ["link", PRESSED, "selected", palette.surface3, palette.text],
  ["solid", { hovered: true }, "", palette.primaryHover, palette.primaryFg],
  ["attention", PRESSED, "", palette.attentionPress, palette.onAccent],
  ["stop", { hovered: true }, "", palette.stopFillHover, palette.onStopFill],
  ["danger", {}, "", palette.dangerTint, palette.danger],
  ["ghost", {}, "", "transparent", palette.textSubtle],
  ["ghost", PRESSED, "", palette.buttonQuietPress, palette.text],
  [undefined, PRESSED, "", palette.buttonFillPress, palette.text],
] as const)("colours of a %s button, %j %s", (variant, state, flag, bg, fg) => {
  const colors = buttonPalette(variant, state, flag === "selected", flag === "disabled", palette);
  expect(colors).toEqual({ bg, fg });
});

type ButtonProps = ComponentProps<typeof ControlButton>;

function renderButton(props: Partial<ButtonProps>) {
  render(<ControlButton label="Save" {...props} />);
  // An accessibility label replaces the visible label as the accessible name, so the query has to
  // prefer it as well.
  const button = screen.getByRole("button", { name: props.accessibilityLabel ?? "Save" });
  return { button, style: getComputedStyle(button) };
}

test("a busy button ignores presses, reports that it is busy and keeps its width", () => {
  const press = vi.fn();
  const { button, style } = renderButton({ loading: true, variant: "primary", onPress: press });
  fireEvent.click(button);
  expect(press).not.toHaveBeenCalled();
  expect(button.getAttribute("aria-busy")).toBe("true");
  // This is the full primary fill, without the transparency of a disabled button, although a busy
  // button is disabled for presses.
  expect(style.backgroundColor).toBe("rgb(237, 237, 239)");
  const spinner = screen.getByRole("progressbar", { hidden: true });
  // The gap is read from the rendered style, so the sum holds for whatever spacing is in use: two
  // paddings, the spinner and its gap must equal the two paddings of 16 of an idle medium button.
  const spinnerWidth = 12 + Number.parseFloat(style.gap);
  expect(button.contains(spinner)).toBe(true);
  expect(2 * Number.parseFloat(style.paddingLeft) + spinnerWidth).toBe(2 * 16);
});

// A danger button has an aim target by default, but nothing here calls `requireAimedPresses`, so
// the click goes through without the wait.
test("a button that removes something takes its first press at once", () => {
  const press = vi.fn();
  fireEvent.click(renderButton({ variant: "danger", onPress: press }).button);
  expect(press).toHaveBeenCalledOnce();
});

// Danger keeps the ordinary weight because it has a tint for a fill and is not among the strong
// variants.
test.each([
  ["primary", "600"],
  ["attention", "600"],
  ["stop", "600"],
  ["danger", "500"],
  [undefined, "500"],
] as const)("the label of a %s button has the weight %s", (variant, weight) => {
  renderButton({ variant });
  expect(getComputedStyle(screen.getByText("Save")).fontWeight).toBe(weight);
});

test("buttons of an unknown size look like those of medium size", () => {
  // The cast gets a size past the type, to reach the fallback at run time.
  const size = "xl" as "md";
  expect(renderButton({ size }).style.height).toBe("36px");
  render(<ControlIconButton size={size} testID="glyph" />);
  expect(getComputedStyle(screen.getByTestId("glyph")).width).toBe("32px");
});

test("a caller's style can set the minimum height, but no other metric", () => {
  const style = { height: 99, backgroundColor: "red", marginTop: 3, minHeight: 60 };
  const rendered = renderButton({ style }).style;
  // The height still reads 36px because jsdom reports the declared value. In a browser the minimum
  // of 60px would win.
  expect([rendered.height, rendered.marginTop, rendered.minHeight]).toEqual([
    "36px",
    "3px",
    "60px",
  ]);
  expect(rendered.backgroundColor).not.toBe("red");
});

test("scopes restyle the buttons inside them", () => {
  // Renders the same props plain and in each scope, and returns a height and fill per button in
  // that order. Unmounting keeps one call's buttons out of the next.
  const heights = (props: Partial<ButtonProps>) => {
    const { container, unmount } = render(
      <>
        <ControlButton label="Plain" {...props} />
        <NoticeActionScope>
          <ControlButton label="Notice" {...props} />
        </NoticeActionScope>
        <HeaderActionScope>
          <ControlButton label="Header" {...props} />
        </HeaderActionScope>
        <FormButtonScope>
          <ControlButton label="Form" selected {...props} />
        </FormButtonScope>
      </>,
    );
    const rendered = [...container.querySelectorAll("button")].map((button) => {
      const { height, backgroundColor } = getComputedStyle(button);
      return `${height} ${backgroundColor}`;
    });
    unmount();
    return rendered;
  };
  // The notice turns a large link into a small secondary button, hence 30px and a fill. The header
  // changes the metrics but keeps the link transparent. The form button keeps its 42px and shows
  // the modal's `surface2`, as it is a selected quiet button.
  expect(heights({ size: "lg", variant: "link" })).toEqual([
    "42px rgba(0, 0, 0, 0)",
    "30px rgb(44, 44, 47)", // a small secondary button
    "32px rgba(0, 0, 0, 0)",
    "42px rgb(38, 38, 40)",
  ]);
});

test("a glyph renders on the side for which its name or element was given", () => {
  const { rerender } = render(
    <ControlButton label="Go" icon="plus" trailingIcon="arrow-right" testID="button" />,
  );
  // The label renders as a DIV, so the tag names show the order of glyphs and label.
  const kinds = () => [...screen.getByTestId("button").children].map((child) => child.tagName);
  expect(kinds()).toEqual(["svg", "DIV", "svg"]);
  const mark = <View testID="mark" />;
  rerender(<ControlButton label="Go" iconContent={mark} iconPosition="trailing" testID="button" />);
  expect(screen.getByTestId("button").lastElementChild).toBe(screen.getByTestId("mark"));
  rerender(
    <ControlButton label="Go" iconContent={mark} iconPosition="trailing" loading testID="button" />,
  );
  // While loading, the spinner stands in front and the trailing side stays empty, even for a
  // custom element.
  expect(screen.queryByTestId("mark")).toBeNull();
});

type IconButtonProps = ComponentProps<typeof ControlIconButton>;

/** Returns an idle icon button's fill, glyph colour and ARIA state attributes. */
function renderIconButton(props: IconButtonProps) {
  // The test id follows the spread so that the lookup below works for any props, whereas `icon`
  // precedes it and can be replaced.
  const { unmount } = render(<ControlIconButton icon="close" {...props} testID="button" />);
  const button = screen.getByTestId("button");
  // The component passes `aria-selected`, but the rendered button carries it as `aria-pressed`.
  const aria = ["aria-pressed", "aria-expanded", "aria-busy"].filter(
    (name) => button.getAttribute(name) === "true",
  );
  const fill = getComputedStyle(button).backgroundColor;
  const glyph = button.querySelector("svg")?.getAttribute("stroke");
  unmount();
  return { fill, glyph, aria };
}

// Some rows separate looks from semantics: with `current: false` a selected button is drawn as
// selected but not reported as pressed, and with `highlightExpanded: false` an open one is
// reported as expanded but drawn as idle.
test.each([
  [{}, "rgba(0, 0, 0, 0)", palette.textSecondary, []],
  [{ round: true }, "rgb(44, 44, 47)", palette.textSecondary, []],
  [{ round: true, variant: "attention" }, "rgb(232, 185, 49)", palette.onAccent, []],
  [{ variant: "secondary" }, "rgb(44, 44, 47)", palette.text, []],
  [{ expanded: true }, "rgb(38, 38, 40)", palette.text, ["aria-expanded"]],
  [
    { expanded: true, highlightExpanded: false },
    "rgba(0, 0, 0, 0)",
    palette.textSecondary,
    ["aria-expanded"],
  ],
  [{ selected: true }, "rgb(38, 38, 40)", palette.text, ["aria-pressed"]],
  [{ selected: true, current: false }, "rgb(38, 38, 40)", palette.text, []],
  [
    { selected: true, selectedStyle: "glyph-only" },
    "rgba(0, 0, 0, 0)",
    palette.accentText,
    ["aria-pressed"],
  ],
  [{ busy: true }, "rgba(0, 0, 0, 0)", palette.textSecondary, ["aria-busy"]],
] satisfies [IconButtonProps, string, string, string[]][])(
  "a glyph button with %j",
  (props, fill, glyph, aria) => {
    expect(renderIconButton(props)).toEqual({ fill, glyph, aria });
  },
);

// An idle quiet glyph is dimmed to `textSecondary`. This guards against applying that to a
// coloured fill.
test("the glyph of a round stop button stands out from its red fill", () => {
  expect(renderIconButton({ round: true, variant: "stop" }).glyph).toBe(palette.onStopFill);
});

test("the right mouse button and the Menu key do what a long press does", () => {
  const more = vi.fn();
  const { rerender } = render(<RoundIconButton icon="close" onSecondaryAction={more} />);
  // `fireEvent` returns false when a handler has prevented the default action, so this shows that
  // the browser's own menu stays closed.
  expect(fireEvent.contextMenu(screen.getByRole("button"))).toBe(false);
  expect(more).toHaveBeenCalledTimes(1);
  rerender(<RoundIconButton icon="close" onSecondaryAction={more} disabled />);
  fireEvent.contextMenu(screen.getByRole("button"));
  expect(more).toHaveBeenCalledTimes(1);
});
