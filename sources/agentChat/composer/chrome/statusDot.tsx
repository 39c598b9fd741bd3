/*
 * Draws a small round dot that pulses on request, unless the user prefers reduced motion. One
 * opacity value lives as long as the component, and an effect runs either the pulse loop or a
 * short fade on it.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useReducedMotionPreference } from "@zanvo/zoda/ui/motion/reducedMotion";
import { type ReactElement, useEffect, useState } from "react";
import { Animated, type StyleProp, type ViewStyle } from "react-native";

export interface StatusDotProps {
  readonly color: string;
  readonly isPulsing?: boolean;
  readonly size?: number;
  readonly style?: StyleProp<ViewStyle>;
}

export function StatusDot({ color, isPulsing, size = 6, style }: StatusDotProps): ReactElement {
  const [opacity] = useState(() => new Animated.Value(1));
  // The hook stands left of `&&` so that it runs on every render.
  const pulses = !useReducedMotionPreference() && isPulsing;

  useEffect(() => {
    const fade = (toValue: number, duration: number) =>
      Animated.timing(opacity, { toValue, duration, useNativeDriver: isNativeBuild });
    // One pulse takes 1.8 seconds. The other branch brings a dot stopped at, say, 0.6 back to full
    // opacity.
    const animation = pulses
      ? Animated.loop(Animated.sequence([fade(0.35, 900), fade(1, 900)]))
      : fade(1, 160);
    animation.start();
    return () => animation.stop();
  }, [opacity, pulses]);

  return (
    <Animated.View
      style={[
        { width: size, height: size, borderRadius: size / 2, backgroundColor: color, opacity },
        style,
      ]}
    />
  );
}
