/*
 * Draws a bar that slides across a clipped track to show that loading goes on, not how far it has
 * come. One animated value drives it: the cycle's value, from 0 to 1, is mapped to a horizontal
 * offset. With reduced motion the offset is left out and the bar rests in the middle.
 */
import { useCycle } from "@zanvo/zoda/startupVisuals/indicatorParts";
import { useReducedMotionPreference } from "@zanvo/zoda/ui/motion/motionPrimitives";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { Animated, Easing, StyleSheet, View } from "react-native";

const PASS_MS = 1250;
/** The bar's offsets, from left of the track to right of it. */
const PASS = [-110, 205];
/**
 * Gives 0.5 at 0.5 but just 0.0625 at 0.25, so a pass starts and ends gently.
 */
const slowAtBothEnds = Easing.inOut(Easing.cubic);

/** An indeterminate progress bar. */
export function BootstrapProgressBar(): ReactElement {
  const { accent, fill } = useZodaTheme();
  const isStill = useReducedMotionPreference();
  const time = useCycle(PASS_MS, isStill, slowAtBothEnds);
  // The mapping is linear: 0 gives -110 and 0.5 gives 47.5. In a track of 300 the bar is 102 wide,
  // so at -110 it lies wholly outside the clipped area.
  const translateX = time.interpolate({ inputRange: [0, 1], outputRange: PASS });
  return (
    <View
      accessible
      role="progressbar"
      aria-label="Loading Zanvo Zoda"
      aria-busy
      style={[styles.track, { backgroundColor: fill }]}
    >
      <Animated.View
        style={[
          styles.bar,
          { backgroundColor: accent },
          isStill ? styles.resting : { transform: [{ translateX }] },
        ]}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  track: {
    width: "100%",
    maxWidth: 300,
    height: 4,
    borderRadius: RADIUS.pill,
    overflow: "hidden",
  },
  bar: { width: "34%", height: "100%", borderRadius: RADIUS.pill },
  resting: { alignSelf: "center" },
});
