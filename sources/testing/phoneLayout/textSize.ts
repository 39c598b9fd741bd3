import type { Size } from "@zanvo/zoda/platform/windowSize";
import type { GivenStyle } from "./givenStyle";

/** In font sizes, about that of the phones' own fonts. */
const LETTER_WIDTH = 0.5;
const LINE_HEIGHT = 1.2;

/** What a text takes of a room that is so wide. */
export function textSize(text: string, style: GivenStyle, room: number): Size {
  const fontSize = Number(style.fontSize ?? 14);
  const letter = letterWidth(style);
  const lineLength = Math.max(1, Math.floor(Math.min(room / letter + 0.01, text.length)));
  // Up to the last blank that fits, or through the middle of a word that is too long for a line.
  const line = new RegExp(`.{1,${lineLength}}(?:\\s+|$)|\\S{${lineLength}}`, "g");
  const lines = text.split("\n").flatMap((paragraph) => paragraph.match(line) ?? [""]);
  const shown = Math.min(lines.length, style.numberOfLines ?? lines.length);
  const widest = Math.max(...lines.map((letters) => letters.trimEnd().length)) * letter;
  return {
    // A text that is cut fills its last line.
    width: shown < lines.length ? room : Math.min(widest, room),
    height: shown * Number(style.lineHeight ?? fontSize * LINE_HEIGHT),
  };
}

export function letterWidth({ fontSize = 14, letterSpacing = 0 }: GivenStyle): number {
  return Number(fontSize) * LETTER_WIDTH + Number(letterSpacing);
}
