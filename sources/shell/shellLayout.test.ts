/*
 * Pins down the session header's geometry on both sides of the 900 pixel breakpoint and the limits
 * of the keyboard helpers.
 */
import { expect, test } from "vitest";
import {
  resolveKeyboardVerticalOffset,
  resolveMobileSessionHeaderGeometry,
  resolveVisualViewportKeyboardHeight,
} from "./shellLayout";

// The inset of 78 is 50 of content, 24 of safe area and 4 of bottom padding.
test.each([
  [899, undefined, { floating: true, inFlow: false, contentTopInset: 78 }],
  [899, "strip", { floating: false, inFlow: true, contentTopInset: 0 }],
  [900, undefined, { floating: false, inFlow: false, contentTopInset: 0 }],
])(
  "the session header at width %i with top strip %s",
  (viewportWidth, mobileTopStrip, geometry) => {
    expect(
      resolveMobileSessionHeaderGeometry({
        viewportWidth,
        mobileTopStrip,
        topSafeAreaInset: 24,
        sessionScreen: true,
        usesNativeStackHeader: false,
      }),
    ).toMatchObject(geometry);
  },
);

// 800 − 681 is 119, just too small; 800 − 679.6 is 120.4, which passes and rounds to 120.
test("only a large, finite gap counts as a keyboard", () => {
  expect(
    [681, 679.6, Number.NaN, -Infinity].map((visible) =>
      resolveVisualViewportKeyboardHeight(800, visible),
    ),
  ).toEqual([0, 120, 0, 0]);
  expect(resolveKeyboardVerticalOffset(-10, 20)).toBe(20);
});
