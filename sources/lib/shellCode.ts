/**
 * Finds where the commands and words of shell code end. It knows what can hold an operator or a blank that
 * ends nothing: quotes, substitutions, comments and here-documents. It is no parser of the language.
 */

/** ";" stands for the end of a line, too, and " " for any blank. */
export type ShellSeparator = "&&" | "||" | ";" | "|" | "&" | " ";

export interface ShellPart {
  readonly text: string;
  readonly start: number;
  /** What follows the part; null at the end of the code. */
  readonly separator: ShellSeparator | null;
}

/** Its groups hold a separator, a quotation mark, and the last line of a here-document. */
const CODE_TOKEN = anyOf(
  // The "&" of "2>&1" and "&>" ends no command.
  /([^\S\r\n]+|\\\r?\n|\r?\n|[\r;]|&&|&(?!>)|\|\|?|(?<![^\s;&|()])#[^\r\n]*)/,
  /<<-?[ \t]*\\?(["']?)([A-Za-z_][\w-]*)\2(?=[\s;&|<>]|$)/,
  /[<>]+[&|]?/,
  /\\.|'[^']*'?|\$'(?:[^'\\]|\\.)*'?/,
  /\$?\(|[^\s\\$'"`()#<>;&|]+|./,
);
const QUOTED_TOKEN = anyOf(/\\.|\$\(|[^"`\\$]+|./);
const LINE_BREAK = /^\r?\n$/;

const CLOSING = new Map([
  ['"', '"'],
  ["`", "`"],
  ["(", ")"],
  ["$(", ")"],
]);

function anyOf(...tokens: readonly RegExp[]): RegExp {
  return new RegExp(tokens.map(({ source }) => source).join("|"), "sy");
}

/** The parts between the given separators, without comments and blank parts. */
export function splitShellCode(code: string, separators: readonly ShellSeparator[]): ShellPart[] {
  const parts: ShellPart[] = [];
  /** What closes the quotes and substitutions that are open. */
  const closing: string[] = [];
  const lastLines: string[] = [];
  let start = 0;
  let index = 0;

  function endPart(separator: ShellSeparator | null): void {
    let text = code.slice(start, index).trim();
    // The next line goes on with an operator.
    if (text.endsWith(" \\")) text = text.slice(0, -1).trimEnd();
    if (text !== "") parts.push({ text, start: code.indexOf(text, start), separator });
  }

  while (index < code.length) {
    const pattern = closing.at(-1) === '"' ? QUOTED_TOKEN : CODE_TOKEN;
    pattern.lastIndex = index;
    const match = pattern.exec(code);
    if (!match) break;
    const [token, mark, , lastLine] = match;
    if (lastLine) lastLines.push(lastLine);
    if (mark === undefined) {
      const closes = CLOSING.get(token);
      if (token === closing.at(-1)) closing.pop();
      else if (closes) closing.push(closes);
    } else if (lastLines.length > 0 && LINE_BREAK.test(mark)) {
      index = endOfHereDocuments(code, index, lastLines.splice(0));
      continue;
    } else if (closing.length === 0 && separators.includes(separatorOf(mark))) {
      endPart(separatorOf(mark));
      start = index + mark.length;
    }
    index += token.length;
  }
  endPart(null);
  return parts;
}

function separatorOf(mark: string): ShellSeparator {
  if (mark === "&&" || mark === "||" || mark === "|" || mark === "&") return mark;
  return /^[\r\n;#]/.test(mark) ? ";" : " ";
}

/** A here-document without its last line takes the rest of the code, as it does in a shell. */
function endOfHereDocuments(code: string, index: number, lastLines: readonly string[]): number {
  let end = index;
  for (const lastLine of lastLines) {
    let line: string;
    do {
      const start = end + 1;
      if (start > code.length) return code.length;
      const next = code.indexOf("\n", start);
      end = next < 0 ? code.length : next;
      line = code.slice(start, end);
    } while (line.replace(/^\t+|\r$/g, "") !== lastLine);
  }
  return end;
}

const REDIRECTION = /^(?:\d*[<>]|&>)/;
/** Its target is the next word. */
const OPEN_REDIRECTION = /^(?:\d*[<>]+\|?|&>+)$/;
const QUOTATIONS = /\\(.)|'([^']*)'|"([^"\\]*(?:\\.[^"\\]*)*)"/gs;

/** The words of one command, without its redirections and without the quotes around them. */
export function shellWords(command: string): string[] {
  const words = splitShellCode(command, [" "]).map(({ text }) => text);
  return words
    .filter((word, at) => !REDIRECTION.test(word) && !OPEN_REDIRECTION.test(words[at - 1] ?? ""))
    .map((word) =>
      // What a substitution holds has quotes of its own.
      word.includes("$(") ? word.replace(/^"|"$/g, "") : word.replace(QUOTATIONS, unquoted),
    );
}

function unquoted(_: string, escaped?: string, literal?: string, text = ""): string {
  return escaped ?? literal ?? text.replace(/\\(["\\$`])/g, "$1");
}
