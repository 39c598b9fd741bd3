/** The animated dots that show that an agent is busy. */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useReducedMotionPreference } from "@zanvo/zoda/ui/motion/reducedMotion";
import { memo, type ReactElement, type ReactNode, useEffect, useState } from "react";
import { Animated, Easing, type EasingFunction, StyleSheet, Text, View } from "react-native";
import { agentMessageFrameStyles } from "../messages/messageFrameStyles";
import { useAgentUiTheme } from "../runtime/agentUiTheme";

/**
 * Start delays in milliseconds, one dot for each. They double as React keys, so they must differ.
 * Each applies once, and as the cycles are equally long the dots stay staggered.
 */
const PULSE_DELAYS_MS = [0, 220, 440];
const BOUNCE_DELAYS_MS = [0, 160, 320];
/**
 * Both the starting value and the low point of a pulse, so a new cycle begins where the last one
 * ended.
 */
const DIM_OPACITY = 0.25;

/**
 * The native driver handles opacity and transforms but not layout properties, so a value animated
 * through here must not drive a height or margin.
 */
function timing(value: Animated.Value, toValue: number, duration: number, easing: EasingFunction) {
  return Animated.timing(value, { toValue, duration, easing, useNativeDriver: isNativeBuild });
}

/**
 * One cycle lasts 550 + 550 = 1100 ms.
 */
function pulse(opacity: Animated.Value): Animated.CompositeAnimation {
  const easing = Easing.inOut(Easing.quad);
  return Animated.sequence([
    timing(opacity, 1, 550, easing),
    timing(opacity, DIM_OPACITY, 550, easing),
  ]);
}

/**
 * Negative offsets move the dot up. The last step goes from 0 to 0 and only holds the dot still,
 * so it rests for 600 of the 1200 ms in each cycle.
 */
function bounce(offset: Animated.Value): Animated.CompositeAnimation {
  return Animated.sequence([
    timing(offset, -4, 300, Easing.out(Easing.quad)),
    timing(offset, 0, 300, Easing.in(Easing.quad)),
    timing(offset, 0, 600, Easing.linear),
  ]);
}

interface DotProps {
  readonly active: boolean;
  readonly delay: number;
  readonly color: string;
}

/** A value that repeats `cycle` after a start delay while active. Reduced motion keeps it at `rest`. */
function useLoopedValue(
  initial: number,
  cycle: (value: Animated.Value) => Animated.CompositeAnimation,
  { active, delay }: DotProps,
  rest = initial,
): Animated.Value {
  // The lazy state creates the value once and keeps it across renders, so a running animation
  // never loses its target.
  const [value] = useState(() => new Animated.Value(initial));
  const isStill = useReducedMotionPreference();
  // cycle is a dependency, so it must keep its identity, as the module-level pulse and bounce do.
  // A function written inline would restart the loop on each render.
  useEffect(() => {
    // If motion is turned down during a cycle, the cleanup of the previous run has already stopped
    // the animation, so nothing overwrites the resting value.
    if (isStill) return value.setValue(rest);
    // Leaves the value wherever the last cycle was stopped. A caller that needs a fixed resting
    // place sets it itself, as BouncingDot does.
    if (!active) return;
    let running: Animated.CompositeAnimation | undefined;
    const run = (): void => {
      running = cycle(value);
      // stop() also calls back, but with finished false, so the loop ends there instead of
      // starting another cycle.
      running.start(({ finished }) => finished && run());
    };
    const timer = setTimeout(run, delay);
    // Covers both stages: before the delay is over only the timer exists, and afterwards running
    // holds the current cycle.
    return () => {
      clearTimeout(timer);
      running?.stop();
    };
  }, [active, isStill, rest, delay, cycle, value]);
  return value;
}

function PulsingDot(props: DotProps): ReactElement {
  // With reduced motion the dots stay at full opacity, not at the dim value they start from.
  const opacity = useLoopedValue(DIM_OPACITY, pulse, props, 1);
  return <Animated.View style={[styles.dot, { backgroundColor: props.color, opacity }]} />;
}

function BouncingDot(props: DotProps): ReactElement {
  const translateY = useLoopedValue(0, bounce, props);
  // A dot stopped in mid-air would hang there, for example at -3. The hook's cleanup runs before
  // this effect, so the 0 stays.
  useEffect(() => {
    if (!props.active) translateY.setValue(0);
  }, [props.active, translateY]);
  const look = { backgroundColor: props.color, transform: [{ translateY }] };
  return <Animated.View style={[styles.dot, look]} />;
}

export interface AgentTypingIndicatorProps {
  readonly visible: boolean;
  /** Leaves the pill's room empty while it is hidden, so that nothing moves when more is to come. */
  readonly keepsRoom?: boolean;
  readonly maxWidth?: number;
  readonly dotColor?: string;
  readonly backgroundColor?: string;
  readonly borderColor?: string;
}

