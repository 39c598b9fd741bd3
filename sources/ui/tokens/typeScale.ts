/*
 * Defines the font sizes, faces and weights, and combines them into style fragments. Most
 * `Typography` entries start from a family name, and `face` adds the italic or semi-bold setting
 * where one is asked for. Only `text` passes its size through `textSize`, whose phone or desktop
 * choice was made on import; the document styles keep their fixed sizes.
 */
import { ZODA_MONO_FONT_STACK, ZODA_UI_FONT_SIZE_PX, ZODA_UI_FONT_STACK } from "../theme/zodaTheme";
import { textSize } from "./phoneDensity";

/** Sizes before density scaling. */
export const FONT_SIZES = {
  micro: 10,
  xs: 11,
  sm: 12,
  body: 13,
  base: ZODA_UI_FONT_SIZE_PX,
  md: ZODA_UI_FONT_SIZE_PX,
  h3: ZODA_UI_FONT_SIZE_PX,
  lg: 16,
  xl: 20,
  h2: 20,
  display: 28,
  h1: 28,
} as const;

/** The platform's own faces; weights and italics come from the style. */
export const FontFamilies = {
  default: { regular: "sans-serif", italic: "sans-serif", semiBold: "sans-serif" },
  mono: { regular: "monospace", italic: "monospace", semiBold: "monospace" },
  logo: { bold: "BricolageGrotesque-Bold" },
} as const;

export const FontWeights = { regular: "400", semiBold: "600", bold: "700" } as const;

/**
 * Italic counts as a weight name here. `getMonoFont` and `face` index the mono table with the same
 * names, so both tables need the same keys.
 */
export type FontWeightName = keyof typeof FontFamilies.default;

/** The widest column of a reference document. */
export const REFERENCE_DOCUMENT_MAX_WIDTH = 770;

/**
 * Line heights are absolute, not multipliers: the title's 40.5 is 1.5 times 27, and the body's
 * 27.3 is 1.95 times 14. Change them together with the font size.
 */
export const REFERENCE_DOCUMENT_TYPOGRAPHY = {
  title: { fontSize: 27, lineHeight: 40.5, letterSpacing: -0.7, marginBottom: 8 },
  section: {
    fontSize: 18,
    lineHeight: 27,
    letterSpacing: -0.35,
    marginTop: 32,
    marginBottom: 12,
  },
  body: { fontSize: 14, lineHeight: 27.3, letterSpacing: 0, marginTop: 0, marginBottom: 17 },
} as const;

/**
 * The font stack applies only where the CSS variable is not set.
 */
export const WEB_DESKTOP_UI_FONT = `var(--zanvo-body, ${ZODA_UI_FONT_STACK})`;
export const WEB_DESKTOP_MONO_FONT = `var(--zanvo-mono, ${ZODA_MONO_FONT_STACK})`;
export const WEB_DESKTOP_UI_FONT_SIZE = 14;

export function getDefaultFont(weight: FontWeightName = "regular"): string {
  return FontFamilies.default[weight];
}

export function getMonoFont(weight: FontWeightName = "regular"): string {
  return FontFamilies.mono[weight];
}

export function getLogoFont(): string {
  return FontFamilies.logo.bold;
}

export interface FaceStyle {
  fontFamily: string;
  fontStyle?: "italic";
  fontWeight?: "400" | "600";
}

/**
 * The family name is the same for each weight, so italic and semi-bold show only through the extra
 * fields. A regular face sets neither field, so spreading it over a style leaves an earlier
 * `fontWeight` or `fontStyle` in place.
 */
function face(family: "default" | "mono", weight: FontWeightName): FaceStyle {
  const style: FaceStyle = { fontFamily: FontFamilies[family][weight] };
  if (weight === "italic") style.fontStyle = "italic";
  if (weight === "semiBold") style.fontWeight = FontWeights.semiBold;
  return style;
}

/** Text styles to spread into a style. Only `text` grows on phones. */
export const Typography = {
  default: (weight: FontWeightName = "regular") => face("default", weight),
  font: (weight: FontWeightName = "regular") => face("default", weight),
  // Expects a nominal size: 13 becomes 15 on a phone, and passing that 15 in again would give 17.
  text: (size: number = FONT_SIZES.base, weight: FontWeightName = "regular") => ({
    ...face("default", weight),
    fontSize: textSize(size),
  }),
  mono: (weight: FontWeightName = "regular") => face("mono", weight),
  logo: () => ({ fontFamily: getLogoFont() }),
  /** Bold while something is unread. */
  contactName: (count: number): FaceStyle => ({
    fontFamily: getDefaultFont(),
    fontWeight: count > 0 ? FontWeights.semiBold : FontWeights.regular,
  }),
  documentTitle: () => ({
    fontFamily: getDefaultFont(),
    ...REFERENCE_DOCUMENT_TYPOGRAPHY.title,
    fontWeight: FontWeights.semiBold,
  }),
  documentHeading: () => ({
    fontFamily: getDefaultFont(),
    ...REFERENCE_DOCUMENT_TYPOGRAPHY.section,
    fontWeight: FontWeights.semiBold,
  }),
  documentBody: () => ({ fontFamily: getDefaultFont(), ...REFERENCE_DOCUMENT_TYPOGRAPHY.body }),
} as const;
