import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type LaidOutWidth, useLaidOutWidth } from "../controls/laidOutWidth";

export interface MeasuredWidth {
  /** Undefined until the box has been laid out. */
  readonly width: number | undefined;
  /** To be spread onto the box. */
  readonly measured: LaidOutWidth["measured"];
}

export function useMeasuredWidth(): MeasuredWidth {
  const { width, measured } = useLaidOutWidth();
  return { width: width || undefined, measured };
}

/** The width by which a layout adapts: its own, or the window's until that is known. */
export function useLayoutWidth(): MeasuredWidth & { readonly width: number } {
  const { width, measured } = useMeasuredWidth();
  const window = useWindowSize();
  return { width: width ?? window.width, measured };
}
