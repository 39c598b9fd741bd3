/*
 * Checks which counts produce a badge and with what text, then its style and attributes, and
 * finally the colours and glyph that a tone gives a tag.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { DARK_THEME, ZODA_THEME } from "../../theme/zodaTheme";
import { badgeColors, ControlBadge, CountBadge } from "./badges";

// Counts are rounded down first, so 0.7 shows nothing and 1.9 shows "1". An unknown count shows
// "?" even at 0.
test.each([
  [{ count: 0 }, null],
  [{ count: -3 }, null],
  [{ count: 0.7 }, null],
  [{ count: Number.NaN }, null],
  [{ count: 0, unknown: true }, "?"],
  [{ count: 1.9 }, "1"],
  [{ count: 99 }, "99"],
  [{ count: 100 }, "99+"],
])("a count badge of %j shows %s", (props, text) => {
  render(<CountBadge {...props} testID="badge" />);
  // A badge that renders nothing is read as null, distinct from one with empty text.
  expect(screen.queryByTestId("badge")?.textContent ?? null).toBe(text);
});

test("a count is hidden from assistive technology and ignores presses", () => {
  render(<CountBadge count={3} tone="danger" inset testID="badge" />);
  const badge = screen.getByTestId("badge");
  const style = getComputedStyle(badge);
  expect(badge.getAttribute("aria-hidden")).toBe("true");
  // The inset form overhangs by 2 instead of 6.
  expect([style.top, style.pointerEvents]).toEqual(["-2px", "none"]);
  expect(style.borderTopColor).toBe("rgb(23, 23, 24)");
});

test("a tone gives a tag its colours, and a warning its glyph", () => {
  expect(badgeColors()).toEqual({ fg: DARK_THEME.textSubtle, bg: DARK_THEME.modal.tag });
  expect(badgeColors("info")).toEqual({ fg: ZODA_THEME.info, bg: ZODA_THEME.infoTint });
  const { container } = render(
    <>
      <ControlBadge label="Idle" />
      <ControlBadge label="Slow" tone="warn" />
    </>,
  );
  // Of the two tags, only the warning has an svg, placed before its label.
  expect(container.querySelectorAll("svg")).toHaveLength(1);
  expect(screen.getByText("Slow").previousElementSibling?.tagName).toBe("svg");
});
