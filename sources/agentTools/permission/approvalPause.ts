/**
 * Holds approvals back for a moment after an open request has come or gone, or has changed its height.
 * The others then stand at another place, and a press that was meant for one of them must not allow the
 * next. A picker that closes uncovers them, perhaps for the second tap of a double tap.
 */
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { ControlPressableProps } from "@zanvo/zoda/ui/controls/interaction";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { View } from "react-native";

/** Counts what has moved or uncovered open requests, in all lists. */
const moves = createStore(0);
const countMove = () => moves.update((count) => count + 1);

/** Counts what moves or covers requests when it comes and when it goes. */
export function useCountedMoves(isShown: boolean): void {
  useLayoutEffect(() => {
    if (!isShown) return;
    countMove();
    return countMove;
  }, [isShown]);
}

/** True while the approvals of this request have to wait. */
export function useApprovalPause(isOpen: boolean, pauseMs: number): boolean {
  const move = useStore(moves);
  const [settledMove, setSettledMove] = useState(-1);
  const pauses = isOpen && pauseMs > 0;
  useCountedMoves(pauses);
  useEffect(() => {
    if (!pauses) return;
    const timer = setTimeout(() => setSettledMove(move), pauseMs);
    return () => clearTimeout(timer);
  }, [pauses, pauseMs, move]);
  return pauses && settledMove !== move;
}

/**
 * The props of a button that ignores presses during the pause. In a browser it is only marked as disabled,
 * since it would otherwise lose the keyboard focus.
 */
export function usePausedButton(
  isPaused: boolean,
  isDisabled: boolean,
  onPress: () => void,
): Pick<ControlPressableProps, "ref" | "disabled" | "onPress"> {
  const button = useRef<View>(null);
  useLayoutEffect(() => {
    const page = pageWindow();
    const element: unknown = button.current;
    // A disabled button has this mark already, and loses it once it is enabled.
    if (!isPaused || isDisabled || !page || !(element instanceof page.HTMLElement)) return;
    element.setAttribute("aria-disabled", "true");
    return () => element.removeAttribute("aria-disabled");
  }, [isPaused, isDisabled]);
  return {
    ref: button,
    disabled: isDisabled || (isPaused && isNativeBuild),
    onPress: isPaused ? undefined : onPress,
  };
}
