/** The browser page and its events. A real phone has no page, so there these functions do nothing. */
import { isNativeBuild } from "../target";

/** Null on the phone and in a worker. Pop-ups, the location and `postMessage` are reached through it. */
export function pageWindow(): (Window & typeof globalThis) | null {
  return isNativeBuild || typeof document === "undefined" ? null : window;
}

/** False on a plain http page, unless its host is this device. Browsers withhold Web Crypto there. */
export function isPageSecure(): boolean {
  // Undefined where there is no page.
  return globalThis.isSecureContext !== false;
}

/** False while the user works in another program, even if this window is in sight beside it. */
export function hasWindowFocus(): boolean {
  return pageWindow()?.document.hasFocus() ?? true;
}

/** Listens to a window event such as "storage", "pagehide" or "focus". Returns the unsubscribe function. */
export function onWindowEvent<Name extends keyof WindowEventMap>(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
): () => void {
  const page = pageWindow();
  page?.addEventListener(name, listener);
  return () => page?.removeEventListener(name, listener);
}

/** Sends one of the product's own events to the listeners in this window. */
export function dispatchPageEvent(name: string, detail?: unknown): void {
  const page = pageWindow();
  page?.dispatchEvent(new page.CustomEvent(name, { detail }));
}

export function onPageEvent(name: string, listener: (detail: unknown) => void): () => void {
  const page = pageWindow();
  const handle = (event: Event): void => listener("detail" in event ? event.detail : undefined);
  page?.addEventListener(name, handle);
  return () => page?.removeEventListener(name, handle);
}
