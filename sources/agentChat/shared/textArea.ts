/** What a multi-line field needs in a browser. The phone's fields grow with their text by themselves. */
import { pageWindow } from "@zanvo/zoda/platform/browser/page";

/** The element behind a `TextInput`; null on the phone. */
export function textAreaOf(input: unknown): HTMLTextAreaElement | null {
  const page = pageWindow();
  return page && input instanceof page.HTMLTextAreaElement ? input : null;
}

/** Makes the field as high as its text, within its style's limits, and returns that height. */
export function fitTextArea(area: HTMLTextAreaElement, minHeight: number): number {
  const { scrollTop, offsetHeight, clientHeight } = area;
  // The field has no height while it is measured. The margin keeps the page around it from scrolling.
  area.style.marginBottom = `${offsetHeight - minHeight}px`;
  area.style.height = "0";
  const height = area.scrollHeight + offsetHeight - clientHeight;
  area.style.height = `${height}px`;
  area.style.marginBottom = "";
  area.scrollTop = scrollTop;
  return height;
}
