import { createStore } from "@zanvo/zoda/lib/store";
import type { Router } from "./routerTypes";

const START = "/";

/** Keeps its history in a list, for the phone, which has no address bar. */
export function createMemoryRouter(): Router {
  const path = createStore(START);
  const earlier: string[] = [];
  function show(next: string): void {
    // From the start, the phone's back button leaves the app.
    if (next === START) earlier.length = 0;
    path.set(next);
  }
  return {
    getSnapshot: path.getSnapshot,
    subscribe: path.subscribe,
    push(next) {
      if (next !== path.getSnapshot()) earlier.push(path.getSnapshot());
      show(next);
    },
    replace: show,
    back() {
      const previous = earlier.pop();
      if (previous !== undefined) show(previous);
      return previous !== undefined;
    },
  };
}
