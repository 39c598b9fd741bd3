/** Parses the output of Git's log, branch and file list commands. */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import type { GitBranch, GitCommit } from "@zanvo/zoda/records/git";

/**
 * Must match the number of NUL-ended fields in the format that `gitLog` requests.
 */
const FIELDS_PER_COMMIT = 5;

const ESCAPED_BYTES = new Map(
  Object.entries({ a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13, '"': 34, "\\": 92 }),
);

export function parseGitLogZ(text: string): GitCommit[] {
  const fields = text.split("\0");
  const commits: GitCommit[] = [];
  // Two commits split into 11 fields, the last one empty. The loop runs at 0 and 5 and stops at
  // 10, so an incomplete tail is ignored.
  for (let start = 0; start + FIELDS_PER_COMMIT <= fields.length; start += FIELDS_PER_COMMIT) {
    const [first = "", shortHash = "", subject = "", author = "", relativeDate = ""] = fields.slice(
      start,
      start + FIELDS_PER_COMMIT,
    );
    // Git puts a line break between commits.
    const hash = first.replace(/^\r?\n/, "");
    if (hash) commits.push({ hash, shortHash, subject, author, relativeDate });
  }
  return commits;
}

export function parseGitBranchesFormatted(text: string): GitBranch[] {
  return text.split("\n").flatMap((line) => {
    // Trimming also removes the "\r" of a CRLF line end, which would otherwise keep "*\r" from
    // matching.
    const [name, headMark] = line.split("\0").map((field) => field.trim());
    return name ? { name, current: headMark === "*" } : [];
  });
}

export function parseGitFileList(text: string): string[] {
  return text
    .split("\n")
    .map((line) => unquoteGitPath(line.trim()))
    .filter(Boolean);
}

/** Without `-z`, Git quotes an unusual name like a C string: "café" becomes "caf\303\251". */
function unquoteGitPath(line: string): string {
  // The length check keeps a lone quote, which both starts and ends with itself, from being
  // unquoted.
  if (line.length < 2 || !line.startsWith('"') || !line.endsWith('"')) return line;
  // Octal escapes are tried first, since `\\.` would take only the first digit. Bytes are
  // collected before decoding because "é" spans two pieces, 195 and 169.
  const bytes = (line.slice(1, -1).match(/\\[0-7]{3}|\\.|[^\\]+/gs) ?? []).flatMap((piece) => {
    if (/^\\[0-7]{3}$/.test(piece)) return Number.parseInt(piece.slice(1), 8);
    return (
      (piece.startsWith("\\") ? ESCAPED_BYTES.get(piece.slice(1)) : undefined) ?? [
        ...encodeUtf8(piece),
      ]
    );
  });
  return new TextDecoder().decode(Uint8Array.from(bytes));
}
