/*
 * Shows a status as a coloured dot or glyph with an optional label beside it. The tone picks a
 * palette key, and the resulting colour always paints the marker; the label takes a colour derived
 * from it unless the text is neutral or the variant is a check.
 */
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import { ControlIcon, ControlText } from "../controls/text/controlText";
import { labelColor } from "../theme/palettes";
import { useZodaTheme } from "../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../tokens/spacingTokens";

/**
 * Maps each tone to a palette key, so "info" and "running" share one colour. `as const` keeps the
 * values literal for the palette lookup.
 */
const STATUS_COLORS = {
  neutral: "muted",
  info: "running",
  running: "running",
  success: "success",
  warn: "warn",
  danger: "danger",
} as const;

/**
 * Derived from the map, so a tone added there is accepted here at once.
 */
export type StatusTone = keyof typeof STATUS_COLORS;

export interface StatusIndicatorProps {
  readonly label?: string;
  readonly tone?: StatusTone;
  /** A glyph to show instead of the dot. */
  readonly icon?: string;
  /**
   * Independent of the tone: it changes the marker's shape but not its colour.
   */
  readonly warningIcon?: boolean;
  /** "neutral" keeps the label in the ordinary text colour. */
  readonly textTone?: "semantic" | "neutral";
  /** "check" renders a checklist line. */
  readonly variant?: "status" | "check";
  readonly testID?: string;
  readonly numberOfLines?: number;
}

export function StatusIndicator({
  label,
  tone = "neutral",
  icon,
  warningIcon = false,
  textTone = "semantic",
  variant = "status",
  testID,
  numberOfLines,
}: StatusIndicatorProps): ReactElement {
  const palette = useZodaTheme();
  const color = palette[STATUS_COLORS[tone]];
  const isCheck = variant === "check";
  // An explicit icon wins over the check, and the check over the warning sign; otherwise the dot
  // is drawn. An empty icon string counts as given and also yields the dot.
  const glyph = icon ?? (isCheck ? "check" : warningIcon ? "warning" : undefined);
  return (
    <View testID={testID} style={[styles.status, isCheck && styles.checkStatus]}>
      {glyph ? (
        <ControlIcon name={glyph} color={color} />
      ) : (
        <View
          testID={testID && `${testID}-dot`}
          aria-hidden
          style={[styles.dot, { backgroundColor: color }]}
        />
      )}
      {label ? (
        <ControlText
          size={13}
          color={textTone === "neutral" || isCheck ? palette.text : labelColor(palette, color)}
          numberOfLines={numberOfLines}
          style={{ flexShrink: 1, minWidth: 0 }}
        >
          {label}
        </ControlText>
      ) : null}
    </View>
  );
}

/**
 * The pill radius turns the 7 by 7 box into a circle.
 */
const styles = StyleSheet.create({
  status: { flexDirection: "row", alignItems: "center", gap: SPACING.s, maxWidth: "100%" },
  checkStatus: { gap: SPACING.m, paddingVertical: SPACING.xs },
  dot: { width: 7, height: 7, borderRadius: RADIUS.pill },
});
