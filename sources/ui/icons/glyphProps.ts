import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { StyleProp, TextStyle } from "react-native";

/** What every drawing of an icon takes, whether it is a vector or a character of a font. */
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

/** Small icons are drawn a little larger than asked, so that they look alike beside text. */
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

/** The accessibility inputs as the platform's vector drawing takes them; browsers get them as they are. */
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

/** The inputs of a font's glyph, at the balanced size and hidden in the browser's words too. */
export function fontGlyphProps<Props extends GlyphProps>(props: Props): Props {
  const size = props.size === undefined ? undefined : balancedIconSize(props.size);
  return { ...props, size, ...(isHidden(props) && { "aria-hidden": true }) };
}
