/*
 * Loops a bar across a clipped track, moving it with one animated offset. `useIndicatorLoop` gets
 * a function that resets the offset and then returns either the loop or, when the user prefers
 * reduced motion, null.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import {
  useIndicatorLoop,
  useReducedMotionPreference,
} from "@zanvo/zoda/ui/motion/motionPrimitives";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useState } from "react";
import { Animated, Easing, StyleSheet, View } from "react-native";

const PASS_MS = 1250;
/** From before the track to behind it. */
const PASS = [-110, 205] as const;

/** Says that something goes on, and not how far it is. */
export function BootstrapProgressBar(): ReactElement {
  const { accent, fill } = useZodaTheme();
  const isStill = useReducedMotionPreference();
  // The state initializer creates the value once; a new one per render would be a changed
  // dependency and set the loop up again.
  const [offset] = useState(() => new Animated.Value(PASS[0]));
  useIndicatorLoop(() => {
    offset.setValue(PASS[0]);
    if (isStill) return null;
    return Animated.loop(
      Animated.timing(offset, {
        toValue: PASS[1],
        duration: PASS_MS,
        easing: Easing.inOut(Easing.cubic),
        useNativeDriver: isNativeBuild,
        isInteraction: false,
      }),
    );
  }, [offset, isStill]);
  return (
    <View
      accessible
      role="progressbar"
      aria-label="Loading Zanvo Zoda"
      aria-busy
      style={[styles.track, { backgroundColor: fill }]}
    >
      <Animated.View
        style={[styles.bar, { backgroundColor: accent, transform: [{ translateX: offset }] }]}
      />
    </View>
  );
}

/**
 * On a 300-wide track the bar is 102 wide, so at offset -110 its right edge lies at -8, which
 * `overflow` hides.
 */
const styles = StyleSheet.create({
  track: {
    width: "100%",
    maxWidth: 300,
    height: 4,
    borderRadius: RADIUS.pill,
    overflow: "hidden",
  },
  bar: { width: "34%", height: "100%", borderRadius: RADIUS.pill },
});
