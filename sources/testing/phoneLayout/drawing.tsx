import type { ReactElement } from "react";
import { type DimensionValue, type StyleProp, View, type ViewStyle } from "react-native";

export interface DrawingProps {
  readonly size?: number;
  readonly width?: DimensionValue;
  readonly height?: DimensionValue;
  readonly style?: StyleProp<ViewStyle>;
}

/** Stands in for SVGs and icon font glyphs, of which only the size matters for layout. */
export function Drawing({ size, width = size, height = size, style }: DrawingProps): ReactElement {
  return <View style={[{ width, height }, style]} />;
}
