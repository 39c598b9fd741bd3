import { withTimeLimit } from "@zanvo/zoda/lib/abort";
import type { Listeners } from "@zanvo/zoda/lib/store";

/**
 * Resolves with the first result of `find`, trying now and after each change. Rejects on timeout or
 * if `find` throws.
 */
export async function findInTime<Found>(
  find: () => Found | null,
  changes: Listeners<[]>,
  milliseconds: number,
  timeoutMessage: string,
): Promise<Found> {
  const present = find();
  if (present) return present;
  let stopWaiting = (): void => undefined;
  const awaited = new Promise<Found>((resolve, reject) => {
    stopWaiting = changes.subscribe(() => {
      try {
        const found = find();
        if (found) resolve(found);
      } catch (error) {
        reject(error);
      }
    });
  });
  try {
    return await withTimeLimit(awaited, milliseconds, () => new Error(timeoutMessage));
  } finally {
    stopWaiting();
  }
}
