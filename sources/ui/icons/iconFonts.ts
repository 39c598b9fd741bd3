import Feather from "@expo/vector-icons/Feather";
import FontAwesome5 from "@expo/vector-icons/FontAwesome5";
import Ionicons from "@expo/vector-icons/Ionicons";
import type { ComponentType } from "react";
import type { GlyphProps } from "./glyphProps";

/** The component of an icon font, which draws a character by its glyph's name. */
export type FontGlyph = ComponentType<
  GlyphProps & {
    readonly name: string;
    /** False draws the solid font in its lighter style; the other fonts have one style. */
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
