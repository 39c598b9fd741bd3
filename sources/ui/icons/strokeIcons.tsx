import type { ReactElement } from "react";
import { type StyleProp, StyleSheet, type TextStyle, type ViewStyle } from "react-native";
import { balancedIconSize, type GlyphProps, vectorAccessibility } from "./glyphProps";
import { strokeGlyph } from "./strokeGlyphs";

export { balancedIconSize, type GlyphProps } from "./glyphProps";
export { hasStrokeGlyph, strokeForLine, strokeForOutline } from "./strokeGlyphs";

/** In layout units on screen, whatever the size of the icon. */
export const ICON_STROKE_WIDTH = 1.5;
const VIEW_BOX = 24;

/** The stroke width, in units of a 24-unit view box, that comes out as `ICON_STROKE_WIDTH` at this size. */
export function iconStrokeUnits(size: number): number {
  return (ICON_STROKE_WIDTH * VIEW_BOX) / size;
}

/** A glyph of the stroke set. Renders nothing for an unknown name. */
export function StrokeGlyph({
  name,
  size = 16,
  color,
  style,
  testID,
  ...accessibility
}: GlyphProps & { readonly name: string }): ReactElement | null {
  const Glyph = strokeGlyph(name);
  if (!Glyph) return null;
  const { color: styleColor, layout } = splitGlyphStyle(style);
  // A width in the style overrides the size; the stroke keeps its thickness either way.
  const balancedSize = balancedIconSize(size);
  const width = positive(layout.width) ?? balancedSize;
  return (
    <Glyph
      width={width}
      height={positive(layout.height) ?? width}
      color={color ?? styleColor ?? "black"}
      strokeWidth={iconStrokeUnits(width)}
      style={[{ flexShrink: 0 }, layout]}
      testID={testID}
      {...vectorAccessibility(accessibility)}
    />
  );
}

function splitGlyphStyle(style: StyleProp<TextStyle>): { color?: string; layout: ViewStyle } {
  const {
    color,
    lineHeight: _lineHeight,
    textAlign: _textAlign,
    fontSize: _fontSize,
    fontWeight: _fontWeight,
    fontFamily: _fontFamily,
    textAlignVertical: _textAlignVertical,
    includeFontPadding: _includeFontPadding,
    ...layout
  } = StyleSheet.flatten(style) ?? {};
  return { color: typeof color === "string" ? color : undefined, layout };
}

function positive(length: unknown): number | undefined {
  return typeof length === "number" && length > 0 ? length : undefined;
}
