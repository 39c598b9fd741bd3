import { type Lines, nextFilledLine, startsTable } from "./lines";
import type { MarkdownSpans, MarkdownTable, Parsed } from "./markdownTypes";
import { parseMarkdownSpans } from "./spans";

/** Parses the pipe table that starts at this line. Blank lines do not end a table. */
export function parseTable(lines: Lines, start: number): Parsed<MarkdownTable> | null {
  if (!startsTable(lines, start)) return null;
  const separator = nextFilledLine(lines, start + 1);
  const rows: MarkdownSpans[][] = [];
  let index = nextFilledLine(lines, separator + 1);
  while (lines[index]?.includes("|")) {
    const cells = parseCells(lines[index] ?? "");
    if (cells.length > 0) rows.push(cells);
    index = nextFilledLine(lines, index + 1);
  }
  return { node: { type: "table", headers: parseCells(lines[start] ?? ""), rows }, end: index };
}

function parseCells(line: string): MarkdownSpans[] {
  const pieces = line.trim().split("|");
  return pieces
    .slice(pieces[0] === "" ? 1 : 0, pieces.at(-1) === "" ? -1 : undefined)
    .map((piece) => parseMarkdownSpans(piece.trim(), false));
}
