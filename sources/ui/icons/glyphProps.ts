import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { StyleProp, TextStyle } from "react-native";

/** The props shared by every icon, whether it is an SVG or a font glyph. */
export interface GlyphProps {
  readonly size?: number;
  readonly color?: string;
  /** Text keys are allowed, since callers share one style between vectors and font glyphs. */
  readonly style?: StyleProp<TextStyle>;
  readonly testID?: string;
  readonly accessible?: boolean;
  readonly accessibilityLabel?: string;
  readonly accessibilityElementsHidden?: boolean;
  readonly importantForAccessibility?: "auto" | "yes" | "no" | "no-hide-descendants";
}

/** Enlarges small icons slightly, so that they look balanced beside text. */
export function balancedIconSize(size: number): number {
  return size >= 10 && size <= 16 ? size + 2 : size;
}

function isHidden(props: GlyphProps): boolean {
  return (
    props.accessible === false ||
    props.accessibilityElementsHidden === true ||
    props.importantForAccessibility === "no" ||
    props.importantForAccessibility === "no-hide-descendants"
  );
}

/**
 * Converts the accessibility props for an SVG, which passes them to the DOM unchanged in a browser.
 */
export function vectorAccessibility(props: GlyphProps): object {
  const hidden = isHidden(props);
  if (!isNativeBuild) {
    if (hidden || !props.accessibilityLabel) return { "aria-hidden": true };
    return { role: "img", "aria-label": props.accessibilityLabel };
  }
  return {
    accessible: hidden ? false : props.accessible,
    accessibilityLabel: props.accessibilityLabel,
    accessibilityElementsHidden: props.accessibilityElementsHidden,
    importantForAccessibility: props.importantForAccessibility,
  };
}

/** The props of a font glyph: the balanced size, plus `aria-hidden` if it is hidden. */
export function fontGlyphProps<Props extends GlyphProps>(props: Props): Props {
  const size = props.size === undefined ? undefined : balancedIconSize(props.size);
  return { ...props, size, ...(isHidden(props) && { "aria-hidden": true }) };
}
