/*
 * Draws a round button with a downward arrow that floats over its parent, centred near the lower
 * edge. The arrow is built from plain views, so it needs no icon or image. Whether it is shown,
 * and what a press does, is up to the caller.
 */
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { memo } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";

export interface AgentJumpToLatestPillProps {
  readonly onPress: () => void;
  readonly accessibilityLabel?: string;
  /** The distance from the list's bottom edge. */
  readonly bottom?: number;
  readonly backgroundColor?: string;
  readonly borderColor?: string;
  /**
   * Comes after the hover style, so it wins while the button is both hovered and pressed.
   */
  readonly pressedOpacity?: number;
  readonly hoveredOpacity?: number;
  /**
   * Applied last: an opacity given here also replaces those for hovering and pressing.
   */
  readonly style?: StyleProp<ViewStyle>;
}

export const AgentJumpToLatestPill = memo(function AgentJumpToLatestPill({
  onPress,
  accessibilityLabel = "Jump to latest message",
  bottom = 3,
  backgroundColor = "#090909",
  borderColor = "#27272A",
  pressedOpacity = 0.85,
  hoveredOpacity = 0.95,
  style,
}: AgentJumpToLatestPillProps) {
  // The slop of 6 on each side widens the touch area from 32 to 44.
  return (
    <ControlPressable
      role="button"
      aria-label={accessibilityLabel}
      hitSlop={6}
      onPress={onPress}
      style={({ pressed, hovered }) => [
        styles.pill,
        { bottom, backgroundColor, borderColor },
        hovered && { opacity: hoveredOpacity },
        pressed && { opacity: pressedOpacity },
        style,
      ]}
    >
      <View style={styles.arrow}>
        <View style={styles.stem} />
        <View style={styles.chevron} />
      </View>
    </ControlPressable>
  );
});

/**
 * The chevron is a square with only its right and bottom borders, turned by 45 degrees so that
 * their corner points down. Its negative margin pulls it over the stem: 9 + 8 - 5 makes an arrow
 * 12 high.
 */
const styles = StyleSheet.create({
  pill: {
    position: "absolute",
    alignSelf: "center",
    width: 32,
    height: 32,
    borderRadius: 16,
    borderWidth: 1,
    elevation: 6,
    alignItems: "center",
    justifyContent: "center",
  },
  arrow: { height: 16, alignItems: "center", justifyContent: "center" },
  stem: { width: 2.5, height: 9, borderRadius: 1, backgroundColor: "#FFFFFF" },
  chevron: {
    width: 8,
    height: 8,
    marginTop: -5,
    borderRightWidth: 2.5,
    borderBottomWidth: 2.5,
    borderColor: "#FFFFFF",
    transform: [{ rotate: "45deg" }],
  },
});
