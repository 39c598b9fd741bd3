import { clientTarget } from "./target";

/**
 * The page's lasting store of texts. The phone has none, and a browser may refuse it, so callers live
 * with null. Reading and writing can still throw, for example when the store is full.
 */
export function localStringStorage(): Storage | null {
  if (clientTarget() === "phone") return null;
  try {
    return globalThis.localStorage ?? null;
  } catch {
    return null;
  }
}
