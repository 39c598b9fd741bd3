/**
 * The page's string storage. The phone has none, and a browser may refuse access, so callers must
 * handle null. Reading and writing can still throw, for example when the storage is full.
 */
import { clientTarget } from "./target";

export function localStringStorage(): Storage | null {
  return storage("localStorage");
}

/** Belongs to one tab, which finds it again after a reload. */
export function sessionStringStorage(): Storage | null {
  return storage("sessionStorage");
}

/** Null when the item is missing or the storage fails. */
export function readStoredText(area: "local" | "session", key: string): string | null {
  try {
    return storage(`${area}Storage`)?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

/** Null removes the item. For values that are fine to lose: a failure of the storage is ignored. */
export function writeStoredText(area: "local" | "session", key: string, text: string | null): void {
  try {
    if (text === null) storage(`${area}Storage`)?.removeItem(key);
    else storage(`${area}Storage`)?.setItem(key, text);
  } catch {
    // The storage is full or blocked.
  }
}

function storage(name: "localStorage" | "sessionStorage"): Storage | null {
  if (clientTarget() === "phone") return null;
  try {
    return globalThis[name] ?? null;
  } catch {
    return null;
  }
}
