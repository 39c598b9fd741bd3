import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { type FontLoader, webFontLoader } from "@zanvo/zoda/platform/fonts";

/** Marks a loading function that is already guarded. */
const MARKER = "__zanvoSafeFontLoader";

/**
 * Resolves to whether the fonts loaded. A failure only logs a warning; text keeps the fallback
 * font.
 */
export async function loadFontsSafely(
  families: readonly string[],
  load: () => Promise<unknown>,
): Promise<boolean> {
  try {
    await load();
    return true;
  } catch (error) {
    const names = families.join(", ") || "unknown family";
    console.warn(`[fonts] Falling back to the default font for ${names}: ${messageOf(error)}`);
    return false;
  }
}

/**
 * Wraps the loader so that loads never reject. Returns false if it is missing or already wrapped.
 */
export function installSafeFontLoader(loader: FontLoader | null | undefined): boolean {
  const unguarded = loader?.loadAsync;
  if (!loader || typeof unguarded !== "function" || MARKER in unguarded) return false;
  const guarded = (family: string, source: unknown): Promise<boolean> =>
    loadFontsSafely([family], async () => unguarded.call(loader, family, source));
  loader.loadAsync = Object.assign(guarded, { [MARKER]: true });
  return true;
}

/** Call from the browser's entry point. Does nothing on the phone. */
export function installSafeWebFontLoader(): void {
  if (!globalThis.window || !globalThis.document) return;
  try {
    installSafeFontLoader(webFontLoader());
  } catch (error) {
    console.warn(`[fonts] Could not guard the web font loader: ${messageOf(error)}`);
  }
}
