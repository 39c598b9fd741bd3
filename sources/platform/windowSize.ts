import { Dimensions, PixelRatio, useWindowDimensions } from "react-native";

/** In layout units. */
export interface Size {
  readonly width: number;
  readonly height: number;
}

/**
 * The size of the whole screen, however much of it the app occupies. Null when it is unavailable.
 */
export function screenSize(): Size | null {
  try {
    const { width, height } = Dimensions.get("screen");
    return { width, height };
  } catch {
    return null;
  }
}

/** The size of the app's window; re-renders the component when it changes. */
export function useWindowSize(): Size {
  const { width, height } = useWindowDimensions();
  return { width, height };
}

/** Device pixels per layout unit. */
export function pixelRatio(): number {
  return PixelRatio.get() || 1;
}

/** True in a browser whose main pointer is a finger. Always false in the phone's native build. */
export function hasCoarsePointer(): boolean {
  return globalThis.matchMedia?.("(pointer: coarse)").matches ?? false;
}
