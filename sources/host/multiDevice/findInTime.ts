import { withTimeLimit } from "@zanvo/zoda/lib/abort";
import type { Listeners } from "@zanvo/zoda/lib/store";

/** What `find` gives, now or after one of the changes. A failure of `find` ends the wait. */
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
