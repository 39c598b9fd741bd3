/** CSS variables through which a page aligns the chrome with its own layout. The phone uses the fallbacks. */

import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { ViewStyle } from "react-native";

export const SIDEBAR_WIDTH = "var(--zanvo-code-sidebar-width, 0px)";
export const SESSION_RIGHT_INSET = "var(--zanvo-code-session-main-right-inset, 0px)";

type LengthProperty = "left" | "right" | "width" | "minWidth" | "marginLeft";

/** A style that sets a length to a CSS expression, or to 0 on the phone. */
export function variableLength(property: LengthProperty, expression: string): ViewStyle {
  return { [property]: isNativeBuild ? 0 : expression };
}

export function variableColor(name: `--${string}`, fallback: string): string {
  return isNativeBuild ? fallback : `var(${name}, ${fallback})`;
}
