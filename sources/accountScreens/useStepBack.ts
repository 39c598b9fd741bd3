import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { onStepBack } from "@zanvo/zoda/platform/stepBack";
import { useEffect } from "react";

/** Gives a setup step's way back to the back button too. Null leaves the button alone. */
export function useStepBack(stepBack: (() => void) | null): void {
  const latest = useLatest(stepBack);
  const isOffered = stepBack !== null;
  useEffect(
    () => (isOffered ? onStepBack(() => latest.current?.()) : undefined),
    [isOffered, latest],
  );
}
