/** Messages and locks shared by the windows of one origin. */
import { createKeyedQueue } from "@zanvo/zoda/lib/concurrency";
import { pageWindow } from "./page";

/** Null where there are no other windows to talk to, or the browser refuses. */
export function openBroadcastChannel(name: string): BroadcastChannel | null {
  if (!pageWindow() || typeof BroadcastChannel === "undefined") return null;
  try {
    return new BroadcastChannel(name);
  } catch {
    return null;
  }
}

const enqueue = createKeyedQueue<string>();

/** Runs the operation while no other holds `name`. Without Web Locks it only excludes this window's. */
export async function withCrossWindowLock<Result>(
  name: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const locks = pageWindow()?.navigator.locks;
  return locks ? locks.request(name, operation) : enqueue(name, operation);
}
