/*
 * Checks when a themed sheet is built, what makes it rebuild and how its proxy behaves, using a
 * small sheet whose `make` is a mock that counts calls. The later tests apply the same theme
 * switch to the shared surface and button styles. Theme and accent are module-wide state, so they
 * are reset after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  getZodaTheme,
  setActiveZodaAccentName,
  setActiveZodaTheme,
  ZODA_THEME,
} from "../../theme/zodaTheme";
import {
  actionButtonColors,
  actionButtonStyle,
  actionButtonTextStyle,
} from "../buttons/actionButtonStyles";
import { surfaceStyles, surfaceTableStyles } from "./surfaceStyles";
import { themedStyles } from "./themedStyles";

// The tests expect to start in the dark theme; one that ends in light would otherwise change the
// colours the next one reads.
afterEach(() => {
  setActiveZodaTheme("dark");
  setActiveZodaAccentName("yellow", { persist: false });
});

function colorSheet() {
  const make = vi.fn(() =>
    // Frozen, like a style sheet on the phone.
    Object.freeze({
      mark: { backgroundColor: ZODA_THEME.accent },
      text: { color: ZODA_THEME.text },
    }),
  );
  return { make, sheet: themedStyles(make) };
}

test("a sheet is made when it is first read and again after the theme has switched", () => {
  const { make, sheet } = colorSheet();
  expect(make).not.toHaveBeenCalled();
  const { mark } = sheet;
  expect(sheet.mark).toBe(mark);
  expect(make).toHaveBeenCalledTimes(1);

  // Nothing reads the sheet between these two switches, so the first build still matches the dark
  // theme and is kept.
  setActiveZodaTheme("light");
  setActiveZodaTheme("dark");
  expect(sheet.mark).toBe(mark);
  setActiveZodaTheme("light");
  expect(sheet.text.color).toBe(getZodaTheme("light").text);
  setActiveZodaTheme("dark");
  expect(sheet.text.color).toBe(getZodaTheme("dark").text);
  // One build for the first dark read, one for light and one for dark again: only the latest sheet
  // is kept, so returning to a theme rebuilds it.
  expect(make).toHaveBeenCalledTimes(3);
});

test("a new accent reaches only the sheets made after it", () => {
  const { sheet: made } = colorSheet();
  const before = made.mark.backgroundColor;
  // A sheet is compared by theme name alone, so changing the accent within the dark theme does not
  // rebuild it.
  setActiveZodaAccentName("blue", { persist: false });
  expect(made.mark.backgroundColor).toBe(before);
  expect(colorSheet().sheet.mark.backgroundColor).toBe(ZODA_THEME.accent);
  expect(ZODA_THEME.accent).not.toBe(before);
});

test("a sheet can be listed and copied", () => {
  const { sheet } = colorSheet();
  // Listing keys goes through the proxy's descriptor trap, which must report the frozen properties
  // as configurable or this throws.
  expect(Object.keys(sheet)).toEqual(["mark", "text"]);
  expect({ ...sheet }.text).toBe(sheet.text);
});

test("after a failed rebuild, a sheet never returns the other theme's colours", () => {
  const { make, sheet } = colorSheet();
  expect(sheet.text.color).toBe(getZodaTheme("dark").text);
  setActiveZodaTheme("light");
  // Only one call fails. The dark sheet stays recorded as dark, so the next read under light sees
  // a mismatch and builds again.
  make.mockImplementationOnce(() => {
    throw new Error("No colours");
  });
  expect(() => sheet.text).toThrow("No colours");
  expect(sheet.text.color).toBe(getZodaTheme("light").text);
});

test.each([
  ["solid", false, true, "primaryFg", "primaryHover", "accent"],
  ["solid", true, true, "textFaint", null, "borderStrong"],
  ["neutral-solid", false, false, "background", "text", "text"],
  ["ghost", false, true, "accentText", "hover", "accent"],
  ["link", false, false, "accentText", null, "accent"],
] as const)(
  "an action button: %s, disabled %s, active %s",
  (variant, disabled, active, fg, bg, border) => {
    // The last three columns are palette keys; null stands for a transparent background.
    expect(actionButtonColors(variant, disabled, active)).toEqual({
      fg: ZODA_THEME[fg],
      bg: bg ? ZODA_THEME[bg] : "transparent",
      border: ZODA_THEME[border],
    });
  },
);

test("a compact link is shorter and tighter than other action buttons", () => {
  expect(actionButtonStyle("link", false, false, "compact")).toMatchObject({
    minHeight: 28,
    gap: 6,
    paddingHorizontal: 4,
    borderRadius: 6,
  });
});

test("the shared styles follow a theme switch", () => {
  const colors = () => [
    surfaceStyles.text.color,
    surfaceTableStyles.table.backgroundColor,
    actionButtonTextStyle("solid", true).color,
  ];
  for (const theme of ["dark", "light"] as const) {
    setActiveZodaTheme(theme);
    expect(colors()).toEqual([ZODA_THEME.text, ZODA_THEME.card, ZODA_THEME.textFaint]);
  }
});
