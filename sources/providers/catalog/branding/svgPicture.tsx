import { ErrorBoundary } from "@zanvo/zoda/lib/errorBoundary";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { type ReactElement, useMemo } from "react";
import { Image, View } from "react-native";
import { SvgAst } from "react-native-svg";
import { parseInertSvg, svgImageAddress } from "./inertSvg";

interface SvgPictureProps {
  readonly svg: string;
  readonly size: number;
  /** Without a label the picture is decoration. */
  readonly label?: string;
}

/** Renders untrusted SVG text in a square. The text never becomes part of the page's markup. */
export function SvgPicture({ svg, size, label }: SvgPictureProps): ReactElement {
  return (
    <View
      style={{ width: size, height: size, flexShrink: 0, overflow: "hidden" }}
      {...(label
        ? { accessible: true, role: "img", "aria-label": label }
        : { "aria-hidden": true })}
    >
      {isNativeBuild ? <SvgShapes svg={svg} size={size} /> : <SvgImage svg={svg} size={size} />}
    </View>
  );
}

function SvgImage({ svg, size }: SvgPictureProps): ReactElement {
  const source = useMemo(() => ({ uri: svgImageAddress(svg) }), [svg]);
  return <Image source={source} resizeMode="contain" style={{ width: size, height: size }} />;
}

function SvgShapes({ svg, size }: SvgPictureProps): ReactElement {
  const ast = useMemo(() => parseInertSvg(svg), [svg]);
  // Shapes read their attributes while rendering, and some throw for a malformed one.
  return (
    <ErrorBoundary key={svg} message="Provider artwork could not be rendered.">
      <SvgAst ast={ast} override={{ width: size, height: size }} />
    </ErrorBoundary>
  );
}
