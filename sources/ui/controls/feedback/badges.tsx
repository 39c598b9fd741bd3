/*
 * Draws two kinds of badge: a tinted tag that sits in the layout, and a counter laid over the
 * corner of its parent. Both take the current palette from the theme hook and turn a tone into a
 * foreground and background pair, each through its own function because their tones differ. The
 * tag always renders, while the counter renders nothing unless its count is at least 1 or marked
 * as unknown.
 */
import type { ReactElement } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";
import { ZODA_THEME, type ZodaPalette } from "../../theme/zodaTheme";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { STRIP_BADGE_INK_ON_UNREAD } from "../../tokens/colorConstants";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { ControlIcon, ControlText, controlHugStyle } from "../text/controlText";

/**
 * The tag's measures are exported, so other code can match its shape without repeating the
 * numbers.
 */
export const TAG_RADIUS = 5;
export const TAG_PADDING_X = 8;
export const TAG_PADDING_Y = 2;

/** The size inside the ring. */
export const COUNT_BADGE_SIZE = 16;
export const COUNT_BADGE_FONT_SIZE = 11;
/**
 * Drawn as a border on every side, so the badge's full height is 16 + 2 × 2 = 20.
 */
export const COUNT_BADGE_RING = 2;

export type BadgeTone = "neutral" | "info" | "success" | "warn" | "danger";

/**
 * The foreground colours the text, and in a tag also the warning glyph; the background fills the
 * badge.
 */
export interface BadgeColors {
  readonly fg: string;
  readonly bg: string;
}

/**
 * Called without a palette it uses the fixed default, so a component that must follow the active
 * theme has to pass its own.
 */
export function badgeColors(
  tone: BadgeTone = "neutral",
  palette: ZodaPalette = ZODA_THEME,
): BadgeColors {
  switch (tone) {
    case "info":
      return { fg: palette.info, bg: palette.infoTint };
    case "success":
      return { fg: palette.success, bg: palette.successTint };
    case "warn":
      return { fg: palette.warn, bg: palette.warnTint };
    case "danger":
      return { fg: palette.danger, bg: palette.dangerTint };
    // Neutral has no case of its own and ends here, with the palette's tag fill instead of a
    // status tint.
    default:
      return { fg: palette.textSubtle, bg: palette.modal.tag };
  }
}

export interface ControlBadgeProps {
  readonly label: string;
  readonly tone?: BadgeTone;
}

/** A short label on a tinted fill. */
export function ControlBadge({ label, tone = "neutral" }: ControlBadgeProps): ReactElement {
  // Passing the hook's palette redraws the tag in the right colours when the theme changes.
  const { fg, bg } = badgeColors(tone, useZodaTheme());
  return (
    <View
      style={{
        ...controlHugStyle(),
        flexDirection: "row",
        alignItems: "center",
        gap: SPACING.xs,
        maxWidth: "100%",
        borderRadius: TAG_RADIUS,
        paddingHorizontal: TAG_PADDING_X,
        paddingVertical: TAG_PADDING_Y,
        backgroundColor: bg,
      }}
    >
      {tone === "warn" && <ControlIcon name="warning" size={12} color={fg} />}
      <ControlText
        controlLabel
        size={FONT_SIZES.xs}
        color={fg}
        style={{ flexShrink: 1, minWidth: 0 }}
      >
        {label}
      </ControlText>
    </View>
  );
}

/**
 * Separate from the tag tones: a counter fills with a solid colour and has no info, success or
 * warning form.
 */
export type CountBadgeTone = "accent" | "neutral" | "danger";

export interface CountBadgeProps {
  readonly count: number;
  /**
   * Defaults to accent.
   */
  readonly tone?: CountBadgeTone;
  /** Overhang the corner less, for a control with no space around it. */
  readonly inset?: boolean;
  /** The background colour behind the badge. */
  readonly ringColor?: string;
  /** Shows "?" for a count that is not known. */
  readonly unknown?: boolean;
  /**
   * Applied after the badge's own styles, so it can override the position or any other value set
   * there.
   */
  readonly style?: StyleProp<ViewStyle>;
  readonly testID?: string;
}

/**
 * A counter over its parent's top right corner. It is hidden from assistive technology, so the
 * parent control must include the count in its own label.
 */
export function CountBadge({
  count,
  tone = "accent",
  inset = false,
  ringColor,
  unknown = false,
  style,
  testID,
}: CountBadgeProps): ReactElement | null {
  // The hook has to run before the early return below, since hooks must be called in the same
  // order on every render, including when the count drops to 0.
  const palette = useZodaTheme();
  const whole = Math.floor(count);
  // Written as "not greater than 0" so that NaN is caught too: NaN <= 0 is false and would let it
  // through. A count of 0.7 is floored to 0 and also shows nothing, whereas an unknown count
  // passes whatever its number is.
  if (!unknown && !(whole > 0)) return null;
  const { fg, bg } = countColors(tone, palette);
  // Negative offsets push the badge outside the parent's top and right edges.
  const overhang = inset ? -2 : -6;
  return (
    <View
      testID={testID}
      aria-hidden
      style={[
        {
          position: "absolute",
          top: overhang,
          right: overhang,
          // Without this, a phone clips the count when the parent is narrower than the badge.
          marginLeft: -32,
          minWidth: COUNT_BADGE_SIZE + 2 * COUNT_BADGE_RING,
          height: COUNT_BADGE_SIZE + 2 * COUNT_BADGE_RING,
          paddingHorizontal: SPACING.xs,
          borderWidth: COUNT_BADGE_RING,
          borderColor: ringColor ?? palette.background,
          borderRadius: RADIUS.pill,
          alignItems: "center",
          justifyContent: "center",
          backgroundColor: bg,
          pointerEvents: "none",
        },
        style,
      ]}
    >
      <ControlText
        size={COUNT_BADGE_FONT_SIZE}
        color={fg}
        numberOfLines={1}
        style={[
          Typography.text(COUNT_BADGE_FONT_SIZE, "semiBold"),
          { fontVariant: ["tabular-nums"] },
        ]}
      >
        {unknown ? "?" : whole > 99 ? "99+" : String(whole)}
      </ControlText>
    </View>
  );
}

/**
 * Accent is the fallthrough result, so a tone added to the type without a branch here would be
 * drawn as accent. Danger takes its ink from a constant, not from the palette, so that ink is the
 * same in every theme.
 */
function countColors(tone: CountBadgeTone, palette: ZodaPalette): BadgeColors {
  if (tone === "danger") return { fg: STRIP_BADGE_INK_ON_UNREAD, bg: palette.danger };
  if (tone === "neutral") return { fg: palette.textSecondary, bg: palette.fill };
  return { fg: palette.onAccent, bg: palette.accent };
}
