/**
 * The app's colours: eight fixed palettes, the choice among them, and `ZODA_THEME`, a live view of
 * the active one. A colour copied out of it does not update.
 */
import {
  PALETTES,
  type ZodaAccentName,
  type ZodaPalette,
  type ZodaPaletteVariant,
  type ZodaThemeName,
} from "./palettes";
import {
  applyZodaThemeCssVars,
  installZodaThemeRootStylesheet,
  pageElements,
  paintPage,
} from "./themeDocument";
import { readThemeSetting, writeThemeSetting } from "./themeStorage";

export {
  DARK_THEME,
  LIGHT_THEME,
  type ZodaAccentName,
  type ZodaModalPalette,
  type ZodaPalette,
  type ZodaPaletteVariant,
  type ZodaThemeName,
} from "./palettes";
export {
  applyZodaThemeCssVars,
  getActiveZodaUiFonts,
  installZodaThemeRootStylesheet,
  setActiveZodaUiFonts,
  ZODA_MONO_FONT_STACK,
  ZODA_UI_FONT_FACES,
  ZODA_UI_FONT_SIZE_PX,
  ZODA_UI_FONT_STACK,
  type ZodaUiFonts,
  zodaThemeCssVars,
  zodaThemeRootStylesheet,
} from "./themeDocument";

/**
 * Changing a key loses the stored choice: the read gives null, and the default applies.
 */
export const THEME_PREF_KEY = "zanvo-zoda.theme";
export const ACCENT_PREF_KEY = "zanvo-zoda.accent";

/**
 * Only the exact string `light` gives the light theme. Null from empty storage, `Light` and other
 * values all become dark.
 */
export const normalizeZodaThemeName = (name: unknown): ZodaThemeName =>
  name === "light" ? "light" : "dark";
const normalizeAccent = (name: unknown): ZodaAccentName => (name === "blue" ? "blue" : "yellow");
const normalizeVariant = (name: unknown): ZodaPaletteVariant =>
  name === "suite" ? "suite" : "zoda";

/**
 * Storage is read once, as the module loads. A value written to it later does not change the
 * active theme or accent by itself.
 */
let activeTheme = normalizeZodaThemeName(readThemeSetting(THEME_PREF_KEY));
let activeAccent = normalizeAccent(readThemeSetting(ACCENT_PREF_KEY));
let activeVariant: ZodaPaletteVariant = "zoda";
/** Differs from the active variant while that one is primed but not announced yet. */
let announcedVariant: ZodaPaletteVariant = activeVariant;

/**
 * The same three choices give the same palette object, so callers can compare palettes by
 * identity.
 */
export function getActiveZodaPalette(): ZodaPalette {
  return PALETTES[activeVariant][activeAccent][activeTheme];
}

export function getZodaTheme(
  theme: ZodaThemeName,
  accent: ZodaAccentName = activeAccent,
  variant: ZodaPaletteVariant = activeVariant,
): ZodaPalette {
  // Theme and accent are normalised here, but `variant` is used as given and must be a key of
  // `PALETTES`.
  return PALETTES[variant][normalizeAccent(accent)][normalizeZodaThemeName(theme)];
}

export const getActiveZodaThemeName = (): ZodaThemeName => activeTheme;
export const getActiveZodaAccentName = (): ZodaAccentName => activeAccent;
export const getActiveZodaPaletteVariant = (): ZodaPaletteVariant => activeVariant;

/**
 * The target stays empty, and each trap asks the palette that is active at that moment. JavaScript
 * lets a proxy report a property that its target lacks only if the property is configurable, so
 * freezing the palettes would make `Object.keys` and spreads of this view throw a TypeError.
 */
export const ZODA_THEME: ZodaPalette = new Proxy({} as ZodaPalette, {
  get: (_, key) => Reflect.get(getActiveZodaPalette(), key),
  has: (_, key) => Object.hasOwn(getActiveZodaPalette(), key),
  ownKeys: () => Reflect.ownKeys(getActiveZodaPalette()),
  getOwnPropertyDescriptor: (_, key) =>
    Reflect.getOwnPropertyDescriptor(getActiveZodaPalette(), key),
});

