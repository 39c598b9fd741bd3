import { isNativeBuild } from "@zanvo/zoda/platform/target";
import {
  type ComponentProps,
  type ComponentType,
  createContext,
  type PropsWithChildren,
  type ReactNode,
  useContext,
  useId,
} from "react";
import Svg, { Circle, Defs, LinearGradient, Path, Stop } from "react-native-svg";
import { type AppBrand, type ProductMarkStroke, productMarks } from "./productMarks";

/** The visible part of the canvas, on which the marks are centred. */
const VIEW_BOX = "252 233 520 520";

const CORE_COLOR = "#F5FBFF";
const CORE_STROKE_WIDTH = 12;
const CORE_CIRCLE_RADIUS = 6;
const AURA_SCALE = 1.6;

const hiddenFromAccessibility = isNativeBuild
  ? ({
      accessibilityElementsHidden: true,
      importantForAccessibility: "no-hide-descendants",
    } as const)
  : ({ "aria-hidden": true } as const);

/** The web typings of react-native-svg omit the children of `Defs`. */
const Definitions = Defs as ComponentType<PropsWithChildren>;

/** Provides the brand to descendant screens. */
export const AppBrandContext = createContext<AppBrand>("zoda");

export function useAppBrand(): AppBrand {
  return useContext(AppBrandContext);
}

export interface AppBrandMarkProps
  extends Omit<ComponentProps<typeof Svg>, "width" | "height" | "viewBox"> {
  readonly app: AppBrand;
  readonly size: number;
  /**
   * "mark" is the coloured mark, "aura" a thicker one to glow behind it, "core" a thin light line to
   * lie in front of it.
   */
  readonly layer?: "mark" | "core" | "aura";
  /** Replaces the mark's colours with a single one. The core layer keeps its light colour. */
  readonly tint?: string;
}

export function AppBrandMark({
  app,
  size,
  layer = "mark",
  tint,
  ...surface
}: AppBrandMarkProps): ReactNode {
  // Gradient ids are global to the page, and `useId` returns characters that break `url(#…)`.
  const gradientPrefix = `zanvo-${useId().replace(/[^A-Za-z0-9_-]/g, "")}`;
  const { strokes, circles = [], width } = productMarks[app];
  const paint = layer === "core" ? CORE_COLOR : tint;
  const scale = layer === "aura" ? AURA_SCALE : 1;
  return (
    <Svg {...hiddenFromAccessibility} {...surface} width={size} height={size} viewBox={VIEW_BOX}>
      {paint === undefined && (
        <Definitions>
          {strokes.map((stroke, index) => strokeGradient(stroke, `${gradientPrefix}-${index}`))}
        </Definitions>
      )}
      {strokes.map(({ x1, y1, x2, y2, d = `M${x1} ${y1} L${x2} ${y2}` }, index) => (
        <Path
          key={d}
          d={d}
          fill="none"
          stroke={paint ?? `url(#${gradientPrefix}-${index})`}
          strokeWidth={layer === "core" ? CORE_STROKE_WIDTH : width * scale}
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      ))}
      {circles.map(({ cx, cy, r, color }) => (
        <Circle
          key={`${cx} ${cy}`}
          cx={cx}
          cy={cy}
          r={layer === "core" ? CORE_CIRCLE_RADIUS : r * scale}
          fill={paint ?? color}
        />
      ))}
    </Svg>
  );
}

function strokeGradient({ x1, y1, x2, y2, colors, offsets }: ProductMarkStroke, id: string) {
  return (
    <LinearGradient key={id} id={id} gradientUnits="userSpaceOnUse" x1={x1} y1={y1} x2={x2} y2={y2}>
      {colors.map((color, index) => (
        <Stop
          key={color}
          offset={offsets?.[index] ?? index / (colors.length - 1)}
          stopColor={color}
        />
      ))}
    </LinearGradient>
  );
}
