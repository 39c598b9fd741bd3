import { asRecord, numberOr } from "@zanvo/zoda/lib/records";
import { createStore } from "@zanvo/zoda/lib/store";
import type { Router } from "./routerTypes";

/** Keeps the path in the address bar, so that a reload and the back button keep the place. */
export function createHistoryRouter(page: Window): Router {
  const { history, location } = page;
  const currentPath = (): string => location.pathname + location.search;
  // Each entry records how many of our entries precede it, so that `back` never leaves the app.
  const depth = (): number => numberOr(asRecord(history.state).depth, 0);
  const path = createStore(currentPath());
  const sync = (): void => path.set(currentPath());
  page.addEventListener("popstate", sync);
  return {
    getSnapshot: path.getSnapshot,
    subscribe: path.subscribe,
    push(next) {
      if (next !== currentPath()) history.pushState({ depth: depth() + 1 }, "", next);
      sync();
    },
    replace(next) {
      history.replaceState({ depth: depth() }, "", next);
      sync();
    },
    back() {
      if (depth() === 0) return false;
      history.back();
      return true;
    },
  };
}
