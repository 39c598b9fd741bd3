import * as Font from "expo-font";

/** A font file of the bundle, as an import of it gives it. */
export type FontFile = string | number;

/** The object through which every font of a page is loaded, the icon fonts included. */
export interface FontLoader {
  loadAsync?(family: string, source: unknown): Promise<unknown>;
}

/** Registers the file under the family's name; text can use it once this is done. */
export async function loadFont(family: string, file: FontFile): Promise<void> {
  await Font.loadAsync(family, file);
  // A guarded loader answers failures without failing; the browser itself says whether the font is there.
  await document.fonts.load(`16px "${family}"`);
}

/** Null on the phone. */
export function webFontLoader(): FontLoader | null {
  // The font library registers its loader here for the icon fonts; it has no other way out.
  const { expo } = globalThis as { expo?: { modules?: { ExpoFontLoader?: FontLoader } } };
  return expo?.modules?.ExpoFontLoader ?? null;
}
