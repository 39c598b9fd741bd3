import type { ReactElement } from "react";
import { type DimensionValue, type StyleProp, View, type ViewStyle } from "react-native";

export interface DrawingProps {
  readonly size?: number;
  readonly width?: DimensionValue;
  readonly height?: DimensionValue;
  readonly style?: StyleProp<ViewStyle>;
}

/** In place of vector drawings and of the glyphs of icon fonts, of which the layout sees the size alone. */
export function Drawing({ size, width = size, height = size, style }: DrawingProps): ReactElement {
  return <View style={[{ width, height }, style]} />;
}
