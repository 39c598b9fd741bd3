/** Messages and locks shared by the windows of one origin. */
import { createKeyedQueue } from "@zanvo/zoda/lib/concurrency";
import { hasWindowFocus, onWindowEvent, pageWindow } from "./page";

/** Null where there are no other windows to talk to, or the browser refuses. */
export function openBroadcastChannel(name: string): BroadcastChannel | null {
  if (!pageWindow() || typeof BroadcastChannel === "undefined") return null;
  try {
    return new BroadcastChannel(name);
  } catch {
    return null;
  }
}

const FOCUS_LOCK = "zanvo.window-focus.v1";

/** Set while this window has the focus. */
let ownFocus: ReturnType<typeof holdLock> | null = null;

const enqueue = createKeyedQueue<string>();

/** Runs the operation while no other holds `name`. Without Web Locks it only excludes this window's. */
export async function withCrossWindowLock<Result>(
  name: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const locks = pageWindow()?.navigator.locks;
  return locks ? locks.request(name, operation) : enqueue(name, operation);
}

/** Takes `name` for as long as this window is open. False if another window has taken it. */
export async function claimForThisWindow(name: string): Promise<boolean> {
  return (await holdLock(name, { ifAvailable: true })) !== null;
}

/** Lets the other windows see when this one has the focus. The browser ends that with the window. */
export function shareWindowFocus(): void {
  const hold = (): void => {
    ownFocus ??= holdLock(FOCUS_LOCK);
  };
  onWindowEvent("focus", hold);
  onWindowEvent("blur", () => {
    void ownFocus?.then((release) => release?.());
    ownFocus = null;
  });
  if (hasWindowFocus()) hold();
}

/** Whether another window that shares its focus has it now. */
export async function isOtherWindowFocused(): Promise<boolean> {
  const locks = pageWindow()?.navigator.locks;
  if (!locks || ownFocus) return false;
  const { held = [] } = await locks.query();
  return held.some(({ name }) => name === FOCUS_LOCK);
}

/** Resolves to the function that gives the lock back, or to null if it was not available. */
function holdLock(name: string, options: LockOptions = {}): Promise<(() => void) | null> {
  const locks = pageWindow()?.navigator.locks;
  if (!locks) return Promise.resolve(() => undefined);
  return new Promise((resolve, reject) => {
    const hold = (lock: Lock | null) =>
      lock ? new Promise<void>((release) => resolve(release)) : resolve(null);
    locks.request(name, options, hold).catch(reject);
  });
}
