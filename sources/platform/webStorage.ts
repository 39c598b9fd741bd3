import { clientTarget } from "./target";

/**
 * The page's string stores. The phone has none, and a browser may refuse them, so callers live with
 * null. Reading and writing can still throw, for example when the store is full.
 */
export function localStringStorage(): Storage | null {
  return pageStorage("localStorage");
}

export function sessionStringStorage(): Storage | null {
  return pageStorage("sessionStorage");
}

function pageStorage(name: "localStorage" | "sessionStorage"): Storage | null {
  if (clientTarget() === "phone") return null;
  try {
    return globalThis[name] ?? null;
  } catch {
    return null;
  }
}
