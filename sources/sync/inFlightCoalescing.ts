import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";

/** In-flight reads. Those with the same reader and path share one request. */
const reads = createSharedOperations<string, unknown>();

const SEPARATOR = "\0";

/** `reader` identifies the caller's account, so that results are never shared across accounts. */
export function coalesceInFlight<Result>(
  reader: string,
  path: string,
  read: () => Promise<Result>,
): Promise<Result> {
  return reads.run(`${reader}${SEPARATOR}${path}`, read) as Promise<Result>;
}

/**
 * Makes later callers of exactly this path start a new read; those already waiting are unaffected.
 */
export function invalidateInFlight(path: string): void {
  for (const key of reads.keys()) {
    if (key.endsWith(`${SEPARATOR}${path}`)) reads.forget(key);
  }
}
