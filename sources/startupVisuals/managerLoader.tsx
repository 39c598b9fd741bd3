import { useReducedMotionPreference } from "@zanvo/zoda/ui/motion/motionPrimitives";
import { type ReactElement, useMemo } from "react";
import { Animated, Easing, type StyleProp, View, type ViewStyle } from "react-native";
import { useCycle } from "./indicatorParts";

const CYCLE_MS = 2400;

/**
 * The side of the design canvas. A dot's `phase` is its lead over the first, as a cycle fraction.
 */
const SQUARE = 520;
const DOT_DIAMETER = 170;
const DOTS = [
  { id: "blue", x: 150, y: 140, color: "#546EFC", phase: 0 },
  { id: "pink", x: 370, y: 140, color: "#E35CE5", phase: 0.75 },
  { id: "purple", x: 150, y: 380, color: "#8E41FC", phase: 0.25 },
  { id: "cyan", x: 370, y: 380, color: "#1BC5F3", phase: 0.5 },
] as const;

const DIMMED_OPACITY = 0.48;
const DIMMED_SCALE = 0.88;
const ease = Easing.bezier(0.45, 0, 0.55, 1);

/**
 * The native driver interpolates only linearly, so the eased curve is split into this many
 * segments.
 */
const CURVE_STEPS = 32;
const steps = Array.from({ length: CURVE_STEPS + 1 }, (_, step) => step / CURVE_STEPS);

export interface ZanvoManagerLoaderProps {
  readonly size?: number;
  readonly style?: StyleProp<ViewStyle>;
}

/** Four dots that light up one after the other, clockwise. */
export function ZanvoManagerLoader({ size = 32, style }: ZanvoManagerLoaderProps): ReactElement {
  const isStill = useReducedMotionPreference();
  const time = useCycle(CYCLE_MS, isStill);
  const curves = useMemo(() => DOTS.map(({ phase }) => dotCurve(time, phase)), [time]);
  const scale = size / SQUARE;
  const diameter = DOT_DIAMETER * scale;
  return (
    <View testID="zanvo-manager-loader" style={[{ width: size, height: size }, style]}>
      {DOTS.map(({ id, x, y, color }, index) => (
        <Animated.View
          key={id}
          testID={`zanvo-manager-loader-${id}`}
          style={[
            {
              position: "absolute",
              left: x * scale - diameter / 2,
              top: y * scale - diameter / 2,
              width: diameter,
              height: diameter,
              borderRadius: diameter / 2,
              backgroundColor: color,
            },
            !isStill && curves[index],
          ]}
        />
      ))}
    </View>
  );
}

function dotCurve(time: Animated.Value, phase: number) {
  const dimming = time.interpolate({
    inputRange: steps,
    outputRange: steps.map((step) => dimmingAt((step + phase) % 1)),
  });
  const between = (bright: number, dimmed: number) =>
    dimming.interpolate({ inputRange: [0, 1], outputRange: [bright, dimmed] });
  return {
    opacity: between(1, DIMMED_OPACITY),
    transform: [{ scale: between(1, DIMMED_SCALE) }],
  };
}

/** 0 at the start of the dot's cycle, where it is brightest; 1 during the middle half. */
function dimmingAt(moment: number): number {
  const fromBrightest = Math.min(moment, 1 - moment);
  return ease(Math.min(1, fromBrightest / 0.25));
}
