import { Dimensions, PixelRatio, useWindowDimensions } from "react-native";

/** In layout units. */
export interface Size {
  readonly width: number;
  readonly height: number;
}

/** The whole screen, however much of it the app has. Null when the device does not tell. */
export function screenSize(): Size | null {
  try {
    const { width, height } = Dimensions.get("screen");
    return { width, height };
  } catch {
    return null;
  }
}

/** The app's window; the component draws again when it changes. */
export function useWindowSize(): Size {
  const { width, height } = useWindowDimensions();
  return { width, height };
}

/** Device pixels to a layout unit. */
export function pixelRatio(): number {
  return PixelRatio.get() || 1;
}

/** True where a finger is the main pointer of a browser; a phone's own build has no such question. */
export function hasCoarsePointer(): boolean {
  return globalThis.matchMedia?.("(pointer: coarse)").matches ?? false;
}
