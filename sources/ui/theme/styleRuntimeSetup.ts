/**
 * Configures the style runtime as a side effect. Import it once, before the first screen renders.
 */
import "./screenOrientationPolyfill";
import { installFontPresetRuntime } from "@zanvo/zoda/settings/appearanceSettings";
import { configureStyleRuntime, type StyleRuntimeTheme } from "./styleRuntime";
import { pageDocument } from "./themeDocument";
import { installZodaThemeRootStylesheet, THEMES, type ZodaPalette } from "./zodaTheme";

/**
 * Copies the colour strings out of the palette, so a later change of accent does not reach the
 * themes that the runtime was configured with.
 */
function styleRuntimeTheme(palette: ZodaPalette): StyleRuntimeTheme {
  return {
    colors: {
      text: palette.textBright,
      textSecondary: palette.muted,
      textLink: palette.accent,
      surface: palette.background,
      surfaceHigh: palette.card,
      surfacePressed: palette.panel,
      divider: palette.hover,
      warning: palette.warn,
      warningCritical: palette.danger,
      groupped: { background: palette.card },
      status: { error: palette.danger },
      button: {
        primary: { background: palette.accent, tint: palette.white },
        secondary: { background: palette.panel, tint: palette.textBright },
      },
      radio: { active: palette.accent, inactive: palette.textFaint, dot: palette.white },
    },
  };
}

// Switches to `initialTheme` at once, which throws unless that name is a key of `themes`. The
// runtime therefore starts dark even when a light theme is stored.
configureStyleRuntime({
  themes: { light: styleRuntimeTheme(THEMES.light), dark: styleRuntimeTheme(THEMES.dark) },
  breakpoints: { xs: 0, sm: 300, md: 500, lg: 800, xl: 1200 },
  initialTheme: "dark",
});

if (pageDocument()) {
  try {
    // `THEMES.dark` already carries the stored accent. This install also records it as the last
    // written palette, which a later change of fonts reuses.
    installZodaThemeRootStylesheet(THEMES.dark);
    installFontPresetRuntime();
  } catch {
    // Safe to ignore: the client's own views set their colours themselves.
  }
}
