/** Breakpoints and geometry that page layouts and session screens share with the shell. */

import type { ReactNode } from "react";

/**
 * The comparisons put 900 itself on the desktop side; 899 is the widest compact width.
 */
export const ZODA_SHELL_DESKTOP_BREAKPOINT = 900;
export const ZODA_CONTENT_NARROW_BREAKPOINT = 720;
export const MOBILE_SESSION_HEADER_CONTENT_HEIGHT = 50;
export const MOBILE_SESSION_HEADER_MIN_TOP_PADDING = 4;
export const MOBILE_SESSION_HEADER_BOTTOM_PADDING = 4;
/**
 * Adds up to 58, the header's height when neither the safe area nor the caller asks for more than
 * 4 at the top.
 */
export const MOBILE_SESSION_HEADER_BASE_HEIGHT =
  MOBILE_SESSION_HEADER_CONTENT_HEIGHT +
  MOBILE_SESSION_HEADER_MIN_TOP_PADDING +
  MOBILE_SESSION_HEADER_BOTTOM_PADDING;

/** A smaller gap comes from the browser's own toolbars, not from a keyboard. */
const MIN_KEYBOARD_HEIGHT = 120;

export interface ShellEnvironment {
  readonly isDesktopApp: boolean;
  readonly platform: string;
  readonly viewportWidth: number;
}

export function shouldUseZodaShellLayout({
  isDesktopApp,
  platform,
  viewportWidth,
}: ShellEnvironment): boolean {
  // The desktop app qualifies at any width. Elsewhere only the web platform can, so a wide native
  // tablet does not.
  return isDesktopApp || (platform === "web" && viewportWidth >= ZODA_SHELL_DESKTOP_BREAKPOINT);
}

export function shouldRenderComposerChromeInHeader(environment: ShellEnvironment): boolean {
  return !shouldUseZodaShellLayout(environment);
}

export interface MobileSessionHeaderInput {
  readonly minimumTopPadding?: number;
  readonly topSafeAreaInset: number;
  readonly viewportWidth: number;
  readonly sessionScreen: boolean;
  readonly usesNativeStackHeader: boolean;
  readonly mobileTopStrip?: ReactNode;
}

export interface MobileSessionHeaderGeometry {
  readonly floating: boolean;
  readonly inFlow: boolean;
  readonly topPadding: number;
  readonly headerHeight: number;
  readonly contentTopInset: number;
}

export function resolveMobileSessionHeaderGeometry(
  input: MobileSessionHeaderInput,
): MobileSessionHeaderGeometry {
  // The safe area replaces the minimum padding and is not added to it: an inset of 24 gives 24, an
  // inset of 0 gives 4.
  const topPadding = Math.max(
    input.minimumTopPadding ?? MOBILE_SESSION_HEADER_MIN_TOP_PADDING,
    input.topSafeAreaInset,
  );
  const headerHeight =
    MOBILE_SESSION_HEADER_CONTENT_HEIGHT + topPadding + MOBILE_SESSION_HEADER_BOTTOM_PADDING;
  const isCompact =
    input.viewportWidth < ZODA_SHELL_DESKTOP_BREAKPOINT &&
    input.sessionScreen &&
    !input.usesNativeStackHeader;
  // A compact header is either floating or in flow, and any other header is neither. Only the
  // floating one lies over the content, so only it yields a content inset.
  const floating = isCompact && !input.mobileTopStrip;
  return {
    floating,
    inFlow: isCompact && !floating,
    topPadding,
    headerHeight,
    contentTopInset: floating ? headerHeight : 0,
  };
}

export function resolveKeyboardVerticalOffset(offset: number, extra = 0): number {
  // Each value is cleaned before the sum, so a negative or non-finite offset cannot eat into the
  // extra.
  const length = (value: number): number => (Number.isFinite(value) ? Math.max(0, value) : 0);
  return length(offset) + length(extra);
}

export function resolveVisualViewportKeyboardHeight(
  fullHeight: number,
  visibleHeight: number,
  visibleTop = 0,
): number {
  // The part above the visible area is not keyboard: a height of 800 with 500 visible from 50
  // leaves 250.
  const gap = fullHeight - visibleHeight - visibleTop;
  return Number.isFinite(gap) && gap >= MIN_KEYBOARD_HEIGHT ? Math.round(gap) : 0;
}

/** Pins the app's root to the viewport so that the page itself never scrolls. Returns the undo function. */
export function constrainZodaViewport(page: Pick<Document, "getElementById">): () => void {
  const style = page.getElementById("root")?.style;
  // Callers can run the returned function without checking whether a root element was found.
  if (!style) return () => undefined;
  // Read before the assignment below, so that undoing restores the inline values the root had.
  const { position, inset, overflow } = style;
  Object.assign(style, { position: "fixed", inset: "0", overflow: "clip" });
  return () => {
    Object.assign(style, { position, inset, overflow });
  };
}
