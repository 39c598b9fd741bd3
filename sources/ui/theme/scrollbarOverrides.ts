const mixed = (color: string, percent: number): string =>
  `color-mix(in srgb, ${color} ${percent}%, transparent)`;

/** The colours of a scroll bar's thumb, made from the colour of the text beside it. */
export function scrollbarThumb(color: string): { readonly rest: string; readonly hover: string } {
  return { rest: mixed(color, 14), hover: mixed(color, 28) };
}

const thumb = scrollbarThumb("var(--zanvo-text, #ECECEC)");
export const SCROLLBAR_THUMB_COLOR = thumb.rest;
export const SCROLLBAR_THUMB_HOVER_COLOR = thumb.hover;

/** A no-op that layouts call: this client keeps the platform's own scroll bars. */
export function installZodaScrollbarOverrides(): void {}
