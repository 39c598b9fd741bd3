/*
 * Connects React components to a theme that is held outside React. Each hook passes a getter
 * through `useThemeSnapshot`, which subscribes with `subscribeZodaTheme` and re-renders when the
 * getter's result changes. `buildAgentUiZodaTheme` is a plain function without a subscription, so
 * its caller has to run it again after a palette change.
 */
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

/**
 * `read` must return the same reference until the theme changes. React compares snapshots with
 * `Object.is`, so a getter that built a new object per call would re-render without end. It
 * doubles as the server snapshot.
 */
function useThemeSnapshot<Value>(read: () => Value): Value {
  return useSyncExternalStore(subscribeZodaTheme, read, read);
}

/** The active palette. Re-renders the component when it changes. */
export function useZodaTheme(): ZodaPalette {
  useStyleRuntimeTheme();
  return useThemeSnapshot(getActiveZodaPalette);
}

/** Re-renders on every palette change, not only when the theme's name changes. */
export function useActiveZodaTheme(): ZodaThemeName {
  useThemeSnapshot(getActiveZodaPalette);
  return useThemeSnapshot(getActiveZodaThemeName);
}

export function useActiveZodaAccent(): ZodaAccentName {
  return useThemeSnapshot(getActiveZodaAccentName);
}

/** The agent chat UI's theme. Its colours come from the active palette, whatever `name` is. */
export function buildAgentUiZodaTheme(name: ZodaThemeName) {
  // The colours are read out during the call, so a result kept across a palette change still holds
  // the earlier ones.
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
