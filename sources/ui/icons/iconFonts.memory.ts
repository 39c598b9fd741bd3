/*
 * Provides the same values as `iconFonts` for tests, with components that print a glyph's font and
 * name as plain text.
 */
import lineGlyphMap from "@expo/vector-icons/build/vendor/react-native-vector-icons/glyphmaps/Feather.json";
import solidGlyphMap from "@expo/vector-icons/build/vendor/react-native-vector-icons/glyphmaps/FontAwesome5Free.json";
import outlineGlyphMap from "@expo/vector-icons/build/vendor/react-native-vector-icons/glyphmaps/Ionicons.json";
import { createElement } from "react";
import { Text } from "react-native";
import type { FontGlyph } from "./iconFonts";

/**
 * These maps list the fonts' real glyph names, so a check for whether a name exists gives a
 * meaningful answer without a font.
 */
export { lineGlyphMap, outlineGlyphMap, solidGlyphMap };

/** For tests, which load no fonts: renders the glyph's name instead of its character. */
const fontOfNames =
  (font: string): FontGlyph =>
  ({ name, size, color, style, solid, ...props }) =>
    createElement(
      Text,
      { ...props, style: [{ fontSize: size, color }, style] },
      `${font}${solid === false ? " regular" : ""} ${name}`,
    );

/**
 * The prefix tells a test which font was chosen: `feather` renders as "line feather". Only an
 * explicit `solid={false}` adds a word, as in "solid regular info".
 */
export const LineFont = fontOfNames("line");
export const OutlineFont = fontOfNames("outline");
export const SolidFont = fontOfNames("solid");
