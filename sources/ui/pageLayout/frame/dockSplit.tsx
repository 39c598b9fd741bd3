/*
 * Stacks an upper pane and an optional dock, and turns drags, arrow keys and accessibility actions
 * on the handle into ratio requests. The measured box height and the caller's ratio go through
 * resolveSplit, whose result sizes the panes and limits each request. Nothing moves until the
 * caller passes the reported ratio back in.
 */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { lookUp } from "@zanvo/zoda/lib/records";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { type ReactElement, type ReactNode, useState } from "react";
import { PanResponder, StyleSheet, View } from "react-native";
import { controlFocusStyle } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { boxStyles } from "../boxStyles";

const HANDLE_HEIGHT = 12;
const MIN_UPPER_HEIGHT = 140;
const MIN_DOCK_HEIGHT = 88;
/** In a low box, neither minimum claims more than this share. */
const MAX_RESERVED_SHARE = 0.4;
const STEP = 0.05;
const ADJUST_ACTIONS = [{ name: "increment" }, { name: "decrement" }];
/**
 * The ratio belongs to the upper pane, so moving the handle down raises it.
 */
const KEY_DIRECTIONS = { ArrowDown: 1, ArrowUp: -1 };

export interface DockSplitProps {
  readonly upper: ReactNode;
  /** Without it there is no handle, and the upper pane fills the box. */
  readonly dock?: ReactNode;
  /** The upper pane's share of the height, from 0 to 1. */
  readonly ratio: number;
  /** Receives ratios that are already within bounds. */
  readonly onRatioChange: (ratio: number) => void;
  readonly label?: string;
  readonly testID?: string;
}

interface Split {
  readonly freeHeight: number;
  readonly min: number;
  readonly max: number;
  readonly ratio: number;
}

/**
 * Turns the pixel minimums into ratio bounds. A height of 512 leaves 500 free, so min is 140/500 =
 * 0.28 and max is 1 - 88/500 = 0.824. A height of 212 leaves 200, where both shares hit the 0.4
 * cap and the bounds become 0.4 and 0.6. The cap also keeps min below max.
 */
function resolveSplit(height: number, ratio: number): Split {
  const freeHeight = Math.max(0, height - HANDLE_HEIGHT);
  // Before the first layout freeHeight is 0 and the division gives Infinity, which the cap turns
  // into 0.4.
  const min = Math.min(MAX_RESERVED_SHARE, MIN_UPPER_HEIGHT / freeHeight);
  const max = 1 - Math.min(MAX_RESERVED_SHARE, MIN_DOCK_HEIGHT / freeHeight);
  return { freeHeight, min, max, ratio: clamp(ratio, min, max) };
}

/** Two panes above each other with a drag handle between them. The caller owns the ratio. */
export function DockSplit({
  upper,
  dock,
  ratio,
  onRatioChange,
  label,
  testID = "dock-split",
}: DockSplitProps): ReactElement {
  const [height, setHeight] = useState(0);
  // The clamped ratio is only used for display and as the base of moves. It is not reported back,
  // so the caller's ratio takes effect again once the box is tall enough.
  const split = resolveSplit(height, ratio);
  return (
    <View
      testID={testID}
      style={[boxStyles.fill, styles.pane]}
      onLayout={({ nativeEvent }) => setHeight(nativeEvent.layout.height)}
    >
      <View testID={`${testID}-upper`} style={[styles.pane, { flex: dock ? split.ratio : 1 }]}>
        {upper}
      </View>
      {dock ? (
        <>
          <SplitHandle
            split={split}
            label={label}
            onMove={(wanted) => onRatioChange(clamp(wanted, split.min, split.max))}
          />
          <View testID={`${testID}-dock`} style={[styles.pane, { flex: 1 - split.ratio }]}>
            {dock}
          </View>
        </>
      ) : null}
    </View>
  );
}

/**
 * All three kinds of input end in onMove, which does the clamping, so the handle itself may ask
 * for ratios out of bounds.
 */
function SplitHandle({
  split,
  label,
  onMove,
}: {
  readonly split: Split;
  readonly label: string | undefined;
  readonly onMove: (ratio: number) => void;
}): ReactElement {
  const palette = useZodaTheme();
  // The responder's callbacks are created once and would otherwise keep the split and onMove of
  // the first render.
  const latest = useLatest({ split, onMove });
  // Created once: a new responder in the middle of a drag would lose the distance travelled.
  const [responder] = useState(() => {
    let startRatio = 0;
    return PanResponder.create({
      onStartShouldSetPanResponder: () => true,
      // Refusing to give up the gesture keeps a surrounding scroll view from taking over a drag
      // halfway.
      onPanResponderTerminationRequest: () => false,
      onPanResponderGrant: () => {
        startRatio = latest.current.split.ratio;
      },
      onPanResponderMove: (_event, { dy }) => {
        const { freeHeight } = latest.current.split;
        // dy counts from the start of the gesture, so it is added to the ratio at the start and
        // not to the current one. From 0.5, a drag of 50 in 500 free pixels asks for 0.6. The
        // check avoids dividing by zero before layout.
        if (freeHeight > 0) latest.current.onMove(startRatio + dy / freeHeight);
      },
    });
  });
  const step = (direction: number): void => onMove(split.ratio + direction * STEP);
  const browserKeys = {
    tabIndex: 0,
    onKeyDown(event: KeyboardEvent): void {
      const direction = lookUp(KEY_DIRECTIONS, event.key);
      if (!direction) return;
      // Stops the arrow key from scrolling the page as well. Other keys have returned earlier and
      // keep their normal effect.
      event.preventDefault();
      step(direction);
    },
  } as const;
  return (
    <View
      {...responder.panHandlers}
      {...(!isNativeBuild && browserKeys)}
      accessible
      accessibilityRole="adjustable"
      aria-label={label}
      aria-valuemin={Math.round(split.min * 100)}
      aria-valuemax={Math.round(split.max * 100)}
      aria-valuenow={Math.round(split.ratio * 100)}
      accessibilityActions={ADJUST_ACTIONS}
      onAccessibilityAction={({ nativeEvent }) =>
        step(nativeEvent.actionName === "increment" ? 1 : -1)
      }
      style={[controlFocusStyle(palette), styles.handle, browserDragStyle]}
    >
      <View style={[styles.grip, { backgroundColor: palette.muted }]} />
    </View>
  );
}

/**
 * On touch screens the browser would otherwise scroll the page instead of delivering the drag.
 */
const browserDragStyle: object = isNativeBuild
  ? {}
  : { cursor: "row-resize", userSelect: "none", touchAction: "none", outlineOffset: -2 };

const styles = StyleSheet.create({
  pane: { minHeight: 0, overflow: "hidden" },
  handle: { height: HANDLE_HEIGHT, alignItems: "center", justifyContent: "center" },
  grip: { width: 32, height: 2, borderRadius: 1, opacity: 0.65, pointerEvents: "none" },
});
