/** The ring before a session's title: running, needs attention, unread or read. */
import { onReducedMotionChange, prefersReducedMotion } from "@zanvo/zoda/platform/accessibility";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { LineIcon } from "@zanvo/zoda/ui/icons/lineIconWrapper";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { type ComponentProps, type ReactElement, useEffect, useState } from "react";
import { Animated, Easing, StyleSheet, View } from "react-native";
import Svg, { Circle } from "react-native-svg";
import { useSessionUnread } from "./readMarkers";
import { deriveSessionActivityStatus, type MarkedSession } from "./sessionActivity";
import { sessionKey, useSessionColor } from "./sessionColors";

const TURN_MS = 1000;

export interface SessionMarkProps {
  readonly session: MarkedSession;
  readonly size?: number;
  /** Overrides the read markers. */
  readonly unread?: boolean;
  /** Overrides the session's activity status. */
  readonly running?: boolean;
  /** Defaults to the session's accent colour. */
  readonly color?: string;
}

/**
 * Joins the session's status, the read markers and its colour into one ring, each replaceable by a
 * prop. Running takes precedence: it hollows and dims the ring and adds the arc, while unread
 * remains only in the hint and the test ID.
 */
export function SessionMark({ session, size = 16, ...forced }: SessionMarkProps): ReactElement {
  const status = deriveSessionActivityStatus(session);
  // The override goes in as an argument because the hook has to run on every render, whether or
  // not it is given.
  const unread = useSessionUnread(session, forced.unread);
  const accent = useSessionColor(sessionKey(session));
  // An explicit false counts, so it hides the arc even for a session that is thinking.
  const running = forced.running ?? status === "running";
  // The statuses error and warning do not change the ring, which then shows just unread or read.
  const awaiting = status === "awaiting";
  const color = forced.color ?? accent;
  const box = { width: size, height: size };
  return (
    <View testID="session-mark" style={[styles.mark, box]}>
      <View
        accessible
        role="img"
        aria-label={markLabel(running, unread, awaiting)}
        accessibilityHint={running && unread ? "Unread messages" : undefined}
        testID={unread && session.id ? `session-unread-${session.id}` : undefined}
        style={box}
      >
        <Ring
          size={size}
          stroke={color}
          fill={!running && (unread || awaiting) ? color : "none"}
          opacity={running ? 0.35 : 1}
        />
        {running && <RunningArc size={size} color={color} />}
      </View>
    </View>
  );
}

export function SessionFailureMark(): ReactElement {
  const { danger } = useZodaTheme();
  return (
    <LineIcon
      name="alert-triangle"
      size={14}
      color={danger}
      testID="session-failed"
      accessibilityLabel="Failed"
    />
  );
}

/**
 * The order decides: a session that is both unread and awaiting is labelled Unread, although
 * either one fills the ring.
 */
function markLabel(running: boolean, unread: boolean, awaiting: boolean): string {
  if (running) return "Running";
  if (unread) return "Unread";
  return awaiting ? "Needs your attention" : "Read";
}

/**
 * Draws in a view box of 16 units, so radius and stroke scale with the size: at 32 the radius of 4
 * becomes 8. Props spread last can replace the defaults.
 */
function Ring({
  size,
  ...circle
}: ComponentProps<typeof Circle> & { readonly size: number }): ReactElement {
  return (
    <Svg width={size} height={size} viewBox="0 0 16 16">
      <Circle cx={8} cy={8} r={4} strokeWidth={1.6} {...circle} />
    </Svg>
  );
}

function RunningArc(props: { readonly size: number; readonly color: string }): ReactElement {
  const mayMove = useMotionAllowed();
  // The lazy initialiser keeps one value across renders, so the running loop and the view stay
  // attached to the same object.
  const [turn] = useState(() => new Animated.Value(0));

  useEffect(() => {
    // Puts the arc back at 0 degrees, where it rests if motion is not allowed.
    turn.setValue(0);
    if (!mayMove) return undefined;
    const loop = Animated.loop(
      Animated.timing(turn, {
        toValue: 1,
        duration: TURN_MS,
        easing: Easing.linear,
        useNativeDriver: isNativeBuild,
        isInteraction: false,
      }),
    );
    loop.start();
    // Runs on unmount and before the effect runs again, so two loops never drive the value at
    // once.
    return () => loop.stop();
  }, [mayMove, turn]);

  // 0 and 360 degrees look the same, which hides the jump at the end of each turn.
  const rotate = turn.interpolate({ inputRange: [0, 1], outputRange: ["0deg", "360deg"] });
  // Dash and gap add up to 26 units, more than the circumference of 2π × 4 ≈ 25.1, so a single
  // dash is visible.
  return (
    <Animated.View
      testID="session-mark-arc"
      style={[StyleSheet.absoluteFill, { transform: [{ rotate }] }]}
    >
      <Ring
        size={props.size}
        stroke={props.color}
        fill="none"
        strokeDasharray="7 19"
        strokeLinecap="round"
      />
    </Animated.View>
  );
}

/** Unlike the kit's shared preference, this is false until the device has answered. */
function useMotionAllowed(): boolean {
  const [reduced, setReduced] = useState(true);
  useEffect(() => {
    // Becomes false on a change event or on unmount. Without it, a slow first answer could
    // overwrite a newer value.
    let wantsInitialValue = true;
    // Subscribing before asking means that a change during the wait is not missed.
    const unsubscribe = onReducedMotionChange((value) => {
      wantsInitialValue = false;
      setReduced(value);
    });
    prefersReducedMotion().then(
      (value) => {
        if (wantsInitialValue) setReduced(value);
      },
      () => {
        // The arc stays still if the setting cannot be read.
      },
    );
    return () => {
      wantsInitialValue = false;
      unsubscribe();
    };
  }, []);
  return !reduced;
}

const styles = StyleSheet.create({
  mark: { flexShrink: 0, alignItems: "center", justifyContent: "center" },
});
