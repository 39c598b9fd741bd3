/*
 * Tests the structure of the palettes and the contrast of their text. `PALETTES` is flattened into
 * named cases that both tests use. The first test compares keys, colour formats and the number of
 * colours that differ between palettes. The second computes a contrast ratio for each listed pair
 * of text and surface, and gathers the weak ones so that a failure names them together.
 */
import { expect, test } from "vitest";
import { labelColor, PALETTES, type ZodaPalette } from "./palettes";

/**
 * Two variants, two accents and two themes give eight cases, with names such as "zoda yellow
 * dark".
 */
const palettes = Object.entries(PALETTES).flatMap(([variant, accents]) =>
  Object.entries(accents).flatMap(([accent, themes]) =>
    Object.entries(themes).map(([theme, palette]) => ({
      name: `${variant} ${accent} ${theme}`,
      palette,
    })),
  ),
);

/**
 * Leaves out the two keys that hold no colour string, so the tables below can name only colours.
 */
type ColorName = Exclude<keyof ZodaPalette, "paletteVariant" | "modal">;

/**
 * Own colours come first and modal ones last, an order that `differences` relies on.
 */
function colorsOf({ paletteVariant: _variant, modal, ...colors }: ZodaPalette): string[] {
  return [...Object.values(colors), ...Object.values(modal)];
}

/** How many colours differ: the palette's own, then the modal ones. */
function differences(a: ZodaPalette, b: ZodaPalette): [number, number] {
  // Compares by position, which is meaningful only because the palettes have the same keys in the
  // same order.
  const count = (left: string[], right: string[]): number =>
    left.filter((color, index) => color !== right[index]).length;
  // Of the 92 keys, `paletteVariant` and `modal` are not colours. The first 90 entries are thus
  // the palette's own, and the slice cuts off the modal ones counted separately.
  return [
    count(colorsOf(a).slice(0, 90), colorsOf(b).slice(0, 90)),
    count(Object.values(a.modal), Object.values(b.modal)),
  ];
}

