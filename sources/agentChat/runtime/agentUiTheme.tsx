/** The colours and text styles of the chat, the composer and the tool views. */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import {
  getActiveZodaPalette,
  getActiveZodaThemeName,
  subscribeZodaTheme,
  type ZodaPalette,
} from "@zanvo/zoda/ui/theme/zodaTheme";
import { buildAgentUiZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { mixHex } from "@zanvo/zoda/ui/tokens/colorMix";
import { RADIUS } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import {
  createContext,
  type ReactElement,
  type ReactNode,
  useContext,
  useSyncExternalStore,
} from "react";
import type { StyleProp, TextStyle, ViewStyle } from "react-native";

export interface AgentUiColors {
  readonly text: string;
  /** Falls back to `text`. */
  readonly textBright?: string;
  readonly textSecondary: string;
  readonly accent: string;
  readonly danger: string;
  readonly warning: string;
  readonly border: string;
  readonly surface: string;
  readonly surfaceHigh: string;
  readonly surfaceHighest: string;
  readonly surfacePressed: string;
  readonly surfaceSelected: string;
  /** Falls back to `surfaceHigh`. */
  readonly popover?: string;
  readonly modal: { readonly border: string };
}

export interface AgentUiTheme {
  readonly dark?: boolean;
  readonly colors: AgentUiColors;
  readonly typography: {
    readonly body: TextStyle;
    readonly label: TextStyle;
    /** The face of code, if it is not the platform's monospace face. */
    readonly zoda?: TextStyle;
  };
  readonly radii: { readonly lg: number };
  readonly shadows: { readonly floating: ViewStyle };
}

const ThemeContext = createContext<AgentUiTheme | null>(null);

export function AgentUiThemeProvider({
  theme,
  children,
}: {
  readonly theme: AgentUiTheme;
  readonly children?: ReactNode;
}): ReactElement {
  return <ThemeContext value={theme}>{children}</ThemeContext>;
}

/** The provided theme; without a provider, one that follows the app's active palette. */
export function useAgentUiTheme(): AgentUiTheme {
  const provided = useContext(ThemeContext);
  const active = useSyncExternalStore(subscribeZodaTheme, activeTheme, activeTheme);
  return provided ?? active;
}

/** Code reads from left to right, even beside or around Arabic and Hebrew words. */
const codeStyle: TextStyle = {
  ...Typography.mono(),
  writingDirection: "ltr",
  ...(!isNativeBuild && { unicodeBidi: "isolate" }),
};

/** For commands, their output, paths and other code, also in themes that have no face for it. */
export function useCodeStyle(): StyleProp<TextStyle> {
  return [codeStyle, useAgentUiTheme().typography.zoda];
}

/** Views compare themes by identity, so each palette yields one record. */
const themes = new WeakMap<ZodaPalette, AgentUiTheme>();

function activeTheme(): AgentUiTheme {
  const palette = getActiveZodaPalette();
  const cached = themes.get(palette);
  if (cached) return cached;
  const base = buildAgentUiZodaTheme(getActiveZodaThemeName());
  const theme: AgentUiTheme = {
    ...base,
    colors: {
      ...base.colors,
      // The chat uses these two for small text, which needs more contrast on light surfaces.
      accent: palette.accentText,
      danger: base.dark ? palette.danger : mixHex(palette.danger, palette.text, 0.12),
      // The dark palette's hover colour equals `surfaceHigh`, so a selected row would not show on it.
      surfaceSelected: base.dark ? "rgba(255,255,255,0.05)" : base.colors.surfaceSelected,
    },
    radii: { lg: RADIUS.lg },
    shadows: { floating: { boxShadow: `0 6px 20px rgba(0, 0, 0, ${base.dark ? 0.4 : 0.14})` } },
  };
  themes.set(palette, theme);
  return theme;
}
