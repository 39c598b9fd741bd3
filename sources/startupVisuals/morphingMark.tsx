/*
 * Animates a brand's mark from one looping value. The keyframe tables turn that value into
 * opacities, scales and offsets, so the mark, its two glow layers and the four dots stay in step
 * without timers of their own. Each table ends on the values it starts with, which hides the seam
 * of the loop. The first column is also the still picture: under reduced motion the value stays at
 * 0, leaving the full mark without glow or dots.
 */
import { AppBrandMark, useAppBrand } from "@zanvo/zoda/desktop/brandMark";
import { type AppBrand, productMarks } from "@zanvo/zoda/desktop/productMarks";
import { useReducedMotionPreference } from "@zanvo/zoda/ui/motion/motionPrimitives";
import { withAlpha } from "@zanvo/zoda/ui/tokens/colorConstants";
import type { ReactElement, ReactNode } from "react";
import { Animated, StyleSheet, View } from "react-native";
import {
  announcedAsLoading,
  LabelledIndicator,
  type LabelledIndicatorProps,
  useCycle,
} from "./indicatorParts";

/**
 * Turns the fractions below into times: the mark is gone at 0.68, or 4080 ms, and the dots rest in
 * their corners from 4560 to 4920 ms. The tests sample the cycle at fixed times, so a new length
 * must be matched there.
 */
const CYCLE_MS = 6000;

/**
 * Keyframes: `at` holds fractions of the cycle, and values are interpolated linearly in between.
 */
const MARK = {
  at: [0, 0.6, 0.68, 0.88, 0.94, 1],
  scale: [1, 1, 0.18, 0.18, 0.32, 1],
  opacity: [1, 1, 0, 0, 1, 1],
};
/**
 * The glow peaks at 0.38 and is gone by 0.56, before the mark starts to shrink at 0.6. Halfway up,
 * at 0.25, the aura's opacity is 0.33. Every list needs one value for each entry of `at`.
 */
const GLOW = {
  at: [0, 0.12, 0.38, 0.56, 1],
  aura: [0, 0, 0.66, 0, 0],
  core: [0, 0, 0.36, 0, 0],
};
/**
 * The dots fade in from 0.64, while the mark is still fading out, and are back in the centre at
 * 0.94, when the mark is opaque again. They then vanish on top of it as it grows.
 */
const DOT = {
  at: [0, 0.6, 0.64, 0.7, 0.76, 0.82, 0.9, 0.94, 0.98, 1],
  opacity: [0, 0, 0, 0.82, 1, 1, 0.82, 0.78, 0, 0],
  /** A fraction of the distance to the dot's corner. */
  offset: [0, 0, 0, 0.42, 1, 1, 0.42, 0, 0, 0],
  scale: [0.15, 0.15, 0.15, 0.88, 1, 1, 0.88, 0.7, 0.15, 0.15],
};
/** The corner that each of the brand's dots moves to. */
const CORNERS = [
  { dot: 0, x: -1, y: -1 },
  { dot: 1, x: 1, y: 1 },
  { dot: 2, x: -1, y: 1 },
  { dot: 3, x: 1, y: -1 },
] as const;

export interface AppMarkStartupLoadingIndicatorProps extends LabelledIndicatorProps {
  /** Defaults to the page's brand. */
  readonly app?: AppBrand | undefined;
  readonly size?: number;
}

/** The brand's mark glows, bursts into four dots and grows back. */
export function AppMarkStartupLoadingIndicator({
  app,
  size = 60,
  ...label
}: AppMarkStartupLoadingIndicatorProps): ReactElement {
  // Called even when `app` is given, since hooks must run on every render.
  const pageBrand = useAppBrand();
  const brand = app ?? pageBrand;
  const time = useCycle(CYCLE_MS, useReducedMotionPreference());
  const curve = (at: number[], values: number[]) =>
    time.interpolate({ inputRange: at, outputRange: values });
  // The name selects both the opacity curve in `GLOW` and the artwork to draw, so the two must use
  // the same keys.
  const layer = (name: "aura" | "core"): ReactNode => (
    <Animated.View style={[styles.layer, { opacity: curve(GLOW.at, GLOW[name]) }]}>
      <AppBrandMark app={brand} size={size} layer={name} />
    </Animated.View>
  );

  // The floor keeps the dots visible in small marks: size 60 gives 7, while size 40 would give 5
  // and is raised to 6.
  const diameter = Math.max(6, Math.round(size * 0.117));
  // The distance along each axis, not the diagonal: 19.62 for size 60.
  const reach = size * 0.327;
  const { dots } = productMarks[brand];
  return (
    <LabelledIndicator {...label}>
      <View {...announcedAsLoading} style={{ width: size, height: size }}>
        <Animated.View
          testID={`zanvo-startup-morph-${brand}`}
          style={{
            opacity: curve(MARK.at, MARK.opacity),
            transform: [{ scale: curve(MARK.at, MARK.scale) }],
          }}
        >
          {layer("aura")}
          {/* Browsers paint a bare SVG below every positioned layer, here the aura too. */}
          <View>
            <AppBrandMark app={brand} size={size} layer="mark" />
          </View>
          {layer("core")}
        </Animated.View>
        {CORNERS.map(({ dot, x, y }) => {
          const color = dots[dot];
          // `side` is -1 or 1. For size 60 and side -1, the shares 0, 0.42 and 1 become 0, -8.24
          // and -19.62.
          const towards = (side: number) =>
            curve(
              DOT.at,
              DOT.offset.map((share) => share * side * reach),
            );
          // The dots are siblings of the mark, as children would fade and shrink with it. The
          // translations precede the scale, so a dot's size doesn't shorten its path.
          return (
            <Animated.View
              key={dot}
              style={[
                styles.dot,
                {
                  left: (size - diameter) / 2,
                  top: (size - diameter) / 2,
                  width: diameter,
                  height: diameter,
                  borderRadius: diameter / 2,
                  backgroundColor: color,
                  boxShadow: [
                    {
                      offsetX: 0,
                      offsetY: 0,
                      blurRadius: Math.max(3, diameter * 0.6),
                      color: withAlpha(color, 0.8),
                    },
                  ],
                  opacity: curve(DOT.at, DOT.opacity),
                  transform: [
                    { translateX: towards(x) },
                    { translateY: towards(y) },
                    { scale: curve(DOT.at, DOT.scale) },
                  ],
                },
              ]}
            />
          );
        })}
      </View>
    </LabelledIndicator>
  );
}

const styles = StyleSheet.create({
  layer: { position: "absolute", top: 0, left: 0, pointerEvents: "none" },
  dot: { position: "absolute", pointerEvents: "none" },
});
