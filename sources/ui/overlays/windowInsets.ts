import { useContext } from "react";
import { SafeAreaInsetsContext } from "react-native-safe-area-context";

export interface WindowInsets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

const NO_INSETS: WindowInsets = { top: 0, right: 0, bottom: 0, left: 0 };

/** What the system's bars and cut-outs cover of the window; nothing where nobody measures it. */
export function useWindowInsets(): WindowInsets {
  return useContext(SafeAreaInsetsContext) ?? NO_INSETS;
}
