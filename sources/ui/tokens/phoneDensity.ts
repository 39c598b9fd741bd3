/**
 * Controls are sized for a desktop pointer and grow on phones. The device is detected once, on
 * import, so that sizes are plain constants; rotating or splitting the screen does not change them.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { hasCoarsePointer, type Size, screenSize } from "@zanvo/zoda/platform/windowSize";

/** A screen whose shorter side is below this is a phone's. */
export const PHONE_SHORT_SIDE = 600;
/** The smallest edge of a touch target. */
export const TOUCH_TARGET = 44;

export function detectPhoneDensity(
  platform: string = isNativeBuild ? "android" : "web",
  screen: Size | null = screenSize(),
  coarsePointer: boolean = hasCoarsePointer(),
): boolean {
  const touched =
    platform === "android" || platform === "ios" || (platform === "web" && coarsePointer);
  if (!touched || !screen) return false;
  const shortSide = Math.min(screen.width, screen.height);
  return shortSide > 0 && shortSide < PHONE_SHORT_SIDE;
}

export const PHONE_DENSITY = detectPhoneDensity();

export function byDensity<Desktop, Phone>(desktop: Desktop, phone: Phone): Desktop | Phone {
  return PHONE_DENSITY ? phone : desktop;
}

export function textSize(size: number): number {
  if (!PHONE_DENSITY || size > 20) return size;
  return size > 15 ? size + 1 : size + 2;
}

export function iconSize(size: number): number {
  if (!PHONE_DENSITY || size >= 24) return size;
  return Math.min(24, Math.round(size * 1.25));
}

/** A control's height, on phones at least `minimum`. */
export function touchHeight(height: number, minimum = 48): number {
  return PHONE_DENSITY ? Math.max(height, minimum) : height;
}

/** The hit slop that gives a control of this size a large enough touch target on phones. */
export function touchHitSlop(size: number, slop?: number): number | undefined {
  if (!PHONE_DENSITY) return slop;
  const needed = Math.ceil(Math.max(0, TOUCH_TARGET - size) / 2);
  return Math.max(needed, slop ?? 0) || undefined;
}
