import type { ReactElement } from "react";
import { fontGlyphProps, type GlyphProps } from "./glyphProps";
import { LineFont, lineGlyphMap } from "./iconFonts";
import { drawsStrokeGlyph, StrokeGlyph, strokeForLine } from "./strokeIcons";

/**
 * Takes the place of the line font's own component, and draws the stroke glyph where there is one. Names
 * of stroke glyphs work here too.
 */
export function LineIcon(props: GlyphProps & { readonly name: string }): ReactElement {
  const stroke = strokeForLine(props.name) ?? (drawsStrokeGlyph(props.name) ? props.name : null);
  if (stroke) return <StrokeGlyph {...props} name={stroke} />;
  return <LineFont {...fontGlyphProps(props)} />;
}

LineIcon.glyphMap = lineGlyphMap;
