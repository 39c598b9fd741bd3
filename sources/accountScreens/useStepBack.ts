import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { onStepBack } from "@zanvo/zoda/platform/stepBack";
import { useEffect, useReducer } from "react";

/** Gives a setup step's way back to the back button too. Null leaves the button alone. */
export function useStepBack(stepBack: (() => void) | null): void {
  const latest = useLatest(stepBack);
  const isOffered = stepBack !== null;
  // Each press uses up what the browser was told, so it is told again if there is another step.
  const [presses, countPress] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!isOffered || presses < 0) return undefined;
    return onStepBack(() => {
      latest.current?.();
      countPress();
    });
  }, [isOffered, presses, latest]);
}
