// Small pieces for list entries: reorder arrows, a text link, a hover surface and an icon well.

import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { type ReactElement, type ReactNode, useContext } from "react";
import { type GestureResponderEvent, StyleSheet, Text, View, type ViewProps } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { CARD_RADIUS, CONTROL_RADIUS } from "../../tokens/kitMetrics";
import { SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { ControlPressable } from "../interaction";
import { ListCardHover } from "../lists/listCard";
import type { PaletteColor } from "../styles/paletteColor";
import { KitIcon } from "../text/kitIcon";
import { ControlIconButton } from "./buttons";
import { HoverReveal, useAreaAttention } from "./hoverReveal";

export interface PriorityActionsProps {
  /** The entry's name. */
  readonly label: string;
  /** The entry's zero-based position in its list. */
  readonly index: number;
  /**
   * The length of the whole list, used for the spoken position and to find the last entry.
   */
  readonly count: number;
  readonly onMoveUp: () => void;
  readonly onMoveDown: () => void;
  readonly disabled?: boolean;
}

/** Arrows that move an entry up and down. Inside a list card they appear only on hover or focus. */
export function PriorityActions({
  label,
  index,
  count,
  onMoveUp,
  onMoveDown,
  disabled = false,
}: PriorityActionsProps): ReactElement {
  const palette = useZodaTheme();
  // Three cases matter here: false hides the arrows, true shows them, and any other value, as
  // found outside a card, shows them too. Testing for truthiness instead could hide the arrows
  // outside a card.
  const cardHovered = useContext(ListCardHover);
  // Just the focus is used from this area, as hover comes from the card. Keyboard focus on one
  // arrow reveals both.
  const { focused, bind } = useAreaAttention();
  const place = index + 1;
  // Each arrow has its own `HoverReveal`, so the number between them stays visible and does not
  // move when the arrows appear.
  const arrow = (direction: "up" | "down", isAtEnd: boolean, move: () => void) => (
    <HoverReveal revealed={cardHovered !== false || focused}>
      <ControlIconButton
        icon={`arrow-${direction}`}
        size="sm"
        accessibilityLabel={`Move ${label} ${direction}`}
        disabled={disabled || isAtEnd}
        onPress={(event) => {
          // Do not let the press reach an enclosing row.
          event.stopPropagation?.();
          // `onMoveUp` and `onMoveDown` get no event, so propagation has to be stopped here and
          // not by the caller.
          move();
        }}
      />
    </HoverReveal>
  );
  // With a count of 3, index 0 disables "up" and index 2 disables "down"; with a count of 1, both
  // are disabled. Index 1 shows "#2" and is announced as "priority 2 of 3".
  return (
    <View {...bind} style={styles.priority}>
      {arrow("up", index === 0, onMoveUp)}
      <Text
        // Browsers announce `aria-label` only on an element with a role.
        role={isNativeBuild ? undefined : "img"}
        aria-label={`${label} priority ${place} of ${count}`}
        style={[styles.place, { color: palette.textFaint }]}
      >
        {`#${place}`}
      </Text>
      {arrow("down", index >= count - 1, onMoveDown)}
    </View>
  );
}

export interface TextLinkProps {
  readonly children?: ReactNode;
  readonly onPress: (event: GestureResponderEvent) => void;
  /** Read by assistive technology instead of the text. */
  readonly label?: string;
}

/**
 * Without `label` no `aria-label` is set, and the visible text names the link.
 */
export function TextLink({ children, onPress, label }: TextLinkProps): ReactElement {
  const { text } = useZodaTheme();
  return (
    <ControlPressable role="link" aria-label={label} onPress={onPress}>
      <Text style={[styles.link, { color: text }]}>{children}</Text>
    </ControlPressable>
  );
}

/**
 * `style` may set anything but the background, which is applied after it and so wins.
 */
export interface HoverSelectionSurfaceProps extends ViewProps {
  readonly selected?: boolean;
  readonly selectedFill?: string;
  readonly hoverFill?: string;
}

/** A box whose background shows whether it is selected or hovered. */
export function HoverSelectionSurface({
  selected = false,
  selectedFill,
  hoverFill,
  style,
  ...box
}: HoverSelectionSurfaceProps): ReactElement {
  const palette = useZodaTheme();
  const { hovered, bind } = useAreaAttention();
  // `hovered` stays false on devices without hover, so an unselected surface is transparent there.
  const unselected = hovered ? (hoverFill ?? palette.hoverSoft) : "transparent";
  // Selection wins over hover: a selected surface keeps its fill under the pointer.
  const backgroundColor = selected ? (selectedFill ?? palette.accentTint) : unselected;
  // The pointer handlers come after the spread, so they replace any the caller passes in `box`.
  // The focus handlers of `bind` are left out, which leaves the caller's own `onFocus` and
  // `onBlur` in place.
  return (
    <View
      {...box}
      onPointerEnter={bind.onPointerEnter}
      onPointerLeave={bind.onPointerLeave}
      style={[style, { backgroundColor }]}
    />
  );
}

/**
 * `satisfies` checks each name against `PaletteColor` but keeps the literal keys, from which the
 * `tone` prop takes its values.
 */
const WELL_TONES = {
  accent: { background: "accentTint", icon: "accentText" },
  success: { background: "successTint", icon: "success" },
  danger: { background: "dangerTint", icon: "danger" },
  neutral: { background: "fill", icon: "textSubtle" },
} as const satisfies Record<string, Record<"background" | "icon", PaletteColor>>;

export interface IconWellProps {
  readonly icon: string;
  readonly tone?: keyof typeof WELL_TONES;
  /**
   * The side of the square. It also sets the corner radius, which switches to the card radius from
   * 32 up, and the icon size.
   */
  readonly size?: number;
  readonly testID?: string;
}

/** An icon in a tinted square. */
export function IconWell({
  icon,
  tone = "neutral",
  size = 38,
  testID,
}: IconWellProps): ReactElement {
  const palette = useZodaTheme();
  const colors = WELL_TONES[tone];
  // The icon takes 47% of the side, rounded, but at least 16: a well of 38 gives 17.86, so 18,
  // while one of 24 gives 11 and is raised to 16.
  return (
    <View
      testID={testID}
      style={[
        styles.well,
        {
          width: size,
          height: size,
          borderRadius: size >= 32 ? CARD_RADIUS : CONTROL_RADIUS,
          backgroundColor: palette[colors.background],
        },
      ]}
    >
      <KitIcon
        name={icon}
        size={Math.max(16, Math.round(size * 0.47))}
        color={palette[colors.icon]}
      />
    </View>
  );
}

/**
 * The minimum width of `place` keeps the arrows aligned between entries such as "#1" and "#10".
 * `flexShrink: 0` stops a crowded row from squeezing the well out of square.
 */
const styles = StyleSheet.create({
  priority: { flexDirection: "row", alignItems: "center", gap: SPACING.xs },
  place: { ...Typography.text(FONT_SIZES.xs), minWidth: 24, textAlign: "center" },
  link: { ...Typography.text(FONT_SIZES.sm), lineHeight: 19, textDecorationLine: "underline" },
  well: { flexShrink: 0, alignItems: "center", justifyContent: "center" },
});
