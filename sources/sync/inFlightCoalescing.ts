/** Reads that are running now. Those of one reader and path share a single request. */
const reads = new Map<string, Promise<unknown>>();

const SEPARATOR = "\0";

/** `reader` tells whose answer it is: readers never see each other's. */
export function coalesceInFlight<Result>(
  reader: string,
  path: string,
  read: () => Promise<Result>,
): Promise<Result> {
  const key = `${reader}${SEPARATOR}${path}`;
  const running = reads.get(key);
  if (running) return running as Promise<Result>;

  const started = read();
  reads.set(key, started);
  const settle = (): void => {
    if (reads.get(key) === started) reads.delete(key);
  };
  started.then(settle, settle);
  return started;
}

/** Later callers of exactly this path read anew; those already waiting keep their answer. */
export function invalidateInFlight(path: string): void {
  for (const key of reads.keys()) {
    if (key.endsWith(`${SEPARATOR}${path}`)) reads.delete(key);
  }
}
