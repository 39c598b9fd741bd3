/** Computes a trend chart's scale, grid and points, in pixels of its SVG. */
import { isFiniteNumber } from "@zanvo/zoda/lib/records";

const LEFT = 42;
const RIGHT_INSET = 8;
const TOP = 10;
const AXIS_BAND = 24;

export interface TrendSize {
  readonly width: number;
  readonly height: number;
}

/** Null and non-finite numbers are gaps. */
export type TrendValue = number | null;

export interface TrendScale {
  readonly left: number;
  readonly right: number;
  /** The greatest value, never below 0. */
  readonly greatest: number;
  /** The x coordinate of the position with this index. */
  readonly x: (index: number) => number;
  readonly y: (value: number) => number;
}

export function trendScale(
  series: readonly (readonly TrendValue[])[],
  tickCount: number,
  { width, height }: TrendSize,
): TrendScale {
  const greatest = Math.max(0, ...series.flat().filter(isFiniteNumber));
  const top = Math.max(1, greatest);
  const positions = Math.max(tickCount, ...series.map((values) => values.length));
  const right = width - RIGHT_INSET;
  const baseline = height - AXIS_BAND;
  return {
    left: LEFT,
    right,
    greatest,
    x: (index) => LEFT + (index * (right - LEFT)) / Math.max(1, positions - 1),
    y: (value) => baseline - (value / top) * (baseline - TOP),
  };
}

export interface TrendGridRow {
  /** The rounded value for the label; the row's `y` uses the exact value. */
  readonly value: number;
  readonly y: number;
  readonly hasLine: boolean;
}

/** Rows at the maximum, at half of it and at 0, omitting rows with a duplicate label. */
export function trendGrid({ greatest, y }: TrendScale): TrendGridRow[] {
  const rows = [1, 0.5, 0].map((fraction) => ({
    value: Math.round(greatest * fraction),
    y: y(greatest * fraction),
    hasLine: fraction > 0,
  }));
  return rows.filter((row, index) => rows.findIndex(({ value }) => value === row.value) === index);
}

export interface TrendPointPlace {
  readonly index: number;
  readonly x: number;
  readonly y: number;
}

export function trendPoints(values: readonly TrendValue[], scale: TrendScale): TrendPointPlace[] {
  return values.flatMap((value, index) =>
    isFiniteNumber(value) ? [{ index, x: scale.x(index), y: scale.y(value) }] : [],
  );
}

/** One path through all points, broken at the gaps. */
export function trendPath(points: readonly TrendPointPlace[]): string {
  return points
    .map(({ index, x, y }, place) => {
      const continues = points[place - 1]?.index === index - 1;
      return `${continues ? "L" : "M"}${x},${y}`;
    })
    .join(" ");
}
