import type { ZodaPalette } from "../../theme/zodaTheme";

/** A colour by its key in the palette, for controls whose caller chooses among all of them. */
export type PaletteColor = Exclude<keyof ZodaPalette, "modal" | "paletteVariant">;
