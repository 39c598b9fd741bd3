/** Notices when the computer has been out of reach for so long that the summary may no longer be true. */
import { isTunnelUp } from "@zanvo/zoda/realtime/tunnelState";

const GRACE_MS = 60_000;

let isLost = false;

export function isZanvoLiveConnectionLost(): boolean {
  return isLost;
}

/** Returns the function that stops watching. */
export function watchZanvoLiveConnection(onChange: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const report = (lost: boolean): void => {
    if (isLost === lost) return;
    isLost = lost;
    onChange();
  };
  const follow = (): void => {
    clearTimeout(timer);
    if (isTunnelUp.getSnapshot()) report(false);
    else timer = setTimeout(() => report(true), GRACE_MS);
  };
  follow();
  const unsubscribe = isTunnelUp.subscribe(follow);
  return () => {
    unsubscribe();
    clearTimeout(timer);
    isLost = false;
  };
}
