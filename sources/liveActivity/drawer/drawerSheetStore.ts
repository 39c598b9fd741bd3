/** The process-wide state of the work drawer. It is neither persisted nor reset with the account. */
import { useMemo, useSyncExternalStore } from "react";
import { mobileDrawerOpenOptions, parseMobileDrawerLink } from "./drawerLinks";
import {
  CLOSED_MOBILE_DRAWER,
  type MobileDrawerAction,
  type MobileDrawerHeight,
  type MobileDrawerOpenOptions,
  type MobileDrawerState,
  type MobileDrawerTab,
  mobileDrawerReducer,
} from "./drawerState";

export interface MobileDrawerSheetStore {
  getState(): MobileDrawerState;
  subscribe(listener: () => void): () => void;
  dispatch(action: MobileDrawerAction): void;
}

export interface MobileDrawerSheet extends MobileDrawerState {
  readonly state: MobileDrawerState;
  readonly isOpen: boolean;
  open(options?: MobileDrawerOpenOptions): void;
  close(): void;
  toggle(): void;
  snapTo(height: MobileDrawerHeight): void;
  setTab(tab: MobileDrawerTab): void;
}

/** Unlike `createStore`, this still calls a listener that is removed during a notification. */
export function createMobileDrawerSheetStore(
  initial = CLOSED_MOBILE_DRAWER,
): MobileDrawerSheetStore {
  let state = initial;
  // A set holds a function once, so subscribing the same function twice gives one call per change,
  // and the first unsubscribe ends both subscriptions.
  const listeners = new Set<() => void>();
  return {
    getState: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    dispatch(action) {
      const next = mobileDrawerReducer(state, action);
      // The reducer signals "no change" by returning the same record, so this identity check is
      // what keeps listeners quiet. A reducer branch that copied the state needlessly would wake
      // them all.
      if (next === state) return;
      // The new state is stored before the listeners run, so a listener that calls getState
      // already sees it.
      state = next;
      // The loop runs over a copy: a listener removed by an earlier one is still called, and one
      // added meanwhile waits for the next change.
      for (const listener of [...listeners]) listener();
    },
  };
}

export const mobileDrawerSheetStore = createMobileDrawerSheetStore();

export function openMobileDrawerSheet(options?: MobileDrawerOpenOptions): void {
  mobileDrawerSheetStore.dispatch({ type: "open", options });
}

export function closeMobileDrawerSheet(): void {
  mobileDrawerSheetStore.dispatch({ type: "close" });
}

export function toggleMobileDrawerSheet(): void {
  mobileDrawerSheetStore.dispatch({ type: "toggle" });
}

/** Returns false, and changes nothing, for anything but a drawer link. */
export function openMobileDrawerSheetFromLink(link: unknown): boolean {
  const options = parseMobileDrawerLink(link);
  if (options) openMobileDrawerSheet(mobileDrawerOpenOptions(options));
  return options !== null;
}

export function useMobileDrawerSheet(store = mobileDrawerSheetStore): MobileDrawerSheet {
  // Both functions can be passed without their store because they read closure variables, not
  // `this`. React compares snapshots by identity, which works here because getState returns the
  // same record until a dispatch replaces it.
  const state = useSyncExternalStore(store.subscribe, store.getState, store.getState);
  // The operations depend on the store alone, so their identity survives state changes and they
  // can serve as effect dependencies.
  const operations = useMemo(
    () => ({
      open: (options?: MobileDrawerOpenOptions) => store.dispatch({ type: "open", options }),
      close: () => store.dispatch({ type: "close" }),
      toggle: () => store.dispatch({ type: "toggle" }),
      snapTo: (to: MobileDrawerHeight) => store.dispatch({ type: "snap", to }),
      setTab: (tab: MobileDrawerTab) => store.dispatch({ type: "tab", tab }),
    }),
    [store],
  );
  return useMemo(
    () => ({ ...state, ...operations, state, isOpen: state.height !== "closed" }),
    [state, operations],
  );
}

/**
 * This lives outside the store, so changing it notifies no subscriber; readers get the value
 * current at the time of their call.
 */
let returnPath: string | null = null;

/** Remembers the app path that the drawer leads back to. Anything but a path clears it. */
export function rememberMobileDrawerReturnPath(path: string | null | undefined): void {
  // Null and undefined take the same branch as text without a leading slash, so "projects" erases
  // a remembered "/projects/abc".
  returnPath = path?.startsWith("/") ? path : null;
}

export function mobileDrawerReturnPath(): string | null {
  return returnPath;
}
