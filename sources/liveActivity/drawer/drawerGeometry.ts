/** The drawer's heights, and the rules by which its view handles drags, taps and focus. */
import type { MobileDrawerHeight } from "./drawerState";

export const PEEK_FRACTION = 0.5;
export const PEEK_MIN_HEIGHT = 300;
/** A released drag is projected this far ahead at its release velocity. */
export const SNAP_PROJECTION_MS = 120;
/** How far a press may move and still count as a tap. */
export const TAP_SLOP = 4;

export interface MobileDrawerGeometry {
  readonly peekHeight: number;
  readonly fullHeight: number;
}

export function mobileDrawerGeometry({
  windowHeight,
  topInset,
  dockHeight,
}: {
  readonly windowHeight: number;
  readonly topInset: number;
  readonly dockHeight: number;
}): MobileDrawerGeometry {
  const available = windowHeight - Math.max(0, topInset) - Math.max(0, dockHeight);
  const fullHeight = Math.round(Math.max(0, available));
  const wantedPeek = Math.max(Math.round(fullHeight * PEEK_FRACTION), PEEK_MIN_HEIGHT);
  return { peekHeight: Math.min(fullHeight, wantedPeek), fullHeight };
}

export function visibleHeightFor(
  height: MobileDrawerHeight,
  geometry: MobileDrawerGeometry,
): number {
  return { closed: 0, peek: geometry.peekHeight, full: geometry.fullHeight }[height];
}

export function resolveSnap({
  geometry: { peekHeight, fullHeight },
  visibleHeight,
  velocityY,
}: {
  readonly geometry: MobileDrawerGeometry;
  readonly visibleHeight: number;
  /** In pixels per millisecond; positive while the sheet moves down. */
  readonly velocityY: number;
}): MobileDrawerHeight {
  const projected = visibleHeight - velocityY * SNAP_PROJECTION_MS;
  if (projected < peekHeight / 2) return "closed";
  return projected > (peekHeight + fullHeight) / 2 ? "full" : "peek";
}

export function handleTapTarget(height: MobileDrawerHeight): MobileDrawerHeight {
  if (height === "closed") return height;
  return height === "peek" ? "full" : "peek";
}

/** Each Ask request focuses the field once, as soon as the drawer is open. */
export function askFocusDecision({
  isOpen,
  askToken,
  handledToken,
}: {
  readonly isOpen: boolean;
  readonly askToken: number;
  readonly handledToken: number;
}): { readonly focus: boolean; readonly handledToken: number } {
  if (!isOpen || askToken === handledToken) return { focus: false, handledToken };
  return { focus: askToken > 0, handledToken: askToken };
}

/** The page behind the drawer gives up its focus, and so its keyboard, when the drawer opens. */
export function shouldReleaseFocusOnOpen(wasOpen: boolean, isOpen: boolean): boolean {
  return isOpen && !wasOpen;
}
