/*
 * Loads fonts through Expo on the phone, where there is no page font loader to offer.
 */
import * as Font from "expo-font";
import type { FontFile, FontLoader } from "./index.web";

export type { FontFile, FontLoader };

export function loadFont(family: string, file: FontFile): Promise<void> {
  // Passes a failed load on to the caller.
  return Font.loadAsync(family, file);
}

export function webFontLoader(): FontLoader | null {
  return null;
}
