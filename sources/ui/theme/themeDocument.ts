/** Applies the theme to the web page around the client's views. Does nothing without a document. */
import { DARK_THEME, type ZodaPalette } from "./palettes";

/**
 * Used for both the `--zanvo-text-font` shorthand and the page's own `font-size`, so the two stay
 * equal.
 */
export const ZODA_UI_FONT_SIZE_PX = 14;
export const ZODA_UI_FONT_STACK = '"Zanvo Reference Inter", Inter, "Segoe UI", Arial, sans-serif';
export const ZODA_MONO_FONT_STACK =
  'ui-monospace, "SF Mono", "Cascadia Mono", "Cascadia Zoda", Consolas, "Liberation Mono", Menlo, monospace';

export interface ZodaUiFonts {
  readonly body: string;
  readonly mono: string;
}

/**
 * `styleElement` finds its tags again by these ids, so a repeated install overwrites the text
 * instead of adding another tag.
 */
const ROOT_STYLE_ID = "zanvo-code-theme-root";
const FONT_FACES_ID = "zanvo-code-font-faces";

const interFace = (weight: number): string =>
  `@font-face{font-family:Inter;font-style:normal;font-weight:${weight};font-display:swap;src:url(/fonts/inter-${weight}.woff) format("woff")}`;

/**
 * The variable face spans the weights 100 to 900, but only for the characters in its
 * `unicode-range`. For other characters the browser moves on to the next family in
 * `ZODA_UI_FONT_STACK`, which is Inter with its four fixed weights.
 */
export const ZODA_UI_FONT_FACES = [
  ...[400, 500, 600, 700].map(interFace),
  '@font-face{font-family:"Zanvo Reference Inter";font-style:normal;font-weight:100 900;font-display:swap;src:url(/fonts/inter-reference-latin-variable.woff2) format("woff2");unicode-range:U+0000-00FF,U+0131,U+0152-0153,U+02BB-02BC,U+02C6,U+02DA,U+02DC,U+0304,U+0308,U+0329,U+2000-206F,U+20AC,U+2122,U+2191,U+2193,U+2212,U+2215,U+FEFF,U+FFFD}',
].join("");

/**
 * The palette of the latest install, or null before the first. It lets a change of fonts rewrite
 * the stylesheet without being handed a palette.
 */
let writtenPalette: ZodaPalette | null = null;
let uiFonts: ZodaUiFonts = { body: ZODA_UI_FONT_STACK, mono: ZODA_MONO_FONT_STACK };

/**
 * Reading the property through `globalThis` gives undefined where there is no document, while a
 * bare `document` would throw a ReferenceError.
 */
export function pageDocument(): Document | undefined {
  return globalThis.document;
}

/**
 * Both the inline properties and the `:root` rule are built from this map, so they cover the same
 * names. The names are roles and need not match the palette's keys: `--zanvo-divider` takes
 * `border`, and `--zanvo-dropdown` takes `hover`.
 */
export function zodaThemeCssVars(palette: ZodaPalette): Record<`--${string}`, string> {
  return {
    "--zanvo-bg": palette.background,
    "--zanvo-panel": palette.panel,
    "--zanvo-surface": palette.surface,
    "--zanvo-code-inspector": palette.chromeSurface,
    "--zanvo-code-sidebar": palette.chromeSurface,
    "--zanvo-code-field": palette.surface,
    "--zanvo-card": palette.card,
    "--zanvo-raised": palette.card,
    "--zanvo-deep": palette.chromeSurface,
    "--zanvo-dropdown": palette.hover,
    "--zanvo-text": palette.text,
    "--zanvo-bright": palette.textBright,
    "--zanvo-heading": palette.textBright,
    "--zanvo-subtle": palette.textSubtle,
    "--zanvo-muted": palette.muted,
    "--zanvo-faint": palette.textFaint,
    "--zanvo-accent": palette.accent,
    "--zanvo-on-accent": palette.onAccent,
    "--zanvo-accent-text": palette.accentText,
    "--zanvo-divider": palette.border,
    "--zanvo-divider-strong": palette.borderStrong,
    "--zanvo-hover": palette.hover,
    "--zanvo-input": palette.surface,
    "--zanvo-icon": palette.muted,
    "--icon": palette.muted,
  };
}

