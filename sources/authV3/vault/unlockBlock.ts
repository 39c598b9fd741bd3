/**
 * Throws while failed attempts block a profile. A block that seems to last longer than `longestMs` was set
 * while the device's clock was ahead, and would keep its owner out until that time.
 */
export function assertNotBlocked(blockedUntil: number | null, longestMs: number): void {
  const remainingMs = (blockedUntil ?? 0) - Date.now();
  if (remainingMs <= 0 || remainingMs > longestMs) return;
  const seconds = Math.ceil(remainingMs / 1000);
  throw new Error(`Too many unlock attempts. Try again in ${seconds} seconds.`);
}
