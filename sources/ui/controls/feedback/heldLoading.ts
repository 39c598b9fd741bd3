import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { useEffect, useLayoutEffect, useRef, useState } from "react";

/** Loading that ends sooner than this shows no indicator. */
export const LOADING_REVEAL_MS = revealDelay(buildSettings.loadingRevealDelay);
/** An indicator that shows immediately needs no minimum visible time. */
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
 * Whether to keep showing a loading indicator: while loading, and afterwards until it has been
 * visible for `minVisibleMs`, so that a response right after it appeared does not make it flash.
 */
export function useHeldLoading(
  loading: boolean,
  {
    revealAfterMs = LOADING_REVEAL_MS,
    minVisibleMs = LOADING_MIN_VISIBLE_MS,
  }: HeldLoadingOptions = {},
): boolean {
  // Driven by timers that start when the indicator appears, rather than by timestamps, so that
  // neither a clock change nor new options can drop or extend a hold.
  const [held, setHeld] = useState(false);
  const holdEnd = useRef<ReturnType<typeof setTimeout>>(undefined);

  // A layout effect: before a passive effect ran, the reveal timer could fire after loading had
  // ended.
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
