import { pixelRatio } from "@zanvo/zoda/platform/windowSize";

/** The left offset that centres a 1px line under a mark starting at `paddingLeft`. */
export function treeGuideLeftUnderMark(paddingLeft: number, markWidth: number): number {
  return paddingLeft + Math.floor((markWidth - 1) / 2);
}

/** One physical pixel wide and snapped to the pixel grid, so that the line does not blur. */
export function treeGuideBox(x: number): { readonly left: number; readonly width: number } {
  const ratio = pixelRatio();
  return { left: Math.round(x * ratio) / ratio, width: 1 / ratio };
}
