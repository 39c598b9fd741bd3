const query = (): MediaQueryList | undefined =>
  globalThis.matchMedia?.("(prefers-reduced-motion: reduce)");

/** Whether the person asked their device for less movement. */
export async function prefersReducedMotion(): Promise<boolean> {
  return query()?.matches ?? false;
}

export function onReducedMotionChange(listener: (reduced: boolean) => void): () => void {
  const media = query();
  const hear = (event: MediaQueryListEvent): void => listener(event.matches);
  media?.addEventListener("change", hear);
  return () => media?.removeEventListener("change", hear);
}
