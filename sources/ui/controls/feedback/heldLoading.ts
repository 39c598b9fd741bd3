import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { useEffect, useLayoutEffect, useRef, useState } from "react";

/** Loading that is over sooner shows no indicator at all. */
export const LOADING_REVEAL_MS = revealDelay(buildSettings.loadingRevealDelay);
/** An indicator that shows at once may also go at once. */
const LOADING_MIN_VISIBLE_MS = LOADING_REVEAL_MS > 0 ? 400 : 0;

function revealDelay(setting: string | null): number {
  const delay = setting === null ? Number.NaN : Number(setting);
  return Number.isFinite(delay) && delay >= 0 ? delay : 300;
}

export interface HeldLoadingOptions {
  /** How long the caller's indicator waits before it shows. */
  readonly revealAfterMs?: number;
  readonly minVisibleMs?: number;
}

/**
 * Whether to go on showing a loading indicator: while loading, and after that until the indicator has been
 * seen for `minVisibleMs`, so that an answer just after it appeared does not make it flash.
 */
export function useHeldLoading(
  loading: boolean,
  {
    revealAfterMs = LOADING_REVEAL_MS,
    minVisibleMs = LOADING_MIN_VISIBLE_MS,
  }: HeldLoadingOptions = {},
): boolean {
  // Set and cleared by timers that run from the moment the indicator appears, whether loading lasts or not:
  // no clock can be set back under them, and no change of the options can lose or lengthen a hold.
  const [held, setHeld] = useState(false);
  const holdEnd = useRef<ReturnType<typeof setTimeout>>(undefined);

  // With the drawing itself: after it, the reveal could still come due and show an indicator for nothing.
  useLayoutEffect(() => {
    if (!loading) return;
    clearTimeout(holdEnd.current);
    setHeld(false);
    if (minVisibleMs <= 0) return;
    const reveal = setTimeout(() => {
      setHeld(true);
      holdEnd.current = setTimeout(() => setHeld(false), minVisibleMs);
    }, revealAfterMs);
    return () => clearTimeout(reveal);
  }, [loading, revealAfterMs, minVisibleMs]);

  useEffect(() => () => clearTimeout(holdEnd.current), []);

  return loading || held;
}
