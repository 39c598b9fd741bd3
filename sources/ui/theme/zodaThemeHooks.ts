import { useSyncExternalStore } from "react";
import { Typography } from "../tokens/typeScale";
import { useStyleRuntimeTheme } from "./styleRuntime";
import {
  getActiveZodaAccentName,
  getActiveZodaPalette,
  getActiveZodaThemeName,
  subscribeZodaTheme,
  ZODA_THEME,
  type ZodaAccentName,
  type ZodaPalette,
  type ZodaThemeName,
} from "./zodaTheme";

function useThemeSnapshot<Value>(read: () => Value): Value {
  return useSyncExternalStore(subscribeZodaTheme, read, read);
}

/** The active palette, for whatever a component draws itself. */
export function useZodaTheme(): ZodaPalette {
  useStyleRuntimeTheme();
  return useThemeSnapshot(getActiveZodaPalette);
}

/** Draws again on every change of the palette, not of the theme's name alone. */
export function useActiveZodaTheme(): ZodaThemeName {
  useThemeSnapshot(getActiveZodaPalette);
  return useThemeSnapshot(getActiveZodaThemeName);
}

export function useActiveZodaAccent(): ZodaAccentName {
  return useThemeSnapshot(getActiveZodaAccentName);
}

/** What the agent chat interface draws with: the active palette, whatever theme is named. */
export function buildAgentUiZodaTheme(name: ZodaThemeName) {
  const palette = ZODA_THEME;
  return {
    dark: name === "dark",
    colors: {
      text: palette.text,
      textSecondary: palette.muted,
      textBright: palette.textBright,
      surface: palette.background,
      surfaceHigh: palette.surface,
      popover: palette.menu,
      surfaceHighest: palette.panel,
      surfacePressed: palette.panel,
      surfaceSelected: palette.hover,
      border: palette.borderStrong,
      shadow: { color: palette.black, opacity: 0.28 },
      input: {
        text: palette.text,
        placeholder: palette.textFaint,
        background: palette.surface,
        border: palette.borderStrong,
      },
      modal: { border: palette.borderStrong },
      accent: palette.accent,
      warning: palette.warn,
      danger: palette.danger,
    },
    typography: {
      body: Typography.default(),
      label: Typography.default("regular"),
      zoda: Typography.mono(),
    },
  };
}

export type AgentUiZodaTheme = ReturnType<typeof buildAgentUiZodaTheme>;
