import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";

/** Reads that are running now. Those of one reader and path share a single request. */
const reads = createSharedOperations<string, unknown>();

const SEPARATOR = "\0";

/** `reader` tells whose answer it is: readers never see each other's. */
export function coalesceInFlight<Result>(
  reader: string,
  path: string,
  read: () => Promise<Result>,
): Promise<Result> {
  return reads.run(`${reader}${SEPARATOR}${path}`, read) as Promise<Result>;
}

/** Later callers of exactly this path read anew; those already waiting keep their answer. */
export function invalidateInFlight(path: string): void {
  for (const key of reads.keys()) {
    if (key.endsWith(`${SEPARATOR}${path}`)) reads.forget(key);
  }
}
