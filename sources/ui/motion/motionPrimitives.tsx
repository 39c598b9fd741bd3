import { isFiniteNumber } from "@zanvo/zoda/lib/records";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import {
  type DependencyList,
  memo,
  type ReactElement,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { Animated, Easing, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { useZodaTheme } from "../theme/zodaThemeHooks";
import { useReducedMotionPreference } from "./reducedMotion";

export {
  getReducedMotionSnapshot,
  publishReducedMotion,
  subscribeReducedMotion,
  useReducedMotionPreference,
} from "./reducedMotion";

/** All in milliseconds, except `staggerMax` (the largest stagger index) and the two curves. */
export const MOTION = {
  fast: 140,
  normal: 180,
  collapse: 260,
  panel: 260,
  enter: 300,
  list: 300,
  content: 220,
  crossfade: 220,
  chart: 600,
  sessionReveal: 190,
  stagger: 35,
  staggerMax: 8,
  easeOut: "cubic-bezier(0.22, 1, 0.36, 1)",
  ease: "ease",
} as const;

export function clampStaggerIndex(index: unknown): number {
  if (!isFiniteNumber(index)) return 0;
  return Math.min(Math.max(Math.floor(index), 0), MOTION.staggerMax);
}

export function staggerDelayMs(index: unknown): number {
  return clampStaggerIndex(index) * MOTION.stagger;
}

const easing = Easing.out(Easing.cubic);

/** The native driver animates off the JS thread. Browsers do not have it. */
const nativeDriver = isNativeBuild;

const ENTRANCES = {
  "fade-up": { offset: 8, duration: MOTION.enter },
  "fade-in": { offset: 5, duration: MOTION.content },
  "modal-in": { offset: 8, duration: MOTION.panel },
  "list-item": { offset: 6, duration: MOTION.list },
} as const;

interface MovedProps {
  readonly children?: ReactNode;
  readonly style?: StyleProp<ViewStyle>;
}

/**
 * Content that fades in while it rises, once. To play it again, give it a new `key`, as `Crossfade` and
 * `StaggeredEntrance` do.
 */
export function FadeUp({
  children,
  delay = 0,
  style,
  kind = "fade-up",
}: MovedProps & {
  /** An index in a list, not a time. */
  readonly delay?: number;
  readonly kind?: keyof typeof ENTRANCES;
}): ReactElement {
  const reduced = useReducedMotionPreference();
  const entrance = ENTRANCES[kind] ?? ENTRANCES["fade-up"];
  const [wait] = useState(() => staggerDelayMs(delay));
  const [opacity] = useState(() => new Animated.Value(reduced ? 1 : 0));
  const [offset] = useState(() => new Animated.Value(reduced ? 0 : entrance.offset));
  const done = useRef(false);

  useEffect(() => {
    if (reduced) {
      opacity.setValue(1);
      offset.setValue(0);
      done.current = true;
    }
    if (done.current) return;
    const timing = {
      delay: wait,
      duration: entrance.duration,
      easing,
      useNativeDriver: nativeDriver,
    };
    const run = Animated.parallel([
      Animated.timing(opacity, { ...timing, toValue: 1 }),
      Animated.timing(offset, { ...timing, toValue: 0 }),
    ]);
    run.start(({ finished }) => {
      if (finished) done.current = true;
    });
    return () => run.stop();
  }, [reduced, entrance, wait, opacity, offset]);

  return (
    <Animated.View style={[style, { opacity, transform: [{ translateY: offset }] }]}>
      {children}
    </Animated.View>
  );
}

/** Replaces the old content immediately and fades the new content in. */
export function Crossfade({
  contentKey,
  children,
  fill = true,
  style,
}: MovedProps & {
  readonly contentKey: string | number;
  readonly fill?: boolean;
}): ReactElement {
  return (
    <FadeUp key={contentKey} kind="fade-in" style={[fill && styles.fill, style]}>
      {children}
    </FadeUp>
  );
}

/** An item of a list that comes in after those above it; a new `replayKey` plays it again. */
export function StaggeredEntrance({
  index,
  replayKey,
  children,
  style,
}: MovedProps & {
  readonly index: number;
  readonly replayKey?: string | number;
}): ReactElement {
  return (
    <FadeUp
      key={replayKey === undefined ? "__initial" : String(replayKey)}
      kind="list-item"
      delay={index}
      style={style}
    >
      {children}
    </FadeUp>
  );
}

/** Animates between 0 and 1 as `open` changes, and calls `onArrive` when it finishes. */
function useOpenProgress(
  open: boolean,
  useNativeDriver: boolean,
  onArrive?: () => void,
): Animated.Value {
  const reduced = useReducedMotionPreference();
  const [progress] = useState(() => new Animated.Value(open ? 1 : 0));
  /** The last settled state; null while animating. */
  const arrivedAt = useRef<boolean | null>(open);
  const arrive = useEffectEvent(() => {
    arrivedAt.current = open;
    onArrive?.();
  });

  useLayoutEffect(() => {
    if (arrivedAt.current === open) return;
    const toValue = open ? 1 : 0;
    if (reduced) {
      progress.setValue(toValue);
      arrive();
      return;
    }
    arrivedAt.current = null;
    const run = Animated.timing(progress, {
      toValue,
      duration: MOTION.collapse,
      easing,
      useNativeDriver,
    });
    run.start(({ finished }) => {
      if (finished) arrive();
    });
    return () => run.stop();
  }, [open, reduced, progress, useNativeDriver]);

  return progress;
}

/**
 * Opens to its full height immediately and fades in; closes by shrinking, then unmounts its
 * children.
 */
export function Collapse({
  open,
  children,
  style,
}: MovedProps & { readonly open: boolean }): ReactElement | null {
  const [gone, setGone] = useState(!open);
  const [height, setHeight] = useState(0);
  // The native driver cannot animate height, and one view cannot mix drivers.
  const progress = useOpenProgress(open, false, () => setGone(!open));

  if (open && gone) setGone(false);
  if (!open && gone) return null;

  const movement = {
    opacity: progress.interpolate({ inputRange: [0, 0.35, 1], outputRange: [0, 0, 1] }),
    transform: [{ translateY: progress.interpolate({ inputRange: [0, 1], outputRange: [-4, 0] }) }],
  };
  const maxHeight = progress.interpolate({
    inputRange: [0, 1],
    outputRange: [0, Math.max(height, 1)],
  });
  return (
    <Animated.View style={[styles.clipped, style, movement, !open && { maxHeight }]}>
      <View
        onLayout={({ nativeEvent }) => {
          const laidOut = nativeEvent.layout.height;
          if (laidOut > 0 && Math.abs(laidOut - height) > 1) setHeight(laidOut);
        }}
      >
        {children}
      </View>
    </Animated.View>
  );
}

/** Rotates the chevron inside it by 90 degrees while open. */
export function CollapseChevronHost({
  open,
  children,
  style,
}: MovedProps & { readonly open: boolean }): ReactElement {
  const progress = useOpenProgress(open, nativeDriver);
  const rotate = progress.interpolate({ inputRange: [0, 1], outputRange: ["0deg", "90deg"] });
  return (
    <Animated.View style={[styles.chevronBox, style, { transform: [{ rotate }] }]}>
      {children}
    </Animated.View>
  );
}

/** Points right; its host turns it down. */
export const CollapseChevronGlyph = memo(function CollapseChevronGlyph({
  color,
  size = 14,
  strokeWidth = 1.75,
}: {
  readonly color: string;
  readonly size?: number;
  readonly strokeWidth?: number;
}): ReactElement {
  const side = size * 0.44;
  return (
    <View
      aria-hidden
      testID="collapse-chevron-glyph"
      style={[
        styles.chevron,
        {
          width: side,
          height: side,
          borderColor: color,
          borderRightWidth: strokeWidth,
          borderBottomWidth: strokeWidth,
          borderBottomRightRadius: strokeWidth * 0.45,
        },
      ]}
    />
  );
});

const DOTS = [0, 1, 2];
const DOT_DIMMED = 0.35;
const DOT_STILL = 0.6;
const DOT_FADE_MS = 300;
/** Each dot lags the previous one by this much, and rests that much less before the next cycle. */
const DOT_LAG_MS = 140;
const DOT_REST_MS = 400;

export function LoadingDots({ label }: { readonly label: string }): ReactElement {
  const { muted } = useZodaTheme();
  const reduced = useReducedMotionPreference();
  const [dots] = useState(() => DOTS.map(() => new Animated.Value(DOT_DIMMED)));

  useIndicatorLoop(() => {
    if (reduced) return undefined;
    // The pauses are timings too, because `Animated.delay` runs off the native driver and counts as
    // an interaction.
    const step = (dot: Animated.Value, toValue: number, duration: number) =>
      Animated.timing(dot, {
        toValue,
        duration,
        useNativeDriver: nativeDriver,
        isInteraction: false,
      });
    return Animated.loop(
      Animated.parallel(
        dots.map((dot, index) =>
          Animated.sequence([
            step(dot, DOT_DIMMED, index * DOT_LAG_MS),
            step(dot, 1, DOT_FADE_MS),
            step(dot, DOT_DIMMED, DOT_FADE_MS),
            step(dot, DOT_DIMMED, DOT_REST_MS - index * DOT_LAG_MS),
          ]),
        ),
      ),
    );
  }, [reduced]);

  return (
    <View accessible accessibilityRole="progressbar" accessibilityLabel={label} style={styles.dots}>
      {DOTS.map((dot) => (
        <Animated.View
          key={dot}
          style={[styles.dot, { backgroundColor: muted, opacity: reduced ? DOT_STILL : dots[dot] }]}
        />
      ))}
    </View>
  );
}

/** Runs the animation from `make` while mounted, and recreates it when a dependency changes. */
export function useIndicatorLoop(
  make: () => Animated.CompositeAnimation | null | undefined,
  dependencies: DependencyList,
): void {
  useEffect(() => {
    const loop = make();
    loop?.start();
    return () => loop?.stop();
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller supplies the dependencies
  }, dependencies);
}

/**
 * Hooks through which a web page could animate controls with CSS. This client's browser build adds
 * no transitions: colours change immediately, as on the phone.
 */
export const webInteractiveTransition = (): undefined => undefined;
export const webTabTransition = (): undefined => undefined;
export function installMotionCss(): void {}
export const webLoop = (_name: string): object => ({});
export const interactiveDataSet = () => ({ zanvoInteractive: "true" });
export const panelWidthDataSet = () => ({ zanvoPanelWidth: "true" });
export const toggleThumbDataSet = () => ({ zanvoToggleThumb: "true" });
export const sessionRevealSurfaceDataSet = () => ({ zanvoSessionRevealSurface: "true" });

const styles = StyleSheet.create({
  fill: { flex: 1, minHeight: 0 },
  clipped: { overflow: "hidden" },
  chevronBox: { width: 14, height: 14, alignItems: "center", justifyContent: "center" },
  chevron: {
    flexGrow: 0,
    flexShrink: 0,
    pointerEvents: "none",
    transform: [{ rotate: "-45deg" }],
  },
  dots: {
    width: 21,
    height: 12,
    flexShrink: 0,
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: 2,
  },
  dot: { width: 5, height: 5, borderRadius: 2 },
});
