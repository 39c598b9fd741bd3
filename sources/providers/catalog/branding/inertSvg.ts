/**
 * Prepares third-party SVG for rendering so that it can neither run script nor load anything. A digest
 * only proves that a file is the one its package declared, not that it is harmless.
 */
import { encodeBase64, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { type JsxAST, parse, type XmlAST } from "react-native-svg";
import { readAttributes, SVG_NAMESPACE, SVG_START_TAG } from "./svgText";

const NAMESPACES = { xmlns: SVG_NAMESPACE, "xmlns:xlink": "http://www.w3.org/1999/xlink" };

const TEXT_ELEMENTS = new Set(["text", "textPath", "tspan"]);
const VECTOR_ELEMENTS = new Set([
  ...TEXT_ELEMENTS,
  "svg",
  "g",
  "defs",
  "symbol",
  "use",
  "path",
  "circle",
  "ellipse",
  "rect",
  "line",
  "polygon",
  "polyline",
  "clipPath",
  "mask",
  "marker",
  "pattern",
  "linearGradient",
  "radialGradient",
  "stop",
]);

/** For browsers, which run no script and fetch nothing for an SVG that is shown as an image. */
export function svgImageAddress(svg: string): string {
  // An image is parsed as strict XML and stays blank if a namespace is not declared.
  const standalone = svg.trim().replace(SVG_START_TAG, (_tag, attributes: string) => {
    const declared = new Set(readAttributes(attributes).map(({ name }) => name));
    const missing = Object.entries(NAMESPACES).filter(([name]) => !declared.has(name));
    return `<svg${missing.map(([name, uri]) => ` ${name}="${uri}"`).join("")}${attributes}>`;
  });
  return `data:image/svg+xml;base64,${encodeBase64(encodeUtf8(standalone))}`;
}

/** For the phone, whose images cannot be SVG: keeps vector shapes only. Null for malformed text. */
export function parseInertSvg(svg: string): JsxAST | null {
  try {
    // To word an error, the parser searches in quadratic time for a line that ends in anything but LF.
    return parse(svg.replace(/[\r\u2028\u2029]/g, "\n"), keepShapesOnly);
  } catch {
    return null;
  }
}

function keepShapesOnly(element: XmlAST): XmlAST {
  const props = Object.entries(element.props).filter(([name, value]) =>
    isInertAttribute(name, value),
  );
  const children = element.children.flatMap<XmlAST | string>((child) => {
    if (typeof child === "string") return TEXT_ELEMENTS.has(element.tag) ? [child] : [];
    return VECTOR_ELEMENTS.has(child.tag) ? [keepShapesOnly(child)] : [];
  });
  return { ...element, props: Object.fromEntries(props), children };
}

/** Attributes become React props, so the names that React itself interprets are dropped too. */
function isInertAttribute(name: string, value: unknown): boolean {
  if (/href$/i.test(name)) return typeof value === "string" && value.startsWith("#");
  return !/^(?:on|(?:ref|key|children)$)/i.test(name);
}
