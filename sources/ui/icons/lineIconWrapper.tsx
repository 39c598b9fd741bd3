import type { ReactElement } from "react";
import { fontGlyphProps, type GlyphProps } from "./glyphProps";
import { LineFont, lineGlyphMap } from "./iconFonts";
import { hasStrokeGlyph, StrokeGlyph, strokeForLine } from "./strokeIcons";

/**
 * Replaces the line font's component, rendering the equivalent stroke glyph if there is one. It
 * also accepts stroke glyph names.
 */
export function LineIcon(props: GlyphProps & { readonly name: string }): ReactElement {
  const stroke = strokeForLine(props.name) ?? (hasStrokeGlyph(props.name) ? props.name : null);
  if (stroke) return <StrokeGlyph {...props} name={stroke} />;
  return <LineFont {...fontGlyphProps(props)} />;
}

LineIcon.glyphMap = lineGlyphMap;
