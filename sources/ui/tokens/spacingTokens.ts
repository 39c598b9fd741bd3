/** Distances and corners in layout units, the same on every device. */
export const SPACING = {
  none: 0,
  xxs: 2,
  xs: 4,
  s: 6,
  sm: 8,
  m: 10,
  md: 12,
  lg: 12,
  xl: 16,
  xxl: 16,
  "3xl": 20,
  "4xl": 24,
  "5xl": 24,
  "6xl": 32,
} as const;

export const RADIUS = {
  none: 0,
  mark: 2,
  tiny: 2,
  xs: 4,
  control: 6,
  sm: 6,
  md: 6,
  card: 10,
  lg: 10,
  xl: 10,
  xxl: 10,
  xxxl: 10,
  pill: 999,
} as const;

/** The side insets of page content. */
export const PAGE_GUTTER = 24;
export const PAGE_GUTTER_COMPACT = 16;
