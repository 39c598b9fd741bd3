/*
 * Holds the colours of the user interface and derives each palette from another by spreading it
 * and overriding some keys. `dark` is the complete base and also defines the palette type. `light`
 * overrides most of it, `suiteLight` overrides `light`, and the two blue functions recolour
 * whichever palette they are given. A colour changed near the base therefore reaches every palette
 * that does not set its own. Modal colours form a nested object, which needs a spread of its own
 * at each step. `labelColor` works on a finished palette.
 */
import { mixHex } from "../tokens/colorMix";

export type ZodaThemeName = "dark" | "light";
export type ZodaAccentName = "yellow" | "blue";
/** Other subsystems choose typography by it. */
export type ZodaPaletteVariant = "zoda" | "suite";

/** The colours that modals and forms use instead of the palette's own. */
const darkModal = {
  page: "#121213",
  background: "#19191A",
  surface: "#1D1D1F",
  surface2: "#262628",
  input: "#141415",
  line: "#222223",
  text: "#EDEDEF",
  textSecondary: "#8C8C8F",
  textTertiary: "#646467",
  tag: "#262628",
  accentText: "#E8B931",
};

/**
 * Has no annotation because `ZodaPalette` is derived from it. The other palettes take their key
 * order from here, and the tests compare colours by position. Translucent entries look different
 * on each surface: `buttonQuietHover` over the card turns a channel of 29 into about 47, so a
 * change to a surface also shifts what lies on it.
 */
const dark = {
  background: "#171718",
  chromeSurface: "#19191A", // sidebar rail, inspector
  panel: "#1D1D1F", // grouped settings, chart tracks
  card: "#1D1D1F", // also setting rows, tables, modal headers, form surfaces
  surface: "#232324", // popovers, drawers, the active navigation entry
  surface1: "#1D1D1F", // choice groups, loading states, fields
  surface2: "#262628", // selected options, toasts, selected quiet buttons
  surface3: "#2C2C2E", // the same while pressed
  inputSurface: "#141415",
  line: "#1F1F21", // hairlines of page bars and rails
  overlay: "rgba(0,0,0,0.5)",
  editorSurface: "#141415",
  editorGutter: "#19191A",
  border: "#222223",
  borderStrong: "#28282A",
  textBright: "#EDEDEF",
  text: "#EDEDEF",
  textSubtle: "#C9C9CB", // controls and icons at rest
  muted: "#8C8C8F",
  textFaint: "#646467", // placeholders, disabled text
  textSecondary: "#8C8C8F",
  textTertiary: "#646467",
  accent: "#E8B931", // a fill; accent-coloured text is `accentText`
  onAccent: "#1A1A1A",
  accentText: "#D2AA3E",
  primaryBg: "#EDEDEF", // always "#" and six digits: a disabled button appends its opacity
  primaryFg: "#111113",
  primaryHover: "#FFFFFF",
  primaryPress: "#CFCFD2",
  buttonFill: "#2C2C2F",
  buttonFillHover: "#38383C",
  buttonFillPress: "#434348",
  buttonQuietHover: "rgba(255,255,255,0.08)",
  buttonQuietPress: "rgba(255,255,255,0.12)",
  buttonOff: "rgba(255,255,255,0.04)",
  attentionHover: "#F4C84A",
  attentionPress: "#CFA42B",
  dangerHover: "rgba(229,101,91,0.22)",
  dangerPress: "rgba(229,101,91,0.30)",
  selectionMark: "#EDEDEF",
  selectionText: "#EDEDEF",
  accentTint: "rgba(232,185,49,0.12)",
  accentTintStrong: "rgba(232,185,49,0.12)",
  accentBorder: "#E8B931",
  danger: "#E5655B",
  dangerTint: "rgba(229,101,91,0.12)", // also the danger button at rest
  warn: "#D99C4C",
  warnTint: "rgba(229,165,75,0.12)",
  success: "#58B88A",
  successTint: "rgba(76,195,138,0.14)",
  running: "#7E9FE0",
  runningTint: "rgba(122,167,255,0.14)",
  stopFill: "#C9483F",
  stopFillHover: "#B23C34",
  onStopFill: "#FFFFFF",
  info: "#E8B931",
  infoTint: "rgba(232,185,49,0.12)",
  hoverSoft: "rgba(255,255,255,0.04)",
  hover: "#232324",
  selected: "rgba(255,255,255,0.07)",
  fill: "#29292A", // tracks, neutral badges
  popover: "#111112", // autocomplete lists
  paletteVariant: "zoda" as ZodaPaletteVariant,
  strip: "#19191A", // the shell's narrow left strip
  menuRowSelected: "rgba(255,255,255,0.08)",
  menuRowHover: "rgba(255,255,255,0.04)",
  field: "#222223", // search fields
  chipRest: "transparent",
  chipOn: "rgba(255,255,255,0.07)",
  chipHover: "rgba(255,255,255,0.04)",
  pickerRest: "transparent",
  navIcon: "#646467",
  navIconSelected: "#C9C9CB",
  violet: "#a855f7",
  teal: "#06b6d4",
  white: "#FFFFFF",
  black: "#000000",
  folderBack: "#262628",
  folderFront: "#A1A1A1",
  sessionError: "#E5484D",
  treeLine: "#3A3A3D",
  markDisc: "#2A2A2D",
  navSelected: "rgba(255,255,255,0.06)",
  navChip: "rgba(255,255,255,0.04)",
  sidebarText: "#B2B2B6",
  menu: "#303030",
  menuHighlight: "#4F4F4F",
  menuHint: "#A5A5A5",
  reasoningBarFrom: "#B5B0FA",
  reasoningBarTo: "#9893E8",
  reasoningBarEmpty: "#55565A",
  modal: darkModal as ZodaModalPalette,
};

