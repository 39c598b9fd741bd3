import type { ToastCardProps } from "@zanvo/zoda/ui/controls/feedback/toast";
import { useEffect, useEffectEvent, useState } from "react";

type Holding = Pick<ToastCardProps, "onPointerEnter" | "onPointerLeave" | "onFocus" | "onBlur">;

/**
 * Ends a toast after `durationMs`, unless that is null. Spread the result over its view: the time
 * starts anew once neither the pointer nor the focus is there.
 */
export function useToastTimer(id: string, durationMs: number | null, onEnd: () => void): Holding {
  const [isHeld, setHeld] = useState(false);
  const end = useEffectEvent(onEnd);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another toast in this place gets its own time
  useEffect(() => {
    if (durationMs === null || isHeld) return;
    const timer = setTimeout(() => end(), durationMs);
    return () => clearTimeout(timer);
  }, [id, durationMs, isHeld]);
  const hold = () => setHeld(true);
  const release = () => setHeld(false);
  return { onPointerEnter: hold, onPointerLeave: release, onFocus: hold, onBlur: release };
}
