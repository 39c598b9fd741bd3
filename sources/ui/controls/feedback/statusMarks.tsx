/** Small progress and status indicators. */
import { isFiniteNumber, lookUp } from "@zanvo/zoda/lib/records";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import Svg, { Circle } from "react-native-svg";
import { LineIcon } from "../../icons/lineIconWrapper";
import type { ZodaPalette } from "../../theme/zodaTheme";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES } from "../../tokens/typeScale";
import { ControlSpinner, type ControlSpinnerProps, ControlText } from "../text/controlText";

/**
 * Default slot edge. At 14 the glyphs come out at 14 for done and failed, 13 for needs-you (13.02
 * rounded) and 12 for paused (12.04 rounded).
 */
export const STATUS_MARK_SLOT = 14;

/** Each state's glyph, its size as a fraction of the slot, and its palette colour. */
const STATUS_GLYPHS = {
  done: { name: "check", share: 1, color: "success" },
  failed: { name: "x", share: 1, color: "danger" },
  "needs-you": { name: "alert-circle", share: 0.93, color: "accent" },
  paused: { name: "pause", share: 0.86, color: "muted" },
} as const;
/**
 * The spinner has its own share because "running" has no entry in the glyph table.
 */
const SPINNER_SHARE = 0.86;

/** Other states are allowed and have a plain dot. */
export type StatusMarkState = "running" | keyof typeof STATUS_GLYPHS | (string & {});

export interface StatusMarkProps {
  readonly state: StatusMarkState;
  /** Pass a label only if the surrounding text does not already name the state. */
  readonly label?: string;
  /**
   * Edge of the square slot, not of the glyph, which is scaled down from it.
   */
  readonly size?: number;
  readonly testID?: string;
}

/**
 * Draws a fixed square slot and centres the glyph in it, so marks of different states take the
 * same space in a row. The role and the accessible name depend on the same label: without one, or
 * with an empty one, both are left out and the mark is not exposed as an image.
 */
export function StatusMark({
  state,
  label,
  size = STATUS_MARK_SLOT,
  testID = `status-mark-${state}`,
}: StatusMarkProps): ReactElement {
  return (
    <View
      testID={testID}
      role={label ? "img" : undefined}
      aria-label={label || undefined}
      style={[styles.slot, { width: size, height: size }]}
    >
      <StatusGlyph state={state} size={size} />
    </View>
  );
}

/**
 * Chooses between a spinner, a table glyph and a plain dot. The running case comes first because
 * it is missing from the table and would otherwise end up as a dot.
 */
function StatusGlyph({ state, size }: Required<Pick<StatusMarkProps, "state" | "size">>) {
  const palette = useZodaTheme();
  if (state === "running") {
    return <PaintedSpinner size={Math.round(size * SPINNER_SHARE)} color={palette.running} />;
  }
  // The state can be any string, so an inherited name such as "constructor" must come back empty
  // here. The check on the next line then draws the dot, which stays 6 wide whatever the slot
  // size.
  const glyph = lookUp(STATUS_GLYPHS, state);
  if (!glyph) return <View style={[styles.dot, { backgroundColor: palette.textFaint }]} />;
  // Rounded to whole units: a paused glyph in a slot of 20 is 17.2, drawn at 17.
  const side = Math.round(size * glyph.share);
  return <LineIcon name={glyph.name} size={side} color={palette[glyph.color]} />;
}

/**
 * A decorative spinner, hidden from screen readers. Use it next to text that describes the work.
 */
export function PaintedSpinner(spinner: ControlSpinnerProps): ReactElement {
  return (
    <View aria-hidden>
      <ControlSpinner {...spinner} />
    </View>
  );
}

const RING_SIZE = 20;
const RING_RADIUS = 8.5;
/**
 * Circumference of the ring, about 53.4. The arc's dash lengths are measured against it.
 */
const RING_LENGTH = 2 * Math.PI * RING_RADIUS;

export interface PercentRingProps {
  /** The remaining percentage, from 0 to 100. */
  readonly percent: number;
  readonly testID?: string;
}

