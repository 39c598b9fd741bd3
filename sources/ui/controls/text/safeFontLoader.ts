import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { type FontLoader, webFontLoader } from "@zanvo/zoda/platform/fonts";

/** Marks a loading function that is guarded already. */
const MARKER = "__zanvoSafeFontLoader";

/** True when the fonts are there. A font that fails to load costs a warning; its text keeps the fallback. */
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

/** Guards every load through this loader; false when there was nothing to do. */
export function installSafeFontLoader(loader: FontLoader | null | undefined): boolean {
  const unguarded = loader?.loadAsync;
  if (!loader || typeof unguarded !== "function" || MARKER in unguarded) return false;
  const guarded = (family: string, source: unknown): Promise<boolean> =>
    loadFontsSafely([family], async () => unguarded.call(loader, family, source));
  loader.loadAsync = Object.assign(guarded, { [MARKER]: true });
  return true;
}

/** For the browser's entry. The phone has no page whose fonts could fail. */
export function installSafeWebFontLoader(): void {
  if (!globalThis.window || !globalThis.document) return;
  try {
    installSafeFontLoader(webFontLoader());
  } catch (error) {
    console.warn(`[fonts] Could not guard the web font loader: ${messageOf(error)}`);
  }
}