/**
 * `light` lists its modal colours without a spread, so a key added to `darkModal` is a type error
 * until `light` has it too.
 */
export type ZodaModalPalette = Readonly<typeof darkModal>;
/**
 * A key added to `dark` becomes part of the type, but no error follows where it is missing:
 * `light` starts with a spread of `dark` and silently takes the dark value. `accent` and
 * `stopFill` are inherited that way. The cast on `paletteVariant` keeps its type wide enough for
 * "suite" to be assigned.
 */
export type ZodaPalette = Readonly<typeof dark>;

/** Warm greys. Every text level is readable on the surfaces where it is used. */
const light: ZodaPalette = {
  ...dark,
  background: "#F6F6F3",
  chromeSurface: "#F1F1ED",
  panel: "#FFFFFF",
  card: "#FFFFFF",
  surface: "#FBFBF9",
  surface1: "#FFFFFF",
  surface2: "#F0F0EC",
  surface3: "#ECECE7",
  inputSurface: "#F2F2ED",
  line: "#E9E9E4",
  overlay: "rgba(0,0,0,0.35)",
  editorSurface: "#FCFCFA",
  editorGutter: "#F3F3EF",
  border: "#E2E2DD",
  borderStrong: "#D3D3CD",
  textBright: "#111110",
  text: "#1C1C1A",
  textSubtle: "#3F3F3B",
  muted: "#6B6B66",
  textFaint: "#71716C",
  textSecondary: "#585853",
  textTertiary: "#6E6E69",
  accentText: "#856600",
  primaryBg: "#1C1C1A",
  primaryFg: "#FFFFFF",
  primaryHover: "#000000",
  primaryPress: "#3A3A36",
  buttonFill: "#DFDFD9",
  buttonFillHover: "#D4D4CD",
  buttonFillPress: "#C9C9C1",
  buttonQuietHover: "rgba(0,0,0,0.06)",
  buttonQuietPress: "rgba(0,0,0,0.10)",
  buttonOff: "rgba(0,0,0,0.04)",
  attentionHover: "#DFAE22",
  attentionPress: "#C99D1D",
  dangerHover: "rgba(201,72,63,0.16)",
  dangerPress: "rgba(201,72,63,0.24)",
  selectionMark: "#1C1C1A",
  selectionText: "#1C1C1A",
  accentTint: "rgba(232,185,49,0.22)",
  accentTintStrong: "rgba(232,185,49,0.22)",
  danger: "#C9483F",
  dangerTint: "rgba(201,72,63,0.08)",
  warn: "#855607",
  warnTint: "rgba(229,165,75,0.18)",
  success: "#2B9467",
  successTint: "rgba(43,148,103,0.12)",
  running: "#3B63B5",
  runningTint: "rgba(59,99,181,0.10)",
  info: "#8A6A00",
  infoTint: "rgba(232,185,49,0.22)",
  hoverSoft: "#F1F1ED",
  hover: "#EDEDE8",
  selected: "#E8E8E3",
  fill: "#E7E7E2",
  popover: "#FFFFFF",
  strip: "#EEEEEA",
  menuRowSelected: "rgba(0,0,0,0.08)",
  menuRowHover: "rgba(0,0,0,0.04)",
  field: "#EDEDE8",
  chipRest: "#EFEFEA",
  chipOn: "#E2E2DC",
  chipHover: "#E8E8E3",
  pickerRest: "#EFEFEA",
  navIcon: "#74746F",
  navIconSelected: "#3F3F3B",
  folderBack: "#C9C9C2",
  folderFront: "#8A8A8A",
  sessionError: "#CE2C31",
  treeLine: "#D0D0D0",
  markDisc: "#E8E8E8",
  navSelected: "rgba(0,0,0,0.06)",
  navChip: "rgba(0,0,0,0.04)",
  sidebarText: "#4D4D4D",
  menu: "#FFFFFF",
  menuHighlight: "#ECECE7",
  menuHint: "#6A6A65",
  reasoningBarFrom: "#8E87F0",
  reasoningBarTo: "#6F68D8",
  reasoningBarEmpty: "#D6D6DA",
  modal: {
    page: "#ECECE8",
    background: "#F6F6F3",
    surface: "#FFFFFF",
    surface2: "#F0F0EC",
    input: "#F2F2ED",
    line: "#E2E2DD",
    text: "#1C1C1A",
    textSecondary: "#585853",
    textTertiary: "#6E6E69",
    tag: "#EBEBE6",
    accentText: "#856600",
  },
};

