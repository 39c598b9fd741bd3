/*
 * Supplies what a page shows while it starts or waits, and the wordmark. The start-up indicator
 * chooses between the morphing mark and the manager's four dots, based on a context and on whether
 * a brand is named. The general loading indicator wraps a turning ring instead. Both put their
 * graphic in a `LabelledIndicator`, which adds the optional label below, and `StartupCenter` can
 * place such content where the native screen had its mark.
 */
import { STARTUP_MARK_BOX, STARTUP_MARK_LIFT } from "@zanvo/zoda/mobileUi/startupArtwork";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import {
  COMET_SPINNER_COLORS,
  WORDMARK_ZODA_COLOR,
  withAlpha,
} from "@zanvo/zoda/ui/tokens/colorConstants";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { createContext, memo, type ReactElement, type ReactNode, useContext } from "react";
import { Animated, type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import {
  announcedAsLoading,
  LabelledIndicator,
  type LabelledIndicatorProps,
  useCycle,
} from "./indicatorParts";
import { ZanvoManagerLoader } from "./managerLoader";
import {
  AppMarkStartupLoadingIndicator,
  type AppMarkStartupLoadingIndicatorProps,
} from "./morphingMark";
import { ZanvoMark } from "./zanvoMark";

/** The mark's top edge, above the middle of the screen. */
const MARK_TOP = STARTUP_MARK_LIFT + STARTUP_MARK_BOX / 2;

/**
 * Positions its first child where the native reload screen shows the mark, so that nothing jumps
 * when this view replaces that screen.
 */
export function StartupCenter({
  pageHeight,
  children,
}: {
  /** The visible height of a page that scrolls. There the children take up room. */
  readonly pageHeight?: number;
  /**
   * Only the first child's top edge is aligned; later children follow below it and don't move it.
   */
  readonly children?: ReactNode;
}): ReactElement {
  // Gives the same position as the absolute style, but within the flow: a `pageHeight` of 800 puts
  // the mark at 400 - `MARK_TOP`. `top: 0` is needed to cancel the 50% of the base style, and the
  // clamp keeps the mark from starting above a short page.
  const inScrollingPage = pageHeight !== undefined && {
    position: "relative" as const,
    top: 0,
    marginTop: Math.max(0, pageHeight / 2 - MARK_TOP),
  };
  return <View style={[styles.center, inScrollingPage]}>{children}</View>;
}

/** Provide true to use the manager's four dots as the start-up indicator. */
export const ManagerLoaderContext = createContext(false);

export const ZanvoStartupLoadingIndicator = memo(function ZanvoStartupLoadingIndicator({
  app,
  size = 60,
  ...label
}: AppMarkStartupLoadingIndicatorProps): ReactElement {
  const isManager = useContext(ManagerLoaderContext);
  // A named brand outranks the context, so a page with its own brand keeps its mark inside the
  // manager.
  if (!isManager || app) return <AppMarkStartupLoadingIndicator {...label} app={app} size={size} />;
  // The four dots carry no accessibility props, so the wrapper announces them. The morphing mark
  // does this itself.
  return (
    <LabelledIndicator {...label}>
      <View {...announcedAsLoading}>
        <ZanvoManagerLoader size={size} />
      </View>
    </LabelledIndicator>
  );
});

const COMET_TURN_MS = 1150;

export interface CometSpinnerProps {
  readonly size?: number;
  /** Replaces the spinner's three colours with a single one. */
  readonly color?: string | undefined;
  /**
   * Defaults to 13% of the size, but at least 3: size 38 gives 5, while size 16 would give 2 and
   * is raised to 3.
   */
  readonly strokeWidth?: number | undefined;
}

/**
 * A ring with a fading tail. It turns even under reduced motion, as it is the only sign of
 * progress.
 */
export const CometSpinner = memo(function CometSpinner({
  size = 32,
  color,
  strokeWidth = Math.max(3, Math.round(size * 0.13)),
}: CometSpinnerProps): ReactElement {
  const time = useCycle(COMET_TURN_MS);
  // A single colour still leaves a fading tail, because the bottom and left borders get their
  // alpha below.
  const { head, mid, tail } = color
    ? { head: color, mid: color, tail: color }
    : COMET_SPINNER_COLORS;
  // 0 and 360 degrees look the same, so the restart of the loop can't be seen.
  const rotate = time.interpolate({ inputRange: [0, 1], outputRange: ["0deg", "360deg"] });
  // The outer view stays still and carries the accessibility props; only the inner one turns. The
  // ring is a round box with four differently coloured borders. The disc is as wide as the border
  // and sits at the top centre, at left (38 - 5) / 2 = 16.5 for size 38, and turns with the ring.
  return (
    <View {...announcedAsLoading} style={{ width: size, height: size }}>
      <Animated.View style={{ width: size, height: size, transform: [{ rotate }] }}>
        <View
          style={{
            width: size,
            height: size,
            borderRadius: size / 2,
            borderWidth: strokeWidth,
            borderTopColor: head,
            borderRightColor: mid,
            borderBottomColor: withAlpha(tail, 0.5),
            borderLeftColor: withAlpha(tail, 0.08),
          }}
        />
        <View
          style={{
            position: "absolute",
            top: 0,
            left: (size - strokeWidth) / 2,
            width: strokeWidth,
            height: strokeWidth,
            borderRadius: strokeWidth / 2,
            backgroundColor: head,
          }}
        />
      </Animated.View>
    </View>
  );
});

/**
 * An undefined `strokeWidth` passes through to `CometSpinner`, which then derives it from the size
 * given here.
 */
export const ZanvoLoadingIndicator = memo(function ZanvoLoadingIndicator({
  size = 38,
  color,
  strokeWidth,
  ...label
}: LabelledIndicatorProps & CometSpinnerProps): ReactElement {
  return (
    <LabelledIndicator {...label}>
      <CometSpinner size={size} color={color} strokeWidth={strokeWidth} />
    </LabelledIndicator>
  );
});

export interface ZanvoZodaWordmarkProps {
  readonly size?: number;
  /** The mark's offset below the middle of the line. */
  readonly markOffsetY?: number;
  readonly zodaColor?: string;
  readonly style?: StyleProp<ViewStyle>;
}

/**
 * All measures follow from `size`: 48 gives a gap of 8, a mark of 32 lowered by 8 and a line
 * height of 52. The offset default is computed from `size`, so `size` must stay before it in the
 * parameter list.
 */
export function ZanvoZodaWordmark({
  size = 48,
  markOffsetY = Math.round(size * 0.167),
  zodaColor,
  style,
}: ZanvoZodaWordmarkProps): ReactElement {
  const { textBright, muted } = useZodaTheme();
  return (
    <View style={[styles.wordmark, { gap: Math.round(size / 6) }, style]}>
      <ZanvoMark
        size={Math.round(size * 0.667)}
        style={{ transform: [{ translateY: markOffsetY }] }}
      />
      <Text
        style={{
          ...Typography.text(size),
          lineHeight: Math.round(size * 1.08),
          color: textBright,
          fontWeight: "400",
        }}
      >
        Zanvo
        <Text style={{ color: zodaColor ?? muted, fontWeight: "100" }}>Zoda</Text>
      </Text>
    </View>
  );
}

/** The wordmark at the head of a setup page. */
export function ZanvoZodaSetupWordmark({
  size,
  style,
}: Pick<ZanvoZodaWordmarkProps, "size" | "style">): ReactElement {
  // An undefined `size` falls back to the wordmark's default of 48. The fixed offset of 2 replaces
  // the proportional one, and the caller's style comes last so that it can override the bottom
  // margin.
  return (
    <ZanvoZodaWordmark
      size={size}
      markOffsetY={2}
      zodaColor={WORDMARK_ZODA_COLOR}
      style={[styles.setupWordmark, style]}
    />
  );
}

/**
 * `center` pairs `top: "50%"` with a negative margin, which puts its top edge `MARK_TOP` above the
 * middle of its container. `StartupCenter` overrides both for a scrolling page, so they must
 * change together with it.
 */
const styles = StyleSheet.create({
  center: {
    position: "absolute",
    left: 0,
    right: 0,
    top: "50%",
    marginTop: -MARK_TOP,
    alignItems: "center",
    gap: 20,
    paddingHorizontal: 24,
  },
  wordmark: { flexDirection: "row", alignItems: "center", justifyContent: "center" },
  setupWordmark: { marginBottom: 32 },
});
