import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { onReducedMotionChange, prefersReducedMotion } from "@zanvo/zoda/platform/accessibility";

/** Whether the device asks for less movement; false until it has answered. */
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

/** Made with the first listener and kept for the life of the app. */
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
      // A device that cannot tell moves as usual.
    },
  );
}

export function useReducedMotionPreference(): boolean {
  return useStore({
    getSnapshot: getReducedMotionSnapshot,
    subscribe: subscribeReducedMotion,
  });
}
