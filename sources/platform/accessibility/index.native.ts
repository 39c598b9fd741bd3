/*
 * Reads and follows the system's reduced-motion setting through React Native; the returned
 * function ends the subscription.
 */
import { AccessibilityInfo } from "react-native";

export function prefersReducedMotion(): Promise<boolean> {
  return AccessibilityInfo.isReduceMotionEnabled();
}

export function onReducedMotionChange(listener: (reduced: boolean) => void): () => void {
  const subscription = AccessibilityInfo.addEventListener("reduceMotionChanged", listener);
  return () => subscription.remove();
}
