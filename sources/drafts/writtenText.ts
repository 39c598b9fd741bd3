/**
 * What is sent of a text that the user has written. Blank lines before it and blanks behind it are dropped,
 * but not the indentation of its first line: pasted code needs it. A text of one line loses that as well,
 * since " /compact" is meant as a command.
 */
export function trimWritten(text: string): string {
  return trimWrittenStart(text.trimEnd());
}

/** The same for a text that is still being written. */
export function trimWrittenStart(text: string): string {
  const start = text.length - text.trimStart().length;
  const lines = text.slice(text.lastIndexOf("\n", start - 1) + 1);
  return lines.trimEnd().includes("\n") ? lines : lines.trimStart();
}

/**
 * What stands behind a sent text in its draft, or null if the user has replaced that text. The blanks before
 * both don't count, because sending may have dropped them.
 */
export function textBehind(sent: string, draft: string): string | null {
  const [start, now] = [sent.trimStart(), draft.trimStart()];
  return now.startsWith(start) ? now.slice(start.length) : null;
}
