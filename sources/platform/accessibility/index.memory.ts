import { createStore } from "@zanvo/zoda/lib/store";

const reducedMotion = createStore(false);

/** Turns the setting of the tests' device. */
export const setMemoryReducedMotion = reducedMotion.set;

export async function prefersReducedMotion(): Promise<boolean> {
  return reducedMotion.getSnapshot();
}

export function onReducedMotionChange(listener: (reduced: boolean) => void): () => void {
  return reducedMotion.subscribe(() => listener(reducedMotion.getSnapshot()));
}
