import { structuredPatch } from "diff";

/** The search takes quadratic time in the number of changed lines; beyond this it is given up. */
const MAX_CHANGED_LINES = 1000;

export interface DiffLine {
  readonly kind: "added" | "removed" | "context";
  readonly text: string;
  /** In the old text for a removed line, otherwise in the new text. */
  readonly number: number;
}

export interface DiffStats {
  readonly additions: number;
  readonly deletions: number;
}

export interface UnifiedDiff {
  /** Each hunk is a run of changed lines with their context. */
  readonly hunks: readonly (readonly DiffLine[])[];
  readonly stats: DiffStats;
}

/** A line diff. Texts that differ in too many lines are shown as wholly replaced. */
export function calculateUnifiedDiff(oldText: string, newText: string, context = 3): UnifiedDiff {
  const before = withFinalLineFeed(oldText);
  const after = withFinalLineFeed(newText);
  const patch = structuredPatch("", "", before, after, "", "", {
    context,
    maxEditLength: MAX_CHANGED_LINES,
  });
  const hunks = patch?.hunks.map(numberLines) ?? [
    [...allLines(before, "removed"), ...allLines(after, "added")],
  ];
  const lines = hunks.flat();
  const count = (kind: DiffLine["kind"]) => lines.filter((line) => line.kind === kind).length;
  return { hunks, stats: { additions: count("added"), deletions: count("removed") } };
}

/** Edits are fragments of files, so a missing final line feed must not count as a change. */
function withFinalLineFeed(text: string): string {
  return text === "" || text.endsWith("\n") ? text : `${text}\n`;
}

function allLines(text: string, kind: DiffLine["kind"]): DiffLine[] {
  const lines = text.split("\n").slice(0, -1);
  return lines.map((line, index) => ({ kind, text: line, number: index + 1 }));
}

function numberLines(hunk: { oldStart: number; newStart: number; lines: string[] }): DiffLine[] {
  let oldNumber = hunk.oldStart;
  let newNumber = hunk.newStart;
  return hunk.lines.map((line) => {
    const text = line.slice(1);
    if (line.startsWith("-")) return { kind: "removed", text, number: oldNumber++ };
    if (line.startsWith("+")) return { kind: "added", text, number: newNumber++ };
    oldNumber += 1;
    return { kind: "context", text, number: newNumber++ };
  });
}
