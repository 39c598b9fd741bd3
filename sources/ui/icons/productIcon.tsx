/*
 * Draws a product icon from one name by resolving the name to a family and then choosing a
 * renderer. An svg result uses the inline shield figure, an outline-font result is handed to
 * `OutlineIcon`, and the rest becomes a stroke glyph or a solid-font glyph, depending on the
 * unified look and on whether the solid font knows the name.
 */
import type { ReactElement } from "react";
import { StyleSheet } from "react-native";
import Svg, { Circle, Path } from "react-native-svg";
import { useUnifiedLook } from "../controls/styles/controlScopes";
import {
  balancedIconSize,
  fontGlyphProps,
  type GlyphProps,
  vectorAccessibility,
} from "./glyphProps";
import { SolidFont, solidGlyphMap } from "./iconFonts";
import { OutlineIcon } from "./outlineIconWrapper";
import { resolveZanvoIcon } from "./semanticIcons";
import { hasStrokeGlyph, StrokeGlyph, strokeForLine } from "./strokeIcons";

export { resolveZanvoIcon };

export interface ZanvoIconProps extends GlyphProps {
  /** A name of the product's own vocabulary, or a glyph of the solid font. */
  readonly name: string;
  /** False selects the solid font's lighter style. */
  readonly solid?: boolean;
}

export function ZanvoIcon({ name, solid = true, ...glyph }: ZanvoIconProps): ReactElement {
  // Read before the early returns below, because React needs hooks called in the same order on
  // each render.
  const unified = useUnifiedLook();
  const icon = resolveZanvoIcon(name);
  if (icon.family === "svg") return <UserShieldOutlineIcon {...glyph} />;
  if (icon.family === "outline-font") return <OutlineIcon {...glyph} name={icon.name} />;

  // The name may already be a stroke name or may need translating, as "alert-circle" becomes
  // "circle-alert"; undefined means that neither applies.
  const stroke = hasStrokeGlyph(icon.name) ? icon.name : strokeForLine(icon.name);
  // The solid font renders "?" for an unknown name.
  if (stroke && (unified || !Object.hasOwn(solidGlyphMap, icon.name))) {
    return <StrokeGlyph {...glyph} name={stroke} />;
  }
  return <SolidFont {...fontGlyphProps(glyph)} name={icon.name} solid={solid} />;
}

function UserShieldOutlineIcon({
  size,
  color = "black",
  style,
  testID,
  ...accessibility
}: GlyphProps): ReactElement {
  // The default of 12 is used as it stands; only a given size goes through the balancing.
  const side = size === undefined ? 12 : balancedIconSize(size);
  const surface: object = {
    style: StyleSheet.flatten(style),
    testID,
    ...vectorAccessibility(accessibility),
  };
  return (
    <Svg
      width={side}
      height={side}
      viewBox="0 0 24 24"
      fill="none"
      stroke={color}
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      {...surface}
    >
      <Circle cx={8} cy={5.75} r={3} />
      <Path d="M10 11.6A7 7 0 0 0 8 11.3C4.7 11.3 2.25 13.6 2.25 16.6V20.25H9.1" />
      <Path d="M16.75 11L22 12.9V16.6C22 19.2 20.1 21.1 16.75 22.25C13.4 21.1 11.5 19.2 11.5 16.6V12.9L16.75 11Z" />
    </Svg>
  );
}
