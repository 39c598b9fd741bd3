import { useContext } from "react";
import { SafeAreaInsetsContext } from "react-native-safe-area-context";

export interface WindowInsets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

const NO_INSETS: WindowInsets = { top: 0, right: 0, bottom: 0, left: 0 };

/** The safe area insets (system bars and cut-outs); all zero without a safe area provider. */
export function useWindowInsets(): WindowInsets {
  return useContext(SafeAreaInsetsContext) ?? NO_INSETS;
}
