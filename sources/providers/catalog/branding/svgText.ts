/** Recolours a monochrome glyph and cuts it out of a disc. Neither function makes the markup safe. */
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";

export const SVG_NAMESPACE = "http://www.w3.org/2000/svg";

const HEX_COLOR = /^#(?:[0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/i;
const RGB_COLOR =
  /^rgba?\(\s*\d{1,3}\s*,\s*\d{1,3}\s*,\s*\d{1,3}\s*(?:,\s*(?:0|1|0?\.\d+)\s*)?\)$/i;

const MONOCHROME_PAINT =
  /\b((?:fill|stroke|stop-color)\s*=\s*)(["'])(?:black|white|#000|#fff|#000000|#ffffff|currentColor)\2/gi;

/**
 * The first group holds the root's attributes. A ">" inside quotes does not end the tag. Stopping at
 * an unquoted "<" keeps the search linear in a file of unclosed tags.
 */
export const SVG_START_TAG = /<svg(?=[\s>])((?:"[^"]*"|'[^']*'|[^"'<>])*)>/i;
const SVG_DOCUMENT = new RegExp(
  `^(?:<\\?xml[^>]*\\?>\\s*)?${SVG_START_TAG.source}([\\s\\S]*)</svg\\s*>$`,
  "i",
);
/** The look-behind keeps the search linear on a long run of name characters. */
const ATTRIBUTE = /(?<![\w:-])([\w:-]+)\s*=\s*("[^"]*"|'[^']*')/g;

/** These describe the document rather than how its shapes are painted. */
const ROOT_ONLY_ATTRIBUTES = new Set([
  "xmlns",
  "xmlns:xlink",
  "version",
  "width",
  "height",
  "viewbox",
  "x",
  "y",
  "preserveaspectratio",
  "style",
  "class",
  "id",
]);

interface Attribute {
  /** In lower case. */
  readonly name: string;
  readonly value: string;
  readonly source: string;
}

export interface CutoutMarkOptions {
  readonly size: number;
  /** The length of the glyph's longer side. */
  readonly glyph: number;
  readonly disc: string;
  readonly cutout: string;
}

/** Replaces black, white and currentColor. Any other paint, and all of `style`, stays as it is. */
export function colorizeMonochromeSvg(svg: string, color: string): string {
  const paint = isAcceptedColor(color) ? color : ZODA_THEME.black;
  return svg.replace(
    MONOCHROME_PAINT,
    (_match, assignment, quote) => `${assignment}${quote}${paint}${quote}`,
  );
}

/** Null when a colour or size is refused, or the text is not one SVG with a usable view box. */
export function composeCutoutMarkSvg(
  svg: string,
  { size, glyph, disc, cutout }: CutoutMarkOptions,
): string | null {
  if (!isAcceptedColor(disc) || !isAcceptedColor(cutout) || !(size > 0 && glyph > 0)) return null;
  const [, rootAttributes, content] = SVG_DOCUMENT.exec(svg.trim()) ?? [];
  if (rootAttributes === undefined) return null;
  const attributes = readAttributes(rootAttributes);
  const box = viewBoxOf(attributes);
  if (!box) return null;

  const scale = glyph / Math.max(box.width, box.height);
  const x = (size - box.width * scale) / 2 - box.x * scale;
  const y = (size - box.height * scale) / 2 - box.y * scale;
  const kept = attributes.filter(({ name }) => !ROOT_ONLY_ATTRIBUTES.has(name));
  const glyphGroup = `<g${kept.map(({ source }) => ` ${source}`).join("")}>${content}</g>`;
  const half = size / 2;
  return (
    `<svg xmlns="${SVG_NAMESPACE}" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}">` +
    `<circle cx="${half}" cy="${half}" r="${half}" fill="${disc}"/>` +
    `<g transform="translate(${rounded(x)} ${rounded(y)}) scale(${rounded(scale)})">` +
    `${colorizeMonochromeSvg(glyphGroup, cutout)}</g></svg>`
  );
}

export function readAttributes(text: string): Attribute[] {
  return [...text.matchAll(ATTRIBUTE)].map(([source, name = "", quoted = ""]) => ({
    name: name.toLowerCase(),
    value: quoted.slice(1, -1),
    source,
  }));
}

function isAcceptedColor(color: string): boolean {
  return HEX_COLOR.test(color) || RGB_COLOR.test(color);
}

function viewBoxOf(attributes: readonly Attribute[]) {
  const read = (name: string) => attributes.find((attribute) => attribute.name === name)?.value;
  const numbers = read("viewbox")
    ?.trim()
    .split(/[\s,]+/)
    .map(Number) ?? [
    0,
    0,
    Number.parseFloat(read("width") ?? ""),
    Number.parseFloat(read("height") ?? ""),
  ];
  const [x = 0, y = 0, width = 0, height = 0] = numbers;
  const usable = numbers.length === 4 && numbers.every(Number.isFinite) && width > 0 && height > 0;
  return usable ? { x, y, width, height } : null;
}

function rounded(value: number): number {
  return Number(value.toFixed(6));
}
