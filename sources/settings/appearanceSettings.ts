/*
 * Keeps fixed tables of font presets and zoom levels, with a guard and a lookup for each. The
 * guards take values of any type; the lookups take a string and fall back to the default entry, so
 * callers need not handle a missing one. Web font addresses are put together once, when the module
 * loads. The functions for loading, saving, applying and subscribing have no state behind them:
 * loading gives the default id, and the others do nothing.
 */
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { ZODA_MONO_FONT_STACK, ZODA_UI_FONT_STACK } from "@zanvo/zoda/ui/theme/zodaTheme";

/**
 * Font presets and UI scales. This client always uses the defaults: it defines the options, storage
 * keys and event names, but never stores a choice or emits an event.
 */
export interface FontPreset {
  /**
   * Must be unique among the presets, since a lookup returns the first match.
   */
  readonly id: string;
  readonly label: string;
  /**
   * A CSS font list; later names are used when earlier ones are not installed or loaded.
   */
  readonly body: string;
  readonly mono: string;
  readonly bodyWeight: number;
  readonly monoWeight: number;
  /** Font faces to install with the preset. */
  readonly fontFaces?: string;
  /** The URL of a style sheet that loads the fonts. */
  readonly webfont?: string;
}

export interface UiScale {
  readonly id: string;
  readonly label: string;
  /**
   * A factor, where 1 is the original size.
   */
  readonly zoom: number;
}

export const DEFAULT_FONT_PRESET_ID = "geist";
export const FONT_PRESET_STORAGE_KEY = "zanvo-zoda.fontPreset.v1";
export const FONT_PRESET_CHANGE_EVENT = "zanvo-code:font-preset-changed";
export const FONT_PRESET_MONO_SPECIMEN = "Aa Bb Cc · 0123456789 · ! ? & @";
export const UI_SCALE_STORAGE_KEY = "zanvo-zoda.uiScale.v1";
export const UI_SCALE_CHANGE_EVENT = "zanvo-code:ui-scale-changed";

/**
 * `family` goes into the rule unchanged, so a name with a space must bring its own quotes, as
 * "Geist Mono" does below. One variable font file covers the weights 100 to 900, and `swap` shows
 * text in a fallback font until the file has loaded.
 */
const variableFace = (family: string, file: string): string =>
  `@font-face{font-family:${family};font-style:normal;font-weight:100 900;font-display:swap;src:url(/fonts/${file}) format("woff2")}`;

export const GEIST_FONT_FACES =
  variableFace("Geist", "Geist-Variable.woff2") +
  variableFace('"Geist Mono"', "GeistMono-Variable.woff2");

/**
 * Repeats the `family` parameter for each font, with the same weights. For "400;600" and
 * "JetBrains Mono" it gives `family=JetBrains+Mono:wght@400;600`. Only spaces are replaced; other
 * characters with a meaning in URLs would go through as they are.
 */
function webfont(weights: string, ...families: string[]): string {
  const query = families.map((family) => `family=${family.replaceAll(" ", "+")}:wght@${weights}`);
  return `${buildSettings.webFontService}/css2?${[...query, "display=swap"].join("&")}`;
}

const WEIGHTS = { bodyWeight: 400, monoWeight: 400 } as const;

/**
 * Has its own constant so that `fontPresetById` can fall back to it without searching the list. It
 * must stay below `GEIST_FONT_FACES`, which is read as soon as this object is built.
 */
const geist: FontPreset = {
  ...WEIGHTS,
  id: DEFAULT_FONT_PRESET_ID,
  label: "Geist",
  body: 'Geist, -apple-system, "Segoe UI", sans-serif',
  mono: '"Geist Mono", Consolas, monospace',
  fontFaces: GEIST_FONT_FACES,
};

/**
 * Fonts arrive in three ways: `geist` brings its own font faces, four presets load a web style
 * sheet, and the rest only name fonts, which must already be available.
 */
