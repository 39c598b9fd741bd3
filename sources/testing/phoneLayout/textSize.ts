import type { Size } from "@zanvo/zoda/platform/windowSize";
import type { GivenStyle } from "./givenStyle";

/** As a multiple of the font size; roughly that of the phones' system fonts. */
const LETTER_WIDTH = 0.5;
const LINE_HEIGHT = 1.2;

/** The user's text size, as a multiple of the usual one. */
let textScale = 1;

export function setTextScale(scale: number): void {
  textScale = scale;
}

/** Estimates the size of a text wrapped to the width `room`. */
export function textSize(text: string, style: GivenStyle, room: number): Size {
  const fontSize = Number(style.fontSize ?? 14);
  const letter = letterWidth(style);
  const lineLength = Math.max(1, Math.floor(Math.min(room / letter + 0.01, text.length)));
  // Break at the last space that fits, or inside a word that is longer than a line.
  const line = new RegExp(`.{1,${lineLength}}(?:\\s+|$)|\\S{${lineLength}}`, "g");
  const lines = text.split("\n").flatMap((paragraph) => paragraph.match(line) ?? [""]);
  const shown = Math.min(lines.length, style.numberOfLines ?? lines.length);
  const widest = Math.max(...lines.map((letters) => letters.trimEnd().length)) * letter;
  return {
    // A truncated text fills its last line.
    width: shown < lines.length ? room : Math.min(widest, room),
    height: shown * textScale * Number(style.lineHeight ?? fontSize * LINE_HEIGHT),
  };
}

export function letterWidth({ fontSize = 14, letterSpacing = 0 }: GivenStyle): number {
  return textScale * (Number(fontSize) * LETTER_WIDTH + Number(letterSpacing));
}
