import type { ReactNode } from "react";
import type { View } from "react-native";

/** Where a host would move header content into its slot. React Native has no portals, so the content stays in place. */
export function surfaceHeaderPortal(content: ReactNode, _target: View): ReactNode {
  return content;
}
