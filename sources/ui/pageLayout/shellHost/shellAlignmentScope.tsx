/** Shares the measured heights of the sidebar's growing blocks, so that the strip can follow them. */

import {
  createContext,
  type ReactElement,
  type ReactNode,
  useCallback,
  useContext,
  useMemo,
  useState,
} from "react";
import { type LayoutChangeEvent, StyleSheet, View } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SHELL_DIVIDER } from "./shellAlignment";

/**
 * Heights that come through the provider are whole numbers and never negative.
 */
export interface ShellAlignmentSegments {
  readonly notices: number;
  readonly legacy: number;
  readonly fixed: number;
}

export type ShellAlignmentSegment = keyof ShellAlignmentSegments;

/**
 * Serves as the context default, the provider's first state and the base that fixed heights are
 * laid over.
 */
const NO_SEGMENTS: ShellAlignmentSegments = { notices: 0, legacy: 0, fixed: 0 };
const Segments = createContext(NO_SEGMENTS);
/**
 * Kept apart from the heights so that a block which only reports does not re-render when a height
 * changes. Null means that nobody collects reports.
 */
const Report = createContext<((segment: ShellAlignmentSegment, height: number) => void) | null>(
  null,
);

export function ShellAlignmentProvider({
  children,
}: {
  readonly children?: ReactNode;
}): ReactElement {
  const [segments, setSegments] = useState(NO_SEGMENTS);
  // Stays the same function for the provider's lifetime, since the updater receives the current
  // state and nothing needs to be captured.
  const report = useCallback((segment: ShellAlignmentSegment, measured: number) => {
    // A height of 40.4 becomes 40, so fractions that vary between layouts do not count as changes.
    const height = Math.max(0, Math.round(measured));
    // Returning the same object lets React skip the update. A new one for each report would
    // re-render the readers after every layout, even with equal heights.
    setSegments((current) =>
      current[segment] === height ? current : { ...current, [segment]: height },
    );
  }, []);
  return (
    <Report value={report}>
      <Segments value={segments}>{children}</Segments>
    </Report>
  );
}

/** Gives its content fixed heights and ignores what the content reports. */
export function FixedAlignment({
  segments,
  children,
}: {
  readonly segments?: Partial<ShellAlignmentSegments>;
  readonly children?: ReactNode;
}): ReactElement {
  // The memo follows the identity of `segments`; a literal written inline makes a new value on
  // each render.
  const value = useMemo(() => ({ ...NO_SEGMENTS, ...segments }), [segments]);
  return (
    <Report value={null}>
      <Segments value={value}>{children}</Segments>
    </Report>
  );
}

/**
 * Gives zeros outside a provider and re-renders the caller when a height changes.
 */
export function useMeasuredSegments(): ShellAlignmentSegments {
  return useContext(Segments);
}

/** An `onLayout` handler that reports the view's height as this segment. */
export function useReportSegment(
  segment: ShellAlignmentSegment | undefined,
): (event: LayoutChangeEvent) => void {
  const report = useContext(Report);
  // Does nothing without a segment or without a collector, so callers can attach it
  // unconditionally.
  return useCallback(
    ({ nativeEvent }) => segment && report?.(segment, nativeEvent.layout.height),
    [report, segment],
  );
}

export interface MeasuredBlockProps {
  readonly segment?: ShellAlignmentSegment;
  readonly divider?: boolean;
  /**
   * Here and in the two sizes below, 0 means unset and does not collapse the block.
   */
  readonly minHeight?: number;
  readonly height?: number;
  readonly maxHeight?: number | `${number}%`;
  /** Lets the content extend over the strip instead of being clipped. */
  readonly spansStrip?: boolean;
  readonly children?: ReactNode;
  readonly testID?: string;
}

export function MeasuredBlock({
  segment,
  divider = false,
  minHeight,
  height,
  maxHeight,
  spansStrip = false,
  children,
  testID,
}: MeasuredBlockProps): ReactElement {
  const { border } = useZodaTheme();
  // The hook inside the JSX is called on every render, with or without a segment, so the hook
  // order holds.
  return (
    <View
      testID={testID}
      onLayout={useReportSegment(segment)}
      style={{
        overflow: spansStrip ? "visible" : "hidden",
        minHeight: minHeight || undefined,
        height: height || undefined,
        maxHeight: maxHeight || undefined,
      }}
    >
      {children}
      {divider && <View style={[styles.divider, { backgroundColor: border }]} />}
    </View>
  );
}

/**
 * Absolutely positioned, so the line lies over the top of the content and adds nothing to the
 * height that is reported.
 */
const styles = StyleSheet.create({
  divider: {
    position: "absolute",
    top: 0,
    left: 0,
    right: 0,
    height: SHELL_DIVIDER,
    pointerEvents: "none",
  },
});
