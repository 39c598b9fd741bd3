import type { ZodaPalette } from "../../theme/zodaTheme";

/**
 * Creates one style sheet per palette, on first use. Meant for elements rendered by the thousand:
 * the platform processes a sheet's styles once, but inline styles on every use.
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