/** The same light theme in neutral greys. */
const suiteLight: ZodaPalette = {
  ...light,
  background: "#F7F7F7",
  chromeSurface: "#F2F2F2",
  surface: "#FBFBFB",
  surface2: "#F1F1F2",
  surface3: "#EDEDEE",
  inputSurface: "#F2F2F3",
  line: "#EAEAEB",
  editorSurface: "#FCFCFC",
  editorGutter: "#F4F4F4",
  border: "#E4E4E5",
  borderStrong: "#D5D5D7",
  textBright: "#111113",
  text: "#1B1B1D",
  textSubtle: "#404043",
  muted: "#6B6B6E",
  textFaint: "#9A9A9D",
  textSecondary: "#58585B",
  textTertiary: "#6E6E71",
  primaryBg: "#1B1B1D",
  primaryPress: "#3A3A3D",
  buttonFill: "#E0E0E1",
  buttonFillHover: "#D5D5D7",
  buttonFillPress: "#CACACC",
  selectionMark: "#1B1B1D",
  selectionText: "#1B1B1D",
  hoverSoft: "rgba(0,0,0,0.035)",
  hover: "#EEEEEF",
  selected: "rgba(0,0,0,0.06)",
  fill: "#E8E8E9",
  paletteVariant: "suite",
  strip: "#EFEFF0",
  field: "#EEEEEF",
  chipRest: "transparent",
  chipOn: "rgba(0,0,0,0.07)",
  chipHover: "rgba(0,0,0,0.04)",
  pickerRest: "transparent",
  navIcon: "#747477",
  navIconSelected: "#404043",
  folderBack: "#CACACC",
  menuHighlight: "#EDEDEE",
  menuHint: "#6A6A6D",
  modal: {
    ...light.modal,
    page: "#EEEEEF",
    background: "#F7F7F7",
    surface2: "#F1F1F2",
    input: "#F2F2F3",
    line: "#E4E4E5",
    text: "#1B1B1D",
    textSecondary: "#58585B",
    textTertiary: "#6E6E71",
    tag: "#ECECED",
  },
};

