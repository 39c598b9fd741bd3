/** Metrics for screens that render their own action buttons. */
import type { TextStyle, ViewStyle } from "react-native";
import { ZODA_THEME } from "../../theme/zodaTheme";
import { CONTROL_RADIUS } from "../../tokens/kitMetrics";
import { Typography } from "../../tokens/typeScale";

/**
 * The `link` entries take the place of the plain ones for the link variant. A standard link
 * therefore gets a padding of 4 and a gap of 8, where other variants get 12 and 6.
 */
export const ACTION_BUTTON = {
  minHeight: 36,
  paddingHorizontal: 12,
  linkPaddingHorizontal: 4,
  radius: CONTROL_RADIUS,
  gap: 6,
  linkGap: 8,
  fontSize: 12,
  iconSize: 14,
  linkIconSize: 16,
} as const;

export const COMPACT_ACTION_BUTTON = {
  minHeight: 28,
  paddingHorizontal: 10,
  linkPaddingHorizontal: 4,
  radius: CONTROL_RADIUS,
  gap: 6,
  linkGap: 6,
  fontSize: 11,
  iconSize: 12,
  linkIconSize: 12,
} as const;

export type ActionButtonVariant = "neutral-solid" | "solid" | "ghost" | "link";
export type ActionButtonSize = "standard" | "compact";

export interface ActionButtonColors {
  readonly fg: string;
  readonly bg: string;
  readonly border: string;
}

/** `active` means hovered or pressed. */
export function actionButtonColors(
  variant: ActionButtonVariant,
  disabled = false,
  active = false,
): ActionButtonColors {
  const palette = ZODA_THEME;
  // This check comes before the variants, so a disabled solid button loses its fill and does not
  // react to `active`.
  if (disabled) {
    return { fg: palette.textFaint, bg: "transparent", border: palette.borderStrong };
  }
  if (variant === "neutral-solid") {
    const bg = active ? palette.textBright : palette.text;
    return { fg: palette.background, bg, border: palette.text };
  }
  if (variant === "solid") {
    const bg = active ? palette.primaryHover : palette.primaryBg;
    return { fg: palette.primaryFg, bg, border: palette.accent };
  }
  // Ghost and link end up here and share their colours. They differ in the padding and gap that
  // `actionButtonStyle` picks.
  const bg = active ? palette.hover : "transparent";
  return { fg: palette.accentText, bg, border: palette.accent };
}

/**
 * The border width is 0, so the `border` colour of `actionButtonColors` is not applied here. A
 * screen that wants an outline has to set both width and colour itself.
 */
export function actionButtonStyle(
  variant: ActionButtonVariant,
  disabled = false,
  active = false,
  size: ActionButtonSize = "standard",
): ViewStyle {
  const metrics = actionButtonMetrics(size);
  const isLink = variant === "link";
  return {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    alignSelf: "flex-start",
    flexShrink: 0,
    gap: isLink ? metrics.linkGap : metrics.gap,
    minHeight: metrics.minHeight,
    paddingHorizontal: isLink ? metrics.linkPaddingHorizontal : metrics.paddingHorizontal,
    paddingVertical: 0,
    borderRadius: metrics.radius,
    borderWidth: 0,
    backgroundColor: actionButtonColors(variant, disabled, active).bg,
  };
}

/**
 * There is no `active` parameter, because hovering or pressing changes `bg` but not `fg` in
 * `actionButtonColors`. If a variant's text colour ever depends on it, this function needs the
 * flag too.
 */
export function actionButtonTextStyle(
  variant: ActionButtonVariant,
  disabled = false,
  size: ActionButtonSize = "standard",
): TextStyle {
  return {
    ...Typography.text(actionButtonMetrics(size).fontSize, "semiBold"),
    color: actionButtonColors(variant, disabled).fg,
  };
}

function actionButtonMetrics(size: ActionButtonSize) {
  return size === "compact" ? COMPACT_ACTION_BUTTON : ACTION_BUTTON;
}
