/*
 * Draws a fixed line picture in theme colours, without state or props, and hides it from screen
 * readers. Coordinates are in `viewBox` units, 310 by 78, scaled slightly down to the drawn size.
 */
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import type { ReactElement } from "react";
import { View } from "react-native";
import Svg, { Circle, Path, Rect } from "react-native-svg";

/**
 * The 16 centres run from 57 to 201 (57 + 15 × 9.6), between the phone's edge at 38 and the
 * computer's base at 215.
 */
const DOTS = Array.from({ length: 16 }, (_, index) => 57 + index * 9.6);

/** A phone and a computer joined by a dotted line. */
export function ConnectionIllustration(): ReactElement {
  const { muted, surface, textFaint } = useZodaTheme();
  const line = { fill: "none", stroke: muted, strokeWidth: 1.5, strokeLinecap: "round" } as const;
  return (
    <View aria-hidden style={{ alignSelf: "center" }}>
      <Svg width={306} height={77} viewBox="0 0 310 78">
        <Rect {...line} x={7} y={6} width={31} height={64} rx={5} />
        <Rect x={10} y={13} width={25} height={48} rx={2} fill={surface} />
        <Path {...line} d="M19.5 9.75H25.5M18 65.5H27" />
        <Rect {...line} x={223} y={15} width={76} height={48} rx={3} />
        <Rect x={227} y={19} width={68} height={40} rx={1} fill={surface} />
        <Path {...line} d="M215 69.5H307M254 63V66.5H268V63" />
        {DOTS.map((x) => (
          <Circle key={x} cx={x} cy={48} r={1.35} fill={textFaint} />
        ))}
      </Svg>
    </View>
  );
}
