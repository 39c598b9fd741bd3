/** Starts background workers. Each function returns null where that kind of worker does not exist. */

export function startSharedWorker(url: string, options?: WorkerOptions): SharedWorker | null {
  return typeof SharedWorker === "undefined" ? null : new SharedWorker(url, options);
}

export function startDedicatedWorker(url: string, options?: WorkerOptions): Worker | null {
  return typeof Worker === "undefined" ? null : new Worker(url, options);
}
