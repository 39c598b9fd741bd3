import Feather from "@expo/vector-icons/Feather";
import FontAwesome5 from "@expo/vector-icons/FontAwesome5";
import Ionicons from "@expo/vector-icons/Ionicons";
import type { ComponentType } from "react";
import type { GlyphProps } from "./glyphProps";

/** An icon font's component, which renders a glyph by name. */
export type FontGlyph = ComponentType<
  GlyphProps & {
    readonly name: string;
    /** False selects the solid font's lighter style; the other fonts have only one. */
    readonly solid?: boolean;
  }
>;

export type GlyphMap = Readonly<Record<string, number | string>>;

export const LineFont = Feather as unknown as FontGlyph;
export const lineGlyphMap: GlyphMap = Feather.glyphMap;

export const OutlineFont = Ionicons as unknown as FontGlyph;
export const outlineGlyphMap: GlyphMap = Ionicons.glyphMap;

export const SolidFont: FontGlyph = FontAwesome5;
export const solidGlyphMap: GlyphMap = FontAwesome5.getRawGlyphMap();
