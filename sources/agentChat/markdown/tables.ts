import { readInlineCode } from "./inlineCode";
import { type Lines, nextFilledLine, startsTable } from "./lines";
import type { MarkdownSpans, MarkdownTable, Parsed } from "./markdownTypes";
import { parseMarkdownSpans } from "./spans";

const CELL_MARKS = /`+|(?<!\\)\|/g;
/** Longer runs would only serve to make the search for their ends slow. */
const MAX_BACKTICKS = 3;

/** Parses the pipe table that starts at this line. Blank lines between its rows do not end it. */
export function parseTable(lines: Lines, start: number): Parsed<MarkdownTable> | null {
  if (!startsTable(lines, start)) return null;
  const header = lines[start]?.trim() ?? "";
  const rows: MarkdownSpans[][] = [];
  let end = nextFilledLine(lines, start + 1) + 1;
  for (;;) {
    const index = nextFilledLine(lines, end);
    const row = lines[index]?.trim() ?? "";
    const cells = splitCells(row, index === lines.length - 1);
    if (cells.length === 1) break;
    const isApart = index > end;
    if (isApart && (startsTable(lines, index) || (header[0] === "|" && row[0] !== "|"))) break;
    if (row !== "|") rows.push(parseCells(cells));
    end = index + 1;
  }
  return { node: { type: "table", headers: parseCells(splitCells(header, false)), rows }, end };
}

function parseCells(cells: readonly string[]): MarkdownSpans[] {
  return cells
    .slice(cells[0] === "" ? 1 : 0, cells.at(-1) === "" ? -1 : undefined)
    .map((cell) => parseMarkdownSpans(cell.trim().replaceAll("\\|", "|"), false));
}

/** Cuts a row at its bars, except for those in code and behind a backslash. */
function splitCells(row: string, isGrowing: boolean): string[] {
  if (!/[`\\]/.test(row)) return row.split("|");
  const cells: string[] = [];
  let start = 0;
  CELL_MARKS.lastIndex = 0;
  for (let match = CELL_MARKS.exec(row); match; match = CELL_MARKS.exec(row)) {
    const { 0: marks, index } = match;
    if (marks === "|") {
      cells.push(row.slice(start, index));
      start = index + 1;
    } else if (marks.length <= MAX_BACKTICKS) {
      const { end, isClosed } = readInlineCode(row, index);
      if (isClosed || isGrowing) CELL_MARKS.lastIndex = end;
    }
  }
  return [...cells, row.slice(start)];
}
