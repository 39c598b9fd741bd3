/*
 * Renders the status mark, percentage ring and progress bar into a DOM and checks the markup they
 * produce. The ring and bar cases run from tables holding both ordinary values and inputs outside
 * the accepted range, with null standing for an attribute or element that must be absent. Each
 * case asserts on rendered attributes, styles or text, so the palette colours and the ring's
 * radius have to agree with those the components use.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { DARK_THEME as palette } from "../../theme/zodaTheme";
import { PercentRing, ProgressBar, type ProgressBarProps, StatusMark } from "./statusMarks";

test("a status mark is announced only with a label, and an unknown state is a dot", () => {
  render(
    <>
      <StatusMark state="needs-you" label="Needs you" size={20} />
      <StatusMark state="constructor" />
    </>,
  );
  const mark = screen.getByRole("img", { name: "Needs you" });
  expect(mark).toBe(screen.getByTestId("status-mark-needs-you"));
  // The glyph takes 0.93 of its slot: 20 × 0.93 = 18.6, which rounds to 19.
  expect(mark.querySelector("svg")?.getAttribute("width")).toBe("19");
  // "constructor" is a property name that plain objects inherit, so this also checks that the
  // glyph lookup does not return an inherited member.
  const dot = screen.getByTestId("status-mark-constructor");
  expect([dot.getAttribute("role"), dot.querySelector("svg")]).toEqual([null, null]);
});

/**
 * Repeats the component's radius of 8.5, so a change there must be made here too.
 */
const CIRCUMFERENCE = 2 * Math.PI * 8.5;

test.each([
  [-5, null, null],
  [0, null, null],
  [Number.NaN, null, null],
  [10, palette.danger, 0.1],
  [10.5, palette.warn, 0.105],
  [25, palette.warn, 0.25],
  [25.1, palette.accent, 0.251],
  [100, palette.accent, null],
  [150, palette.accent, null],
])("a ring at %d per cent", (percent, color, share) => {
  const { container } = render(<PercentRing percent={percent} />);
  // Index 0 is the full track. The arc is the second circle and does not exist when nothing is
  // left to draw.
  const arc = container.querySelectorAll("circle")[1];
  expect(arc?.getAttribute("stroke") ?? null).toBe(color);
  const dash = arc?.getAttribute("stroke-dasharray");
  // A full ring has no dash pattern at all, so its null share expects a missing attribute.
  // Otherwise the first number of the pattern is the drawn length.
  if (share === null) expect(dash ?? null).toBeNull();
  else expect(Number.parseFloat(dash ?? "")).toBeCloseTo(CIRCUMFERENCE * share);
});

test.each([
  [{ value: 30, total: 120 }, "Load · 30 / 120", "30 of 120", "25%"],
  [{ value: 150, total: 100 }, "Load · 150 / 100", "100 of 100", "100%"],
  [{ value: -5, total: 100 }, "Load · -5 / 100", "0 of 100", "0%"],
  [{ value: 1.4, total: 2.8 }, "Load · 1.4 / 2.8", "1 of 3", "50%"],
  [{ value: 1, total: 2, valueLabel: "half", valuePosition: "below" }, "Loadhalf", "1 of 2", "50%"],
  [{ value: 1, total: 2, valuePosition: "none" }, "Load", "1 of 2", "50%"],
  [{ value: null, total: 100, valueLabel: "half" }, "Load · unavailable", null, null],
  [{ value: 1, total: 0, valuePosition: "below" }, "Loadunavailable", null, null],
  [{ value: Number.NaN, total: 9 }, "Load · unavailable", null, null],
] satisfies [ProgressBarProps, string, string | null, string | null][])(
  "progress with %j",
  (props, text, aria, width) => {
    render(<ProgressBar label="Load" {...props} testID="progress" />);
    expect(screen.getByTestId("progress").textContent).toBe(text);
    const bar = screen.queryByRole("progressbar", { name: "Load" });
    expect(
      bar && `${bar.getAttribute("aria-valuenow")} of ${bar.getAttribute("aria-valuemax")}`,
    ).toBe(aria);
    // The bar's first child is the coloured fill. Its width comes from the unrounded numbers: 1.4
    // of 2.8 is 50%, although the announced values are 1 of 3.
    expect((bar?.firstElementChild as HTMLElement | undefined)?.style.width ?? null).toBe(width);
  },
);