/** A pill of three pulsing dots. It stays mounted while hidden, so that it can fade in. */
export const AgentTypingIndicator = memo(function AgentTypingIndicator({
  visible,
  keepsRoom = false,
  maxWidth,
  dotColor,
  backgroundColor,
  borderColor,
}: AgentTypingIndicatorProps) {
  const { colors } = useAgentUiTheme();
  // Starts at its target, so an indicator that mounts visible appears without a fade.
  const [opacity] = useState(() => new Animated.Value(visible ? 1 : 0));
  useEffect(() => {
    const fade = timing(opacity, visible ? 1 : 0, 180, Easing.out(Easing.quad));
    fade.start();
    // Stops a fade that is still under way when visible flips, so the next one starts from the
    // opacity reached so far.
    return () => fade.stop();
  }, [opacity, visible]);

  const fill = {
    backgroundColor: backgroundColor ?? colors.surfaceHighest,
    borderColor: borderColor ?? colors.border,
  };
  const color = dotColor ?? colors.textSecondary;
  // Hiding without keepsRoom sets the height to 0 in the same render, while the opacity takes 180
  // ms to fall.
  return (
    <View
      aria-hidden={!visible}
      style={[
        agentMessageFrameStyles.messageContainer,
        styles.pillRow,
        !visible && !keepsRoom && styles.collapsed,
      ]}
    >
      <View style={[agentMessageFrameStyles.messageContent, { maxWidth }]}>
        <Animated.View
          role="progressbar"
          aria-label="The agent is working"
          style={[styles.pill, fill, { opacity }]}
        >
          {PULSE_DELAYS_MS.map((delay) => (
            <PulsingDot key={delay} active={visible} delay={delay} color={color} />
          ))}
        </Animated.View>
      </View>
    </View>
  );
});

/**
 * While inactive the dots stay on screen, level and still.
 */
export const TypingDots = memo(function TypingDots({
  active = true,
  color,
}: {
  readonly active?: boolean;
  readonly color?: string;
}) {
  const { colors } = useAgentUiTheme();
  return (
    <View testID="typing-dots" style={styles.dots}>
      {BOUNCE_DELAYS_MS.map((delay) => (
        <BouncingDot
          key={delay}
          active={active}
          delay={delay}
          color={color ?? colors.textSecondary}
        />
      ))}
    </View>
  );
});

export interface TypingIndicatorProps {
  readonly avatar?: ReactNode;
  readonly name: string;
  /**
   * Left out when null or empty. Name "Agent", model "m1" and activity "is writing" read "Agent
   * m1  is writing", and without a model "Agent  is writing".
   */
  readonly model?: string | null;
  readonly activity: string;
  readonly textColor?: string;
  /**
   * Colours the dots too, unless dotColor is given.
   */
  readonly mutedColor?: string;
  readonly dotColor?: string;
}

/** One line that names who is busy with what. */
export const TypingIndicator = memo(function TypingIndicator({
  avatar,
  name,
  model,
  activity,
  textColor,
  mutedColor,
  dotColor,
}: TypingIndicatorProps) {
  const { colors, typography } = useAgentUiTheme();
  const muted = mutedColor ?? colors.textSecondary;
  // The spoken label leaves the model out, though the line shows it.
  return (
    <View
      role="progressbar"
      aria-label={`${name} ${activity}`}
      testID="typing-indicator"
      style={styles.row}
    >
      {avatar}
      <Text numberOfLines={1} style={[typography.body, styles.line, { color: muted }]}>
        <Text style={[styles.name, { color: textColor ?? colors.text }]}>{name}</Text>
        {model ? `  ${model}  ${activity}` : `  ${activity}`}
      </Text>
      <TypingDots color={dotColor ?? muted} />
    </View>
  );
});

/**
 * The hidden overflow of pillRow is what clips the pill once collapsed takes its height. In dots,
 * a height of 14 leaves (14 - 5) / 2 = 4.5 above a centred dot, enough for the bounce of 4.
 */
const styles = StyleSheet.create({
  pillRow: { overflow: "hidden", pointerEvents: "none" },
  collapsed: { height: 0 },
  pill: {
    alignSelf: "flex-start",
    flexDirection: "row",
    gap: 4,
    marginHorizontal: 16,
    marginVertical: 8,
    paddingHorizontal: 12,
    paddingVertical: 9,
    borderRadius: 999,
    borderWidth: 1,
  },
  dot: { width: 5, height: 5, borderRadius: 2.5 },
  dots: { height: 14, flexDirection: "row", alignItems: "center", gap: 3 },
  row: { flexDirection: "row", alignItems: "center", gap: 8, flexShrink: 1, minWidth: 0 },
  line: { fontSize: 12.5, lineHeight: 16, fontWeight: "400", flexShrink: 1 },
  name: { fontWeight: "600" },
});