export const FONT_PRESETS: readonly FontPreset[] = [
  geist,
  {
    ...WEIGHTS,
    id: "reference",
    label: "Inter (built in)",
    body: ZODA_UI_FONT_STACK,
    mono: ZODA_MONO_FONT_STACK,
  },
  {
    ...WEIGHTS,
    id: "inter",
    label: "Inter",
    body: 'Inter, "Segoe UI", Arial, sans-serif',
    mono: '"JetBrains Mono", "Cascadia Mono", Consolas, monospace',
    webfont: webfont("400;600", "Inter", "JetBrains Mono"),
  },
  {
    ...WEIGHTS,
    id: "manrope",
    label: "Manrope",
    body: 'Manrope, -apple-system, "Segoe UI", sans-serif',
    mono: '"JetBrains Mono", Consolas, monospace',
    webfont: webfont("400;600", "Manrope", "JetBrains Mono"),
  },
  {
    ...WEIGHTS,
    id: "plex",
    label: "IBM Plex Sans",
    body: '"IBM Plex Sans", -apple-system, "Segoe UI", sans-serif',
    mono: '"IBM Plex Mono", Consolas, monospace',
    webfont: webfont("400;600", "IBM Plex Sans", "IBM Plex Mono"),
  },
  {
    ...WEIGHTS,
    id: "roboto",
    label: "Roboto",
    body: 'Roboto, "Segoe UI", Arial, sans-serif',
    mono: '"Roboto Mono", Consolas, monospace',
    webfont: webfont("400;500", "Roboto", "Roboto Mono"),
  },
  {
    ...WEIGHTS,
    id: "arial",
    label: "Arial",
    body: "Arial, Helvetica, sans-serif",
    mono: '"Courier New", Courier, monospace',
  },
  {
    ...WEIGHTS,
    id: "verdana",
    label: "Verdana",
    body: "Verdana, Geneva, sans-serif",
    mono: '"Lucida Console", Monaco, monospace',
  },
  {
    ...WEIGHTS,
    id: "tahoma",
    label: "Tahoma",
    body: "Tahoma, Geneva, sans-serif",
    mono: '"Courier New", Courier, monospace',
  },
];

/**
 * The fallback of `uiScaleById` and the source of the default scale id.
 */
const originalScale: UiScale = { id: "100", label: "100%", zoom: 1 };

/**
 * Each id is the percentage as text and `zoom` the same number divided by 100: "125" goes with
 * 1.25.
 */
export const UI_SCALES: readonly UiScale[] = [
  originalScale,
  { id: "110", label: "110%", zoom: 1.1 },
  { id: "125", label: "125%", zoom: 1.25 },
  { id: "140", label: "140%", zoom: 1.4 },
];

/**
 * Without an argument the answer is false, because the assumed platform is "android".
 */
export function canUseFontPresetPicker(platform = "android"): boolean {
  return platform === "web";
}

/**
 * Strict comparison also rejects values that are not strings, which is what makes the type guard
 * sound.
 */
export function isFontPresetId(value: unknown): value is string {
  return FONT_PRESETS.some((preset) => preset.id === value);
}

export function fontPresetById(id: string): FontPreset {
  return FONT_PRESETS.find((preset) => preset.id === id) ?? geist;
}

export function isUiScaleId(value: unknown): value is string {
  // The number 100 is refused although "100" is an id.
  return UI_SCALES.some((scale) => scale.id === value);
}

/**
 * Does not look for the nearest scale: "105" gives 100%, not 110%.
 */
export function uiScaleById(id: string): UiScale {
  return UI_SCALES.find((scale) => scale.id === id) ?? originalScale;
}

/**
 * Also returned as the unsubscribe function below, so callers can always call what they get back.
 */
const nothing = (): void => {};

export const loadFontPresetId = (): string => DEFAULT_FONT_PRESET_ID;
export const saveFontPresetId = (_id: string): void => {};
export const applyFontPreset = (_preset: FontPreset): void => {};
export const ensureFontPresetPreviewWebfonts = nothing;
/**
 * The listener is dropped and never called.
 */
export const subscribeFontPresetChanges = (_listener: () => void): (() => void) => nothing;
/** Returns a clean-up function. */
export const installFontPresetRuntime = (): (() => void) => nothing;

export const loadUiScaleId = (): string => originalScale.id;
export const saveUiScaleId = (_id: string): void => {};
export const subscribeUiScaleChanges = (_listener: () => void): (() => void) => nothing;
