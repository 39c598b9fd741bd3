import { pixelRatio } from "@zanvo/zoda/platform/windowSize";

/** Where a one pixel wide line stands under the middle of a mark that starts at `paddingLeft`. */
export function treeGuideLeftUnderMark(paddingLeft: number, markWidth: number): number {
  return paddingLeft + Math.floor((markWidth - 1) / 2);
}

/** One device pixel wide and on the device's own grid, or the line would blur. */
export function treeGuideBox(x: number): { readonly left: number; readonly width: number } {
  const ratio = pixelRatio();
  return { left: Math.round(x * ratio) / ratio, width: 1 / ratio };
}
