import { useRef } from "react";

/** The two taps of a double tap follow each other faster. */
const LONGEST_GAP_MS = 500;

export interface DoubleTap {
  /** Call it on a press after which another button takes this one's place. */
  begin(): void;
  /** Whether a press on that other button was still meant for the first one. */
  isSecondTap(): boolean;
}

export function useDoubleTap(): DoubleTap {
  const firstAt = useRef(0);
  return {
    begin() {
      firstAt.current = Date.now();
    },
    // The clock may have been set back since.
    isSecondTap: () => Math.abs(Date.now() - firstAt.current) < LONGEST_GAP_MS,
  };
}