test("the palettes share their keys and differ only by theme, accent and variant", () => {
  const { zoda, suite } = PALETTES;
  for (const { name, palette } of palettes) {
    // Comparing arrays of keys checks their order as well as their names.
    expect(Object.keys(palette), name).toEqual(Object.keys(zoda.yellow.dark));
    expect(palette.primaryBg, name).toMatch(/^#[0-9A-F]{6}$/);
    // Hex digits may be upper or lower case but not mixed within one colour.
    for (const color of colorsOf(palette)) {
      expect(color, name).toMatch(
        /^(#[0-9A-F]{6}|#[0-9a-f]{6}|rgba\(\d+,\d+,\d+,[\d.]+\)|transparent)$/,
      );
    }
  }
  // These counts are exact, so adding a key or giving a theme its own value for a colour means
  // updating them.
  expect(Object.keys(zoda.yellow.dark)).toHaveLength(92);
  expect(differences(zoda.yellow.dark, zoda.yellow.light)).toEqual([80, 11]);
  expect(differences(zoda.yellow.dark, suite.yellow.dark)).toEqual([0, 0]);
  expect(differences(zoda.yellow.light, suite.yellow.light)).toEqual([40, 9]);
  for (const theme of ["dark", "light"] as const) {
    // The ten are the six colours of `blueAccent` and the four that each blue function sets
    // itself; the modal one is `accentText`.
    expect(differences(zoda.yellow[theme], zoda.blue[theme])).toEqual([10, 1]);
    expect(differences(suite.yellow[theme], suite.blue[theme])).toEqual([10, 1]);
  }
});

type Channels = [number, number, number, number];

function channels(color: string): Channels {
  if (color === "transparent") return [0, 0, 0, 0];
  // Rewrites the colour as a JSON array: "rgba(0,0,0,0.5)" becomes [0,0,0,0.5].
  if (color.startsWith("rgba")) return JSON.parse(color.replace("rgba(", "[").replace(")", "]"));
  // The offsets skip the "#": in "#1D1D1F", `byte(1)` reads "1D", which is 29.
  const byte = (start: number): number => Number.parseInt(color.slice(start, start + 2), 16);
  return [byte(1), byte(3), byte(5), 1];
}

/** The luminance of a colour laid over an opaque one. */
function luminance(color: string, below: string): number {
  const [top, ground] = [channels(color), channels(below)];
  const [red, green, blue] = [0, 1, 2].map((index) => {
    // Blends by the upper colour's opacity. White at 0.08 over a channel of 29 gives 255 * 0.08 +
    // 29 * 0.92, about 47.
    const mixed = (top[index] as number) * top[3] + (ground[index] as number) * (1 - top[3]);
    const share = mixed / 255;
    // Converts the sRGB value to linear light, which the weights below expect.
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrast(text: string, surface: string, card: string): number {
  // Both colours are laid over the card first, because a translucent one has no luminance of its
  // own.
  const [a, b] = [luminance(text, card), luminance(surface, card)];
  // The lighter one goes on top, so the order of the arguments does not matter. White and black
  // give 1.05 / 0.05 = 21.
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05);
}

const PAGE: ColorName[] = ["background", "panel", "card", "inputSurface", "popover", "surface"];

/**
 * Within a group every text is checked on every surface. The first group makes 4 * 13 = 52 pairs.
 * A new text colour is not checked until it is listed here.
 */
const readable: { text: ColorName[]; on: ColorName[] }[] = [
  {
    text: ["textBright", "text", "textSubtle", "selectionText"],
    on: [...PAGE, "surface2", "surface3", "chromeSurface", "strip", "hover", "selected", "fill"],
  },
  {
    text: ["text"],
    on: ["buttonFill", "buttonFillHover", "buttonFillPress", "menu", "menuHighlight", "field"],
  },
  { text: ["muted", "textSecondary", "accentText", "warn", "running", "info"], on: PAGE },
  { text: ["muted", "sidebarText"], on: ["chromeSurface"] },
  { text: ["warn"], on: ["warnTint"] },
  { text: ["running"], on: ["runningTint"] },
  { text: ["menuHint"], on: ["menu"] },
  { text: ["primaryFg"], on: ["primaryBg", "primaryHover", "primaryPress"] },
  { text: ["onAccent"], on: ["accent", "attentionHover", "attentionPress"] },
  { text: ["onStopFill"], on: ["stopFill", "stopFillHover"] },
];

/**
 * The minimum ratio that WCAG level AA sets for text of normal size.
 */
const READABLE = 4.5;

test.each(palettes)("text is readable on its surfaces: $name", ({ palette }) => {
  const weak: string[] = [];
  const check = (text: string, surface: string, pair: string): void => {
    const ratio = contrast(text, surface, palette.card);
    // The unrounded ratio decides, so 4.499 is reported although it prints as 4.50.
    if (ratio < READABLE) weak.push(`${pair} ${ratio.toFixed(2)}`);
  };
  for (const { text, on } of readable) {
    for (const ink of text) {
      for (const surface of on) check(palette[ink], palette[surface], `${ink} on ${surface}`);
    }
  }
  // Checks the mixed colour that `labelColor` returns, since the plain tone is not meant for text.
  const dangerLabel = labelColor(palette, palette.danger);
  for (const surface of [...PAGE, "dangerTint", "dangerHover", "menu"] as const) {
    check(dangerLabel, palette[surface], `danger label on ${surface}`);
  }
  for (const surface of PAGE) {
    check(labelColor(palette, palette.success), palette[surface], `success label on ${surface}`);
  }
  const { modal } = palette;
  for (const ink of ["text", "textSecondary", "accentText"] as const) {
    for (const surface of ["background", "surface", "input"] as const) {
      check(modal[ink], modal[surface], `modal ${ink} on ${surface}`);
    }
  }
  // The dark theme's third text level is faint by design.
  if (palette.background !== PALETTES.zoda.yellow.dark.background) {
    // Reached by the light palettes only: the dark ones all keep the background of the yellow dark
    // palette.
    for (const surface of PAGE) {
      check(palette.textTertiary, palette[surface], `textTertiary on ${surface}`);
    }
  }
  expect(weak).toEqual([]);
});
