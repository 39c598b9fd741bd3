/**
 * The page's string storage. The phone has none, and a browser may refuse access, so callers must
 * handle null. Reading and writing can still throw, for example when the storage is full.
 */
import { clientTarget } from "./target";

export function localStringStorage(): Storage | null {
  return storage("localStorage");
}

/** Private to this window; survives a reload. */
export function sessionStringStorage(): Storage | null {
  return storage("sessionStorage");
}

function storage(name: "localStorage" | "sessionStorage"): Storage | null {
  if (clientTarget() === "phone") return null;
  try {
    return globalThis[name] ?? null;
  } catch {
    return null;
  }
}
