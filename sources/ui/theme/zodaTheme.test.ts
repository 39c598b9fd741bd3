/*
 * Checks which palette is active, what the live views show of it, and when listeners hear of a
 * change. Casts such as `"LIGHT" as "light"` pass misspelt names to show that they count as dark.
 */
import { beforeEach, expect, test, vi } from "vitest";

// The active palette is module state, so every test imports the module afresh.
let theme: typeof import("./zodaTheme");

beforeEach(async () => {
  vi.resetModules();
  theme = await import("./zodaTheme");
});

test("without storage the dark, yellow, code palette is active", () => {
  expect(theme.getActiveZodaPalette()).toBe(theme.DARK_THEME);
  expect(theme.ZODA_THEME.background).toBe("#171718");
});

test("the live view reads, enumerates and spreads like the active palette", () => {
  theme.setActiveZodaTheme("light");
  expect(theme.ZODA_THEME.background).toBe("#F6F6F3");
  // A spread goes through the proxy's `ownKeys` and `getOwnPropertyDescriptor` traps, so it copies
  // the palette and not the empty target.
  expect({ ...theme.ZODA_THEME }).toEqual(theme.LIGHT_THEME);
  expect(Object.keys(theme.ZODA_THEME)).toEqual(Object.keys(theme.DARK_THEME));
  expect("accent" in theme.ZODA_THEME).toBe(true);
  expect("absent" in theme.ZODA_THEME).toBe(false);
  expect(Reflect.get(theme.ZODA_THEME, "absent")).toBeUndefined();
  expect(theme.ZODA_CHROME.border).toBe(theme.LIGHT_THEME.hover);
  expect(theme.ZODA_CHROME.divider).toBe(theme.LIGHT_THEME.border);
});

test("listeners are notified once per change, in order, whatever another listener does", () => {
  const calls: string[] = [];
  const first = (): void => {
    calls.push(`first ${theme.getActiveZodaThemeName()}`);
  };
  theme.subscribeZodaTheme(first);
  theme.subscribeZodaTheme(first);
  theme.subscribeZodaTheme(() => {
    throw new Error("a broken screen");
  });
  const stop = theme.subscribeZodaTheme(() => calls.push("last"));

  // Dark is already active, so this is silent. Of the three calls only the change to light
  // notifies, and `first`, though subscribed twice, runs once.
  theme.setActiveZodaTheme("dark");
  theme.setActiveZodaTheme("light");
  theme.setActiveZodaTheme("light");
  expect(calls).toEqual(["first light", "last"]);

  stop();
  stop();
  theme.setActiveZodaTheme("LIGHT" as "light");
  expect(calls).toEqual(["first light", "last", "first dark"]);
});

test("a primed variant is announced when it is set", () => {
  const listener = vi.fn();
  theme.subscribeZodaTheme(listener);
  theme.primeZodaPaletteVariant("suite");
  expect(theme.ZODA_THEME.paletteVariant).toBe("suite");
  expect(listener).not.toHaveBeenCalled();
  // The variant is already `suite`, but the last announced one is still `zoda`, so this call
  // notifies. The next finds the two equal.
  theme.setActiveZodaPaletteVariant("suite");
  theme.setActiveZodaPaletteVariant("suite");
  expect(listener).toHaveBeenCalledTimes(1);
  // Priming `zoda` and then setting `suite` ends at the variant announced last, so listeners hear
  // nothing.
  theme.primeZodaPaletteVariant("zoda");
  theme.setActiveZodaPaletteVariant("suite");
  expect(listener).toHaveBeenCalledTimes(1);
});

test("both themes follow the current accent", () => {
  const yellow = theme.THEMES.light;
  theme.setActiveZodaAccentName("blue");
  expect(theme.THEMES.light).not.toBe(yellow);
  expect(theme.THEMES.light.accent).toBe("#2159DC");
  expect(theme.getZodaTheme("LIGHT" as "light")).toBe(theme.THEMES.dark);
});