/** Both themes in the current accent and variant. */
export const THEMES: Readonly<Record<ZodaThemeName, ZodaPalette>> = {
  // A getter, so the accent and variant are looked up on each read. A palette kept from an earlier
  // read stays as it was.
  get light() {
    return getZodaTheme("light");
  },
  get dark() {
    return getZodaTheme("dark");
  },
};

/**
 * Maps each chrome role to a palette key. Equal names do not imply equal colours: the role
 * `border` reads the key `hover`, while the role `divider` reads the key `border`.
 */
const CHROME_COLORS = {
  background: "background",
  surface: "chromeSurface",
  divider: "border",
  railDivider: "line",
  pane: "background",
  paneSoft: "panel",
  paneActive: "accent",
  selectedText: "white",
  neonBlue: "accent",
  border: "hover",
  borderStrong: "borderStrong",
  button: "surface",
  iconBg: "panel",
  iconFg: "muted",
  sidebarTabSelectedFg: "text",
  sidebarTabSelectedBg: "surface2",
  textMuted: "muted",
  sessionRowActiveBg: "selected",
  sessionRowActiveText: "textBright",
  dividerStrong: "borderStrong",
} as const;

/** A live view of the active palette, keyed by the roles of the window chrome. */
export const ZODA_CHROME = Object.defineProperties(
  {},
  Object.fromEntries(
    Object.entries(CHROME_COLORS).map(([role, color]) => [
      role,
      { enumerable: true, get: () => ZODA_THEME[color] },
    ]),
  ),
) as Readonly<Record<keyof typeof CHROME_COLORS, string>>;

/**
 * A Set iterates in insertion order, so listeners are notified in the order in which they
 * subscribed.
 */
const listeners = new Set<() => void>();

/** Subscribing the same listener twice registers it only once. */
export function subscribeZodaTheme(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

function announce(): void {
  // Loops over a copy, so a listener that subscribes or unsubscribes others during the round does
  // not change who is called in it.
  for (const listener of [...listeners]) {
    try {
      listener();
    } catch {
      // A throwing listener must not stop the others from being notified.
    }
  }
}

/**
 * Changes only the module's state and notifies. Unlike the accent setter, it writes neither
 * storage nor the page itself.
 */
export function setActiveZodaTheme(name: ZodaThemeName): void {
  const next = normalizeZodaThemeName(name);
  if (next === activeTheme) return;
  activeTheme = next;
  announce();
}

export function setActiveZodaAccentName(
  name: ZodaAccentName,
  { persist = true }: { readonly persist?: boolean } = {},
): void {
  const next = normalizeAccent(name);
  // Comes before the check for a change, so that choosing an accent that was applied with
  // `persist: false` still stores it.
  if (persist) writeThemeSetting(ACCENT_PREF_KEY, next);
  if (next === activeAccent) return;
  activeAccent = next;
  const palette = getActiveZodaPalette();
  // The stylesheet and the inline properties that override it on the root and body are both
  // rewritten. Listeners come last, so they find the page already updated.
  installZodaThemeRootStylesheet(palette);
  for (const element of pageElements()) applyZodaThemeCssVars(element, palette);
  announce();
}

/** Sets the variant before the first render, without notifying listeners. */
export function primeZodaPaletteVariant(variant: ZodaPaletteVariant): void {
  // Leaves `announcedVariant` alone; the difference tells the next `setActiveZodaPaletteVariant`
  // that listeners have yet to be notified.
  activeVariant = normalizeVariant(variant);
}

export function setActiveZodaPaletteVariant(variant: ZodaPaletteVariant): void {
  primeZodaPaletteVariant(variant);
  // Compares with the last announced variant, not with the one before this call. After `suite` was
  // primed, setting `suite` changes nothing in `activeVariant` but must still repaint and notify.
  if (activeVariant === announcedVariant) return;
  announcedVariant = activeVariant;
  const palette = getActiveZodaPalette();
  installZodaThemeRootStylesheet(palette);
  // Goes further than the accent setter: it also sets the plain background and text colours on the
  // page's elements.
  paintPage(palette);
  announce();
}
