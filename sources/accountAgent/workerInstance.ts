/** The local-storage record through which windows agree on a replacement for an unresponsive worker. */
import { parseJson } from "@zanvo/zoda/lib/records";
import { onWindowEvent } from "@zanvo/zoda/platform/browser/page";
import { readStoredText, writeStoredText } from "@zanvo/zoda/platform/webStorage";
import * as v from "valibot";

const STORAGE_KEY = "zanvo-account-worker-instance:v1";
/**
 * Milliseconds for which a stored replacement still counts as just made. At exactly 10,000 it no
 * longer does.
 */
const JOIN_WINDOW_MS = 10_000;

/**
 * A record of the wrong shape, such as one with instance 0 or 1.5, reads as instance 0 at time 0,
 * which counts as no replacement.
 */
const recordSchema = v.fallback(
  v.object({ instance: v.pipe(v.number(), v.safeInteger(), v.minValue(1)), at: v.number() }),
  { instance: 0, at: 0 },
);

export type WorkerInstanceRecord = v.InferOutput<typeof recordSchema>;

export function readWorkerReplacement(): WorkerInstanceRecord {
  return v.parse(recordSchema, parseJson(readStoredText("local", STORAGE_KEY) ?? ""));
}

/** The instance to move to. Joins a replacement that another window has just made. */
export function replaceWorkerInstance(currentInstance: number, now: number): number {
  const stored = readWorkerReplacement();
  const isRecent = stored.instance > 0 && now - stored.at < JOIN_WINDOW_MS;
  // With 3 stored four seconds ago, a window at 2 or 3 gets 3, while one at 4 gets 5. Once the
  // record is old, a window at 2 gets 4, so a number is not reused.
  if (isRecent && stored.instance >= currentInstance) return stored.instance;
  const instance = Math.max(stored.instance, currentInstance) + 1;
  writeStoredText("local", STORAGE_KEY, JSON.stringify({ instance, at: now }));
  return instance;
}

export function subscribeWorkerReplacement(
  listener: (record: WorkerInstanceRecord) => void,
): () => void {
  // Browsers send this event to the other windows only, so the window that writes relies on the
  // returned number.
  return onWindowEvent("storage", ({ key }) => {
    if (key === STORAGE_KEY) listener(readWorkerReplacement());
  });
}