/** Colours missing from the palette fall back to the dark theme's. */
export function applyZodaThemeCssVars(
  element: { readonly style?: Partial<Pick<CSSStyleDeclaration, "setProperty">> },
  palette: Partial<ZodaPalette>,
): void {
  const style = element.style;
  if (!style?.setProperty) return;
  for (const [name, value] of Object.entries(zodaThemeCssVars({ ...DARK_THEME, ...palette }))) {
    // A key that is present but undefined overrides the dark colour in the spread above. Such a
    // property is skipped, so the element keeps the value it had.
    if (typeof value === "string") style.setProperty(name, value);
  }
}

/**
 * The default for `fonts` is evaluated on each call, so the sheet uses the fonts that were set
 * last.
 */
export function zodaThemeRootStylesheet(
  palette: ZodaPalette = DARK_THEME,
  fonts: ZodaUiFonts = uiFonts,
): string {
  const variables = Object.entries({
    ...zodaThemeCssVars(palette),
    "--zanvo-body": fonts.body,
    "--zanvo-text-font": `${ZODA_UI_FONT_SIZE_PX}px/1.5 var(--zanvo-body)`,
    "--zanvo-mono": fonts.mono,
  }).map(([name, value]) => `${name}:${value}`);
  return [
    `:root{${variables.join(";")}}`,
    `html,body,#root{height:100%;margin:0;padding:0;background:var(--zanvo-bg);color:var(--zanvo-text);font-family:var(--zanvo-body);font-size:${ZODA_UI_FONT_SIZE_PX}px;line-height:1.5;letter-spacing:0;-webkit-font-smoothing:antialiased}`,
    "[data-zanvo-code-shell]{color:var(--zanvo-text);font-family:var(--zanvo-body)}",
    "[data-zanvo-dialog-panel] [data-zanvo-modal-section],[data-zanvo-dialog-panel] [data-zanvo-settings-tab]{background-color:var(--zanvo-card)}",
  ].join("");
}

/**
 * Inline properties on the root element win over the `:root` rule written here. Once a page has
 * been painted, an install alone does not recolour it; the inline properties must be written again
 * as well.
 */
export function installZodaThemeRootStylesheet(palette: ZodaPalette = DARK_THEME): void {
  // Recorded before the check for a document, so the palette is remembered even where nothing can
  // be written.
  writtenPalette = palette;
  const page = pageDocument();
  if (!page) return;
  styleElement(page, ROOT_STYLE_ID).textContent = zodaThemeRootStylesheet(palette);
  const faces = styleElement(page, FONT_FACES_ID);
  // Rewriting the same faces would make the browser reload the font files.
  if (faces.textContent !== ZODA_UI_FONT_FACES) faces.textContent = ZODA_UI_FONT_FACES;
}

function styleElement(page: Document, id: string): HTMLElement {
  const existing = page.getElementById(id);
  if (existing) return existing;
  const created = page.createElement("style");
  created.id = id;
  (page.head ?? page.documentElement).append(created);
  return created;
}

export function getActiveZodaUiFonts(): ZodaUiFonts {
  return uiFonts;
}

export function setActiveZodaUiFonts({ body, mono }: ZodaUiFonts): void {
  const unchanged = body === uiFonts.body && mono === uiFonts.mono;
  // Unchanged fonts are skipped only if the root stylesheet is already in the page. Otherwise the
  // call goes on and installs it.
  if (unchanged && pageDocument()?.getElementById(ROOT_STYLE_ID)) return;
  // Must come before the install, which reads `uiFonts` through the default argument of
  // `zodaThemeRootStylesheet`.
  uiFonts = { body, mono };
  installZodaThemeRootStylesheet(writtenPalette ?? DARK_THEME);
}

/** The document's root element and body, each where it exists. */
export function pageElements(): HTMLElement[] {
  const page = pageDocument();
  // The loose comparison drops undefined, when there is no document, as well as null, which `body`
  // is until the parser reaches it.
  return [page?.documentElement, page?.body].filter((element) => element != null);
}

/** Writes the palette's properties and plain colours onto the page's elements. */
export function paintPage(palette: ZodaPalette): void {
  for (const element of pageElements()) {
    applyZodaThemeCssVars(element, palette);
    // These two are plain values and not `var()` references, so they keep this palette's colours
    // until the next paint.
    element.style.backgroundColor = palette.background;
    element.style.color = palette.text;
  }
}
