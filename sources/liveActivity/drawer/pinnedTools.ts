/** The tools that an account has pinned to the drawer, kept in local storage. */
import { activeAccountId } from "@zanvo/zoda/host/defaultHost";
import { asArray, deepEqual, isFilledText, parseJson } from "@zanvo/zoda/lib/records";
import { createListeners } from "@zanvo/zoda/lib/store";
import { dispatchPageEvent, onPageEvent, onWindowEvent } from "@zanvo/zoda/platform/browser/page";
import { readStoredText, writeStoredText } from "@zanvo/zoda/platform/webStorage";
import { accountScopedStorageKey } from "@zanvo/zoda/storage/accountScopedStorage";
import { useCallback, useMemo, useSyncExternalStore } from "react";

export const SHIFT_DRAWER_PINS_KEY = "zanvo-shift:pinned-tools:v1";
const PINS_CHANGED_EVENT = "zanvo-shift:pinned-tools-changed";

export interface PinnedTools {
  /** Tool ids, in the order they were pinned. */
  readonly pinned: readonly string[];
  toggle(toolId: string): void;
}

/** The phone has no window events, so components in this process are also notified directly. */
const toggles = createListeners<[]>();

/** Lists that storage did not take, by key. They last until the process ends or a write succeeds. */
const unsavedPins = new Map<string | null, readonly string[]>();

export function useShiftDrawerPinnedTools(accountId?: string | null): PinnedTools {
  const key = accountScopedStorageKey(
    SHIFT_DRAWER_PINS_KEY,
    accountId === undefined ? activeAccountId() : accountId,
  );
  const { subscribe, getSnapshot } = useMemo(() => followPins(key), [key]);
  const pinned = useSyncExternalStore(subscribe, getSnapshot, getSnapshot);
  const toggle = useCallback((toolId: string) => togglePin(key, toolId), [key]);
  return { pinned, toggle };
}

function followPins(key: string | null) {
  let pinned = readPins(key);
  return {
    getSnapshot: () => pinned,
    subscribe(listener: () => void): () => void {
      const reread = (): void => {
        const current = readPins(key);
        if (deepEqual(current, pinned)) return;
        pinned = current;
        listener();
      };
      const stops = [
        toggles.subscribe(reread),
        onPageEvent(PINS_CHANGED_EVENT, reread),
        onWindowEvent("storage", (event) => {
          if (event.key !== key) return;
          unsavedPins.delete(key);
          reread();
        }),
      ];
      reread();
      return () => {
        for (const stop of stops) stop();
      };
    },
  };
}

/** Starts from the stored list, because another component or window may have changed it. */
function togglePin(key: string | null, toolId: string): void {
  const pinned = readPins(key);
  const next = pinned.includes(toolId) ? pinned.filter((id) => id !== toolId) : [...pinned, toolId];
  if (storePins(key, next)) unsavedPins.delete(key);
  else unsavedPins.set(key, next);
  toggles.emit();
  dispatchPageEvent(PINS_CHANGED_EVENT);
}

function readPins(key: string | null): readonly string[] {
  const stored = key === null ? null : readStoredText("local", key);
  const ids = unsavedPins.get(key) ?? asArray(parseJson(stored ?? "[]"));
  return [...new Set(ids.filter(isFilledText))];
}

function storePins(key: string | null, pinned: readonly string[]): boolean {
  if (key === null) return false;
  const text = JSON.stringify(pinned);
  writeStoredText("local", key, text);
  return readStoredText("local", key) === text;
}
