/**
 * Pills and chips: small rounded controls for choosing among a few values. The caller owns the
 * selection.
 */
import type { ReactElement, ReactNode } from "react";
import { type GestureResponderEvent, StyleSheet, View, type ViewStyle } from "react-native";
import type { ZodaPalette } from "../../theme/zodaTheme";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { byDensity, touchHitSlop } from "../../tokens/phoneDensity";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES } from "../../tokens/typeScale";
import { TAG_PADDING_X, TAG_PADDING_Y, TAG_RADIUS } from "../feedback/badges";
import { PaintedSpinner } from "../feedback/statusMarks";
import { ControlPressable } from "../interaction";
import { useUnifiedLook } from "../styles/controlScopes";
import {
  ControlIcon,
  type ControlInteractionState,
  ControlText,
  controlHugStyle,
  isActiveState,
} from "../text/controlText";

/**
 * Values are palette keys, not colours, so `Pill` looks each one up in the current theme as it
 * renders. The keys are also the allowed values of `iconTone`.
 */
const ICON_TONES = {
  neutral: "textSecondary",
  info: "accentText",
  success: "success",
  warn: "warn",
  danger: "danger",
} as const;

export interface PillProps {
  readonly label: string;
  readonly icon?: string;
  readonly iconTone?: keyof typeof ICON_TONES;
  readonly variant?: "accent" | "quiet" | "neutral";
  readonly selected?: boolean;
  /**
   * Dims the colours with or without `onPress`; presses are blocked only in the button form of
   * `ChipBox`.
   */
  readonly disabled?: boolean;
  /**
   * A pressable chip also ignores presses while this is set. In a `Pill` the spinner takes the
   * place of the icon.
   */
  readonly loading?: boolean;
  /**
   * Its presence decides the element: `ChipBox` renders a button with it and a plain view without
   * it.
   */
  readonly onPress?: (event: GestureResponderEvent) => void;
  readonly testID?: string;
  readonly accessibilityLabel?: string;
}

/** Renders as a plain tag unless it is pressable, selected, or of the accent or quiet variant. */
export function Pill(pill: PillProps): ReactElement {
  const palette = useZodaTheme();
  const { label, icon, iconTone, variant, selected = false, disabled = false, onPress } = pill;
  // `variant="neutral"` alone does not stop a pill being a tag: `{ label, variant: "neutral" }` is
  // a tag, and adding `onPress` turns it into a pill.
  const isTag = !onPress && !selected && variant !== "accent" && variant !== "quiet";
  const colors = pillColors(pill, palette);
  // The tag case is tested before `disabled`, so a disabled tag keeps `textSubtle` for its label,
  // while its icon still turns `textTertiary` below.
  const fg = isTag ? palette.textSubtle : disabled ? palette.textTertiary : colors.fg;
  const toneColor = iconTone ? palette[ICON_TONES[iconTone]] : fg;
  // `disabled` wins over `iconTone`, so a disabled "danger" icon is not drawn in the danger
  // colour.
  const iconColor = disabled ? palette.textTertiary : toneColor;
  // The order of the style array matters: the active fill comes last and so replaces the resting
  // background, also on a selected pill. A disabled pill skips it and keeps its resting fill.
  return (
    <ChipBox
      {...pill}
      selected={selected}
      style={(state) => [
        isTag ? styles.tag : styles.pill,
        { backgroundColor: isTag ? palette.modal.tag : colors.bg },
        !disabled && isActiveState(state) && { backgroundColor: palette.surface3 },
      ]}
    >
      {pill.loading ? (
        <PaintedSpinner size={12} color={palette.textSecondary} />
      ) : icon ? (
        <ControlIcon name={icon} size={14} color={iconColor} />
      ) : null}
      <ControlText
        controlLabel
        size={FONT_SIZES.sm}
        color={fg}
        numberOfLines={isTag ? undefined : 1}
        style={styles.label}
      >
        {label}
      </ControlText>
    </ChipBox>
  );
}

/**
 * `selected` is tested first, so it overrides the variant: a selected accent pill gets `text` on
 * `surface2`, not the accent tint. The final case returns the same pair, so a neutral pill looks
 * alike whether selected or not.
 */
function pillColors({ selected, variant }: PillProps, palette: ZodaPalette) {
  if (selected) return { fg: palette.text, bg: palette.surface2 };
  if (variant === "accent") return { fg: palette.accentText, bg: palette.accentTint };
  if (variant === "quiet") return { fg: palette.textSecondary, bg: "transparent" };
  return { fg: palette.text, bg: palette.surface2 };
}

/**
 * `variant` is left out because `ControlChip` derives it from the selection.
 */
export interface ControlChipProps extends Omit<PillProps, "variant"> {
  /** Shown also when it is zero. */
  readonly count?: number;
  /** An alias of `selected`. */
  readonly active?: boolean;
}

