import zanvoMark from "@zanvo/zoda/assets/images/zanvo-mark.png";
import type { ReactElement } from "react";
import { Image, type ImageStyle, type StyleProp } from "react-native";

export interface ZanvoMarkProps {
  readonly size?: number;
  readonly style?: StyleProp<ImageStyle>;
}

/** The product mark. The product's name stands near it wherever it is drawn, so it is not read out. */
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
