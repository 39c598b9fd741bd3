/** Tells the prose of a Markdown text from its fenced code and code spans. */

const MIN_FENCE_LENGTH = 3;
const MAX_FENCE_INDENT = 3;

/** Passes each stretch of prose through `rewrite` and leaves all code as it is. */
export function rewriteProse(text: string, rewrite: (prose: string) => string): string {
  const runs = /`+|~+/g;
  let result = "";
  let proseStart = 0;
  for (let run = runs.exec(text); run; run = runs.exec(text)) {
    const end = codeEnd(text, run.index, run[0]);
    if (end === null) continue;
    result += rewrite(text.slice(proseStart, run.index)) + text.slice(run.index, end);
    proseStart = end;
    runs.lastIndex = end;
  }
  return result + rewrite(text.slice(proseStart));
}

/** Where the code that this run opens ends; null when it opens none. Unclosed code runs to the end. */
function codeEnd(text: string, start: number, run: string): number | null {
  const afterRun = start + run.length;
  if (run.length >= MIN_FENCE_LENGTH && startsLine(text, start)) {
    const closingLines = /\n {0,3}(`+|~+)[ \t]*\r?(?=\n|$)/g;
    return findEnd(text, afterRun, closingLines, (match) => Boolean(match[1]?.startsWith(run)));
  }
  return run.startsWith("`") ? findEnd(text, afterRun, /`+/g, (match) => match[0] === run) : null;
}

function startsLine(text: string, index: number): boolean {
  let start = index;
  while (index - start < MAX_FENCE_INDENT && text[start - 1] === " ") start -= 1;
  return start === 0 || text[start - 1] === "\n";
}

function findEnd(
  text: string,
  from: number,
  pattern: RegExp,
  closes: (match: RegExpExecArray) => boolean,
): number {
  pattern.lastIndex = from;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    if (closes(match)) return pattern.lastIndex;
  }
  return text.length;
}
