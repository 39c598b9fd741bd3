/**
 * Reads the reduced-motion setting from a media query, made anew on each call. Without matchMedia
 * the setting counts as off, and subscribing does nothing.
 */
const query = (): MediaQueryList | undefined =>
  globalThis.matchMedia?.("(prefers-reduced-motion: reduce)");

/** Whether the user has turned on the device's reduced-motion setting. */
export async function prefersReducedMotion(): Promise<boolean> {
  return query()?.matches ?? false;
}

export function onReducedMotionChange(listener: (reduced: boolean) => void): () => void {
  // Kept, so that the listener is removed from the same object.
  const media = query();
  const handleChange = (event: MediaQueryListEvent): void => listener(event.matches);
  media?.addEventListener("change", handleChange);
  return () => media?.removeEventListener("change", handleChange);
}
