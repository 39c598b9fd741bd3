import type { FontFile, FontLoader } from "./index.web";

export type { FontFile, FontLoader };

/** The families that tests have loaded. */
export const memoryFonts = new Map<string, FontFile>();

export async function loadFont(family: string, file: FontFile): Promise<void> {
  memoryFonts.set(family, file);
}

/** The fake page's font loader. */
export const memoryFontLoader: FontLoader = {};

export function webFontLoader(): FontLoader | null {
  return memoryFontLoader;
}
