/*
 * Gathers reusable flex layouts and coloured text styles in one constant. The layout presets are
 * plain objects shared by their users, while the coloured ones are getters that build a new object
 * from the theme on each access. Reading a coloured preset once at module load, for example inside
 * `StyleSheet.create`, would therefore fix the colour of that moment.
 */
import type { PaletteColor } from "@zanvo/zoda/ui/controls/styles/paletteColor";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type FontWeightName, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { TextStyle, ViewStyle } from "react-native";

/**
 * `as const` keeps literal types, which the style types need when this object is spread into
 * another.
 */
const row = { flexDirection: "row", alignItems: "center" } as const;

function text(color: PaletteColor, size: number, weight?: FontWeightName): TextStyle {
  return { ...Typography.text(size, weight), color: ZODA_THEME[color] };
}

/** Shared layout and text presets. The coloured ones read the active theme at every use. */
export const CS = {
  fill: { flex: 1 },
  fillMinW: { flex: 1, minWidth: 0 },
  fillMinH: { flex: 1, minHeight: 0 },
  row,
  rowGapSm: { ...row, gap: SPACING.sm },
  rowGapM: { ...row, gap: SPACING.m },
  gapXs: { gap: SPACING.xs },
  gapS: { gap: SPACING.s },
  gapSm: { gap: SPACING.sm },
  gapM: { gap: SPACING.m },
  get fillBg(): ViewStyle {
    return { flex: 1, backgroundColor: ZODA_THEME.background };
  },
  get tMuted10() {
    return text("muted", 10);
  },
  get tMuted11() {
    return text("muted", 11);
  },
  // Size 12, so this is the same style as `tMuted12` and `tMuted12reg`.
  get tMuted115() {
    return text("muted", 12);
  },
  get tMuted12() {
    return text("muted", 12);
  },
  get tMuted12reg() {
    return text("muted", 12);
  },
  get tBody12() {
    return text("text", 12);
  },
  get tBody13() {
    return text("text", 13);
  },
  get tBody14() {
    return text("text", 14);
  },
  get tBodySemi13() {
    return text("text", 13, "semiBold");
  },
  get tBodySemi14() {
    return text("text", 14, "semiBold");
  },
  get tBright13() {
    return text("textBright", 13);
  },
  get tBright14() {
    return text("textBright", 14);
  },
  get tDanger12() {
    return text("danger", 12);
  },
  get tDim12() {
    return text("textFaint", 12);
  },
  get labelUpper(): TextStyle {
    return { ...text("muted", 11), textTransform: "uppercase" };
  },
  get labelDim(): TextStyle {
    return { ...text("textFaint", 11), textTransform: "uppercase", letterSpacing: 0.6 };
  },
  // Differs from `labelUpper` only in setting the letter spacing to 0 explicitly.
  get sidebarHeader(): TextStyle {
    return { ...text("muted", 11), textTransform: "uppercase", letterSpacing: 0 };
  },
} as const;
