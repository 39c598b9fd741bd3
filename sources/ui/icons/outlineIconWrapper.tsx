import type { ReactElement } from "react";
import { fontGlyphProps, type GlyphProps } from "./glyphProps";
import { OutlineFont, outlineGlyphMap } from "./iconFonts";
import { StrokeGlyph, strokeForOutline } from "./strokeIcons";

/** Replaces the outline font's component, rendering the equivalent stroke glyph if there is one. */
export function OutlineIcon(props: GlyphProps & { readonly name: string }): ReactElement {
  const stroke = strokeForOutline(props.name);
  if (stroke) return <StrokeGlyph {...props} name={stroke} />;
  return <OutlineFont {...fontGlyphProps(props)} />;
}

OutlineIcon.glyphMap = outlineGlyphMap;