/** Hidden from screen readers, so the caller must also show the number as text. */
export function PercentRing({ percent, testID }: PercentRingProps): ReactElement {
  const palette = useZodaTheme();
  // Shared by the track and the arc so that they overlap exactly. The radius of 8.5 plus half the
  // stroke of 3 is 10, half the ring's size, so the stroke just reaches the edge without being cut
  // off.
  const ring = {
    cx: RING_SIZE / 2,
    cy: RING_SIZE / 2,
    r: RING_RADIUS,
    fill: "none",
    strokeWidth: 3,
  };
  // Zero, negative and NaN percentages all fail the `> 0` test and leave the bare track. At 25 the
  // arc is a dash of about 13.4 followed by a gap of a full circumference, which keeps the pattern
  // from repeating. From 100 upwards the dash is dropped and the circle is solid, so larger values
  // need no clamping.
  return (
    <View testID={testID} aria-hidden style={styles.ring}>
      <Svg width={RING_SIZE} height={RING_SIZE} viewBox={`0 0 ${RING_SIZE} ${RING_SIZE}`}>
        <Circle {...ring} stroke={palette.borderStrong} />
        {percent > 0 && (
          <Circle
            {...ring}
            stroke={remainderColor(percent, palette)}
            strokeLinecap="round"
            strokeDasharray={
              percent < 100 ? [(RING_LENGTH * percent) / 100, RING_LENGTH] : undefined
            }
            // Starts at the top.
            transform={`rotate(-90 ${ring.cx} ${ring.cy})`}
          />
        )}
      </Svg>
    </View>
  );
}

/**
 * Both limits are inclusive: 10 is danger and 10.5 is warn, 25 is warn and 25.1 is accent. The
 * caller has already excluded zero, negative and NaN values.
 */
function remainderColor(percent: number, palette: ZodaPalette): string {
  if (percent <= 10) return palette.danger;
  return percent <= 25 ? palette.warn : palette.accent;
}

export interface ProgressBarProps {
  readonly label?: string;
  /** In the unit of `total`. */
  readonly value?: number | null;
  /**
   * Must be a finite number above zero. Without it the bar is left out and the value reads
   * "unavailable".
   */
  readonly total?: number;
  /** Shown instead of "value / total". */
  readonly valueLabel?: string;
  /**
   * With "none" the value text is hidden, including the word "unavailable", so an unknown value
   * then shows just the label.
   */
  readonly valuePosition?: "inline" | "below" | "none";
  readonly testID?: string;
}

/**
 * Shows a label, a bar and the value text, and drops the bar when progress is unknown. The value
 * joins the label's line when inline, or gets its own line under the bar when below.
 */
export function ProgressBar({
  label = "",
  value,
  total,
  valueLabel,
  valuePosition = "inline",
  testID,
}: ProgressBarProps): ReactElement {
  const palette = useZodaTheme();
  // Null means unknown. This one result decides both whether the bar exists and which text is
  // shown.
  const progress = knownProgress(value, total);
  // The text uses the raw value while the bar uses the clamped one: 150 of 100 reads "150 / 100"
  // beside a full bar. A custom label is ignored when progress is unknown, so it cannot hide that.
  const valueText = progress ? (valueLabel ?? `${value} / ${total}`) : "unavailable";
  // Rounding applies to the announced numbers alone. The fill's width uses the exact ratio, so 1.4
  // of 2.8 fills 50% while being announced as 1 of 3.
  return (
    <View testID={testID} style={styles.progress}>
      <ControlText size={FONT_SIZES.sm} color={palette.text} style={styles.progressText}>
        {valuePosition === "inline" ? `${label} · ${valueText}` : label}
      </ControlText>
      {progress && (
        <View
          role="progressbar"
          aria-label={label}
          aria-valuemin={0}
          // Android accepts only integers here.
          aria-valuemax={Math.round(progress.total)}
          aria-valuenow={Math.round(progress.done)}
          style={[styles.bar, { backgroundColor: palette.fill }]}
        >
          <View
            style={[
              styles.bar,
              {
                width: `${(progress.done / progress.total) * 100}%`,
                backgroundColor: palette.accent,
              },
            ]}
          />
        </View>
      )}
      {valuePosition === "below" && (
        <ControlText size={FONT_SIZES.sm} color={palette.muted} style={styles.progressText}>
          {valueText}
        </ControlText>
      )}
    </View>
  );
}

/** Clamps the value to between 0 and the total; null if either number is unusable. */
function knownProgress(value: number | null | undefined, total: number | undefined) {
  // A zero total is rejected because the width divides by it. A value of zero is valid and gives
  // an empty bar.
  if (!isFiniteNumber(value) || !isFiniteNumber(total) || total <= 0) return null;
  // With a total of 100, -5 becomes 0 and 150 becomes 100, so the fill stays between 0% and 100%.
  return { done: Math.min(Math.max(value, 0), total), total };
}

const styles = StyleSheet.create({
  slot: { alignItems: "center", justifyContent: "center", flexShrink: 0 },
  dot: { width: 6, height: 6, borderRadius: RADIUS.pill },
  ring: { width: RING_SIZE, height: RING_SIZE },
  progress: { gap: SPACING.xs },
  progressText: { lineHeight: 19 },
  bar: { height: 4, borderRadius: RADIUS.mark },
});
