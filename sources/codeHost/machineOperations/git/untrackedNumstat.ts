/**
 * Counts the lines of untracked files, which `git diff HEAD` leaves out. Git measures one such file
 * per call, so the calls are chained into a few shell commands, with marker lines between the outputs.
 */
import { makeLocalId } from "../../syncClient/wireValues";
import { canQuotePath, quotePath } from "./gitCommands";
import { type LineCounts, parseNumstatZ } from "./gitStatusZ";

const MAX_BATCH_COMMAND_LENGTH = 6000;

/** One NUL-terminated numstat record, in the plain or the rename form. */
const SINGLE_RECORD = /^(?:\d+|-)\t(?:\d+|-)\t(?:[^\0]+|\0[^\0]+\0[^\0]+)\0(?:\r?\n)?$/;
/** A file name can contain a marker, so an end marker counts only after a whole record or none. */
const BLOCK_BOUNDARY = /(?:^|\0)(?:\r?\n)?$/;

export interface UntrackedNumstatBatch {
  readonly command: string;
  readonly marker: string;
  readonly paths: readonly string[];
}

export function buildUntrackedNumstatBatches(
  paths: readonly string[],
  windows: boolean,
): UntrackedNumstatBatch[] {
  const marker = `__ZANVO_UNTRACKED_NUMSTAT_${makeLocalId()}__`;
  const separator = windows ? "&" : "; ";
  const stepsFor = (path: string, index: number): string => {
    const { begin, end } = markersOf(marker, index);
    const measure = `git --no-pager diff --no-index --numstat -z -- /dev/null ${quotePath(path, windows)}`;
    const steps = windows
      ? [`echo ${begin}`, measure, `echo(&echo ${end}`]
      : [`printf '\\n${begin}\\n'`, `${measure} || true`, `printf '\\n${end}\\n'`];
    return steps.join(separator);
  };

  const batches: { command: string; marker: string; paths: string[] }[] = [];
  for (const path of paths.filter((candidate) => canQuotePath(candidate, windows))) {
    const open = batches.at(-1);
    const extended = open ? `${open.command}${separator}${stepsFor(path, open.paths.length)}` : "";
    if (open && extended.length <= MAX_BATCH_COMMAND_LENGTH) {
      open.command = extended;
      open.paths.push(path);
    } else {
      batches.push({ command: stepsFor(path, 0), marker, paths: [path] });
    }
  }
  return batches;
}

export function parseUntrackedNumstatBatch(
  output: string,
  marker: string,
  paths: readonly string[],
): Map<string, LineCounts> {
  const counts = new Map<string, LineCounts>();
  let cursor = 0;
  for (const [index, path] of paths.entries()) {
    const { begin, end } = markersOf(marker, index);
    const blockStart = findStandaloneOutputLine(output, begin, cursor)?.end;
    if (blockStart === undefined) continue;

    let endLine = findStandaloneOutputLine(output, end, blockStart);
    while (endLine && !BLOCK_BOUNDARY.test(output.slice(blockStart, endLine.start))) {
      endLine = findStandaloneOutputLine(output, end, endLine.end);
    }
    cursor = endLine?.end ?? blockStart;
    const measured = endLine && parseSingleNumstatBlock(output.slice(blockStart, endLine.start));
    if (measured) counts.set(path, measured);
  }
  return counts;
}

function markersOf(marker: string, index: number) {
  return { begin: `${marker}_BEGIN_${index}__`, end: `${marker}_END_${index}__` };
}

/** The range of the next line that consists of the text, including its line break. */
function findStandaloneOutputLine(
  output: string,
  text: string,
  from: number,
): { readonly start: number; readonly end: number } | null {
  for (
    let start = output.indexOf(text, from);
    start >= 0;
    start = output.indexOf(text, start + 1)
  ) {
    const after = start + text.length;
    const lineBreak = /^(?:\r\n|\n|\r)/.exec(output.slice(after, after + 2))?.[0];
    if (lineBreak && (start === 0 || output[start - 1] === "\n"))
      return { start, end: after + lineBreak.length };
  }
  return null;
}

function parseSingleNumstatBlock(block: string): LineCounts | null {
  if (!SINGLE_RECORD.test(block)) return null;
  const [counts] = Object.values(parseNumstatZ(block));
  return counts && Number.isSafeInteger(counts.added) && Number.isSafeInteger(counts.removed)
    ? counts
    : null;
}
