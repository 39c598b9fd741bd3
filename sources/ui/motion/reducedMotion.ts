import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { onReducedMotionChange, prefersReducedMotion } from "@zanvo/zoda/platform/accessibility";

/** Whether the device prefers reduced motion; false until the setting has been read. */
const reduced = createStore(false);

export const getReducedMotionSnapshot = reduced.getSnapshot;
export const publishReducedMotion = reduced.set;

let connected = false;

export function subscribeReducedMotion(listener: () => void): () => void {
  const unsubscribe = reduced.subscribe(listener);
  if (!connected) {
    connected = true;
    connect();
  }
  return unsubscribe;
}

/** Runs for the first subscriber and stays connected for the life of the app. */
function connect(): void {
  let changed = false;
  onReducedMotionChange((value) => {
    changed = true;
    publishReducedMotion(value);
  });
  prefersReducedMotion().then(
    (value) => {
      if (!changed) publishReducedMotion(value);
    },
    () => {
      // If the setting cannot be read, animate as usual.
    },
  );
}

export function useReducedMotionPreference(): boolean {
  return useStore({
    getSnapshot: getReducedMotionSnapshot,
    subscribe: subscribeReducedMotion,
  });
}
