import zanvoMark from "@zanvo/zoda/assets/images/zanvo-mark.png";
import type { ReactElement } from "react";
import { Image, type ImageStyle, type StyleProp } from "react-native";

export interface ZanvoMarkProps {
  readonly size?: number;
  readonly style?: StyleProp<ImageStyle>;
}

/**
 * The product mark. Hidden from screen readers, because the product's name is always next to it.
 */
export function ZanvoMark({ size = 46, style }: ZanvoMarkProps): ReactElement {
  return (
    <Image
      aria-hidden
      source={zanvoMark}
      resizeMode="contain"
      style={[{ width: size, height: size }, style]}
    />
  );
}
