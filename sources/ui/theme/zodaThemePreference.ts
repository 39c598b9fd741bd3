import { currentControlsReferencePreview } from "./controlsReferencePreview";
import { installZodaScrollbarOverrides } from "./scrollbarOverrides";
import { styleRuntimeThemeName, switchStyleRuntimeTheme } from "./styleRuntime";
import { pageDocument, pageElements, paintPage } from "./themeDocument";
import { readThemeSetting, writeThemeSetting } from "./themeStorage";
import {
  getActiveZodaThemeName,
  installZodaThemeRootStylesheet,
  normalizeZodaThemeName,
  setActiveZodaAccentName,
  setActiveZodaTheme,
  THEME_PREF_KEY,
  THEMES,
  type ZodaThemeName,
} from "./zodaTheme";

/** The theme to start with. */
export function loadThemePref(): ZodaThemeName {
  return (
    currentControlsReferencePreview()?.theme ??
    normalizeZodaThemeName(readThemeSetting(THEME_PREF_KEY))
  );
}

/**
 * Applies the initial theme to the style runtime (which always starts dark), the palette and the
 * page. Call it from the entry point, after importing `styleRuntimeSetup`.
 */
export function startWithThemePref(): ZodaThemeName {
  const preview = currentControlsReferencePreview();
  if (preview) setActiveZodaAccentName(preview.accent, { persist: false });
  const theme = loadThemePref();
  showTheme(theme);
  return theme;
}

/** Switches the theme everywhere and remembers it. */
export function setZanvoZodaTheme(name: ZodaThemeName): void {
  const theme = normalizeZodaThemeName(name);
  if (!currentControlsReferencePreview()) writeThemeSetting(THEME_PREF_KEY, theme);
  showTheme(theme);
}

export function toggleZanvoZodaTheme(): ZodaThemeName {
  const next = getActiveZodaThemeName() === "dark" ? "light" : "dark";
  setZanvoZodaTheme(next);
  return next;
}

function showTheme(theme: ZodaThemeName): void {
  setActiveZodaTheme(theme);
  applyDocumentThemeSurface(theme);
  try {
    if (styleRuntimeThemeName() !== theme) switchStyleRuntimeTheme(theme);
  } catch {
    // The runtime is not configured, so it has nothing to switch.
  }
}

/** Styles the page around the client's views; a phone has none. */
export function applyDocumentThemeSurface(name: ZodaThemeName): void {
  const root = pageDocument()?.documentElement;
  if (!root) return;
  const theme = normalizeZodaThemeName(name);
  const palette = THEMES[theme];
  try {
    installZodaThemeRootStylesheet(palette);
    paintPage(palette);
    for (const element of pageElements()) element.style.colorScheme = theme;
    root.classList.remove(theme === "dark" ? "light" : "dark");
    root.classList.add(theme);
    installZodaScrollbarOverrides();
  } catch {
    // Safe to ignore: the client's own views set their colours themselves.
  }
}