/**
 * The part of the blue accent that both themes share; colours that have to suit a dark or a light
 * ground are set in the two functions below. The tints repeat the accent in decimal, 21, 59 and DC
 * being 33, 89 and 220, so they must change along with it.
 */
const blueAccent = {
  accent: "#2159DC",
  onAccent: "#FFFFFF",
  accentTint: "rgba(33,89,220,0.16)",
  accentTintStrong: "rgba(33,89,220,0.16)",
  accentBorder: "#2159DC",
  infoTint: "rgba(33,89,220,0.16)",
};

/**
 * Leaves its argument untouched and keeps `paletteVariant`, so it serves both variants. Blue text
 * is lighter than the accent fill here, because it has to be readable on dark surfaces.
 */
function blueDark(palette: ZodaPalette): ZodaPalette {
  // Later entries win, so the palette comes first. The spread is shallow: without the inner one,
  // `modal` would hold `accentText` and lose its other ten colours.
  return {
    ...palette,
    ...blueAccent,
    accentText: "#6E95F0",
    attentionHover: "#2E6AEB",
    attentionPress: "#1B4BB5",
    info: "#6E95F0",
    modal: { ...palette.modal, accentText: "#7AA0F2" },
  };
}

/**
 * Text can use the accent itself on a light ground. Hovering and pressing darken it in two steps,
 * from #2159DC to #1B4BB5 and then #173F99, whereas `blueDark` lightens on hover and darkens on
 * press.
 */
function blueLight(palette: ZodaPalette): ZodaPalette {
  return {
    ...palette,
    ...blueAccent,
    accentText: "#2159DC",
    attentionHover: "#1B4BB5",
    attentionPress: "#173F99",
    info: "#2159DC",
    modal: { ...palette.modal, accentText: "#2159DC" },
  };
}

/**
 * Has the same colours as `dark` and differs in the variant alone. The modal object is the same
 * one, not a copy, so nothing may write to it.
 */
const suiteDark: ZodaPalette = { ...dark, paletteVariant: "suite" };

/** All eight palettes, built once and shared. */
export const PALETTES: Readonly<
  Record<ZodaPaletteVariant, Record<ZodaAccentName, Record<ZodaThemeName, ZodaPalette>>>
> = {
  zoda: {
    yellow: { dark, light },
    blue: { dark: blueDark(dark), light: blueLight(light) },
  },
  suite: {
    yellow: { dark: suiteDark, light: suiteLight },
    blue: { dark: blueDark(suiteDark), light: blueLight(suiteLight) },
  },
};

/**
 * This and the next constant are the very objects under `PALETTES.zoda.yellow`, so comparing them
 * by identity works.
 */
export const DARK_THEME: ZodaPalette = dark;
export const LIGHT_THEME: ZodaPalette = light;

/** The colour for text of this tone: `danger` and `success` themselves suit only glyphs. */
export function labelColor(palette: ZodaPalette, tone: string): string {
  // The tone is recognised by its string, so it must come from the same palette. The dark
  // `danger`, #E5655B, passed with the light palette matches nothing and is returned unmixed.
  const { danger, success, text } = palette;
  // Mixing with the text colour moves the tone towards the end of the scale that stands out from
  // the surfaces, in dark and light themes alike. `danger`, `success` and `text` have to stay hex
  // colours for this; other tones pass through in whatever form they have.
  return tone === danger || tone === success ? mixHex(tone, text, 0.3) : tone;
}
