import type { UnknownRecord } from "@zanvo/zoda/lib/records";

/** Traces while `globalThis.__ZANVO_DEBUG_SYNC__` is true. Pass ids and counts, never content. */
export function logStandaloneSyncDebug(message: string, details: UnknownRecord): void {
  if (Reflect.get(globalThis, "__ZANVO_DEBUG_SYNC__") !== true) return;
  console.debug("[standalone sync]", message, details);
}
