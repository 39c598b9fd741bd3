import { createStore } from "@zanvo/zoda/lib/store";
import type { Router } from "./routerTypes";

/** Keeps its history in a list, for the phone, which has no address bar. */
export function createMemoryRouter(): Router {
  const path = createStore("/");
  const earlier: string[] = [];
  return {
    getSnapshot: path.getSnapshot,
    subscribe: path.subscribe,
    push(next) {
      if (next !== path.getSnapshot()) earlier.push(path.getSnapshot());
      path.set(next);
    },
    replace: path.set,
    back() {
      const previous = earlier.pop();
      if (previous !== undefined) path.set(previous);
      return previous !== undefined;
    },
  };
}
