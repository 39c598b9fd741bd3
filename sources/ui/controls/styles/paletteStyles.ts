import type { ZodaPalette } from "../../theme/zodaTheme";

/**
 * Colours as a style sheet of each palette, made when that palette first draws. For what is drawn by the
 * thousand: the platform works a sheet's records out once, and loose ones at every use.
 */
export function paletteStyles<Sheet>(
  make: (palette: ZodaPalette) => Sheet,
): (palette: ZodaPalette) => Sheet {
  const sheets = new WeakMap<ZodaPalette, Sheet>();
  return (palette) => {
    const known = sheets.get(palette) ?? make(palette);
    sheets.set(palette, known);
    return known;
  };
}
