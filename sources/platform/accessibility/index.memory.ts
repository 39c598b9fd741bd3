/*
 * Keeps the reduced-motion setting in a store for tests. It starts as off, and listeners get the
 * value read at the time of the change.
 */
import { createStore } from "@zanvo/zoda/lib/store";

const reducedMotion = createStore(false);

/** Lets tests change the device's setting. */
export const setMemoryReducedMotion = reducedMotion.set;

export async function prefersReducedMotion(): Promise<boolean> {
  return reducedMotion.getSnapshot();
}

export function onReducedMotionChange(listener: (reduced: boolean) => void): () => void {
  return reducedMotion.subscribe(() => listener(reducedMotion.getSnapshot()));
}