/** One of a row of alternatives. */
export function ControlChip({ count, active, ...chip }: ControlChipProps): ReactElement {
  const unified = useUnifiedLook();
  // `selected` wins whenever it is given, even as false: `selected={false} active` is unselected.
  // `active` counts only when `selected` is undefined or null.
  const selected = chip.selected ?? active ?? false;
  // The test is against undefined, so a count of 0 still picks `CountedChip`. Without a count and
  // outside the unified look, the chip is a `Pill` that is transparent at rest until selected.
  return unified || count !== undefined ? (
    <CountedChip {...chip} selected={selected} count={count} />
  ) : (
    <Pill {...chip} selected={selected} variant={selected ? "neutral" : "quiet"} />
  );
}

/**
 * Takes `selected` already resolved from the alias, and passes the remaining props to `ChipBox`,
 * which reads just the ones it needs.
 */
function CountedChip({ count, ...chip }: Omit<ControlChipProps, "active">): ReactElement {
  const palette = useZodaTheme();
  const { label, icon, selected = false, disabled = false } = chip;
  // Comparing with undefined keeps a zero visible: label "Open" with count 0 is drawn with "0" and
  // announced as "Open 0". An explicit `accessibilityLabel` replaces that whole text, count
  // included.
  const hasCount = count !== undefined;
  const enabledColor = selected ? palette.text : palette.muted;
  const color = disabled ? palette.textTertiary : enabledColor;
  // This fill also stays during hover or press if the chip is selected or disabled; `chipHover` is
  // for chips that can still be chosen.
  const restFill = selected ? palette.chipOn : palette.chipRest;
  return (
    <ChipBox
      {...chip}
      selected={selected}
      accessibilityLabel={chip.accessibilityLabel ?? (hasCount ? `${label} ${count}` : label)}
      style={(state) => [
        styles.chip,
        {
          backgroundColor:
            !selected && !disabled && isActiveState(state) ? palette.chipHover : restFill,
        },
      ]}
    >
      {icon ? <ControlIcon name={icon} size={14} color={color} /> : null}
      <ControlText
        controlLabel
        size={FONT_SIZES.sm}
        color={color}
        numberOfLines={1}
        style={styles.label}
      >
        {label}
      </ControlText>
      {hasCount && (
        <ControlText
          controlLabel
          size={FONT_SIZES.sm}
          color={disabled ? palette.textTertiary : palette.muted}
        >
          {count}
        </ControlText>
      )}
    </ChipBox>
  );
}

/** A button if `onPress` is given, otherwise a plain labelled view. */
function ChipBox({
  label,
  accessibilityLabel,
  selected,
  disabled = false,
  loading = false,
  onPress,
  testID,
  style,
  children,
}: PillProps & {
  /**
   * A function, because the button form calls it again with each interaction state. The plain view
   * calls it once per render with an empty state.
   */
  readonly style: (state: ControlInteractionState) => (ViewStyle | false)[];
  readonly children: ReactNode;
}): ReactElement {
  // A view without `onPress` gets just the explicit `accessibilityLabel`; the button form falls
  // back to `label`.
  if (!onPress) {
    return (
      <View testID={testID} aria-label={accessibilityLabel} style={[styles.box, style({})]}>
        {children}
      </View>
    );
  }
  // `loading` disables the button as well as marking it busy, so a second press cannot start the
  // same work again while the caller keeps it set.
  return (
    <ControlPressable
      role="button"
      aria-label={accessibilityLabel ?? label}
      aria-selected={selected}
      aria-busy={loading}
      disabled={disabled || loading}
      hitSlop={touchHitSlop(36)}
      onPress={onPress}
      testID={testID}
      style={(state) => [styles.box, style(state)]}
    >
      {children}
    </ControlPressable>
  );
}

/**
 * The `chip` radius is half its height at both densities (28 and 14, 36 and 18), so change them
 * together to keep the ends round. `tag` has a minimum height instead of a fixed one because its
 * label may wrap, while pill and chip labels are cut to one line.
 */
const styles = StyleSheet.create({
  box: {
    ...controlHugStyle(),
    maxWidth: "100%",
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: SPACING.s,
  },
  label: { flexShrink: 1 },
  tag: {
    minHeight: 22,
    paddingHorizontal: TAG_PADDING_X,
    paddingVertical: TAG_PADDING_Y,
    borderRadius: TAG_RADIUS,
  },
  pill: {
    height: byDensity(26, 36),
    paddingHorizontal: SPACING.md,
    borderRadius: RADIUS.pill,
  },
  chip: {
    height: byDensity(28, 36),
    paddingHorizontal: SPACING.lg,
    borderRadius: byDensity(14, 18),
  },
});
