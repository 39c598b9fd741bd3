import * as Font from "expo-font";

/** The value of importing a bundled font file. */
export type FontFile = string | number;

/** The object through which every font of a page is loaded, the icon fonts included. */
export interface FontLoader {
  loadAsync?(family: string, source: unknown): Promise<unknown>;
}

/** Registers the file under the family's name; resolves when text can use the font. */
export async function loadFont(family: string, file: FontFile): Promise<void> {
  await Font.loadAsync(family, file);
  // The guarded loader swallows failures, so check with the browser that the font has loaded.
  await document.fonts.load(`16px "${family}"`);
}

/** Null on the phone. */
export function webFontLoader(): FontLoader | null {
  // The font library registers its loader on this global for the icon fonts; it does not export it.
  const { expo } = globalThis as { expo?: { modules?: { ExpoFontLoader?: FontLoader } } };
  return expo?.modules?.ExpoFontLoader ?? null;
}
