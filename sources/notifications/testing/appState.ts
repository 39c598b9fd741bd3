/**
 * Stands in for `platform/appState`:
 * `vi.mock("@zanvo/zoda/platform/appState", () => import("@zanvo/zoda/notifications/testing/appState"))`.
 */
import { createStore } from "@zanvo/zoda/lib/store";

const active = createStore(true);

export const setAppActive = active.set;
export const isAppActive = active.getSnapshot;

/**
 * The store's callback takes no value here, so this wrapper reads the snapshot at notification
 * time and passes the listener the current state.
 */
export function onAppActiveChange(listener: (active: boolean) => void): () => void {
  return active.subscribe(() => listener(active.getSnapshot()));
}
