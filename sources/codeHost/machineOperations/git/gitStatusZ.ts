/** Parses the NUL-separated output of `git status --porcelain=v1 -z` and `git diff --numstat -z`. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import type { GitFileStatus, GitStatusFile, GitStatusFiles } from "@zanvo/zoda/records/git";
import { describeFilePath } from "../machinePaths";

export interface LineCounts {
  readonly added: number;
  readonly removed: number;
}

/** A file may be named "__proto__": read with `lookUp`, and build with `Object.fromEntries`. */
export type LineCountsByPath = Readonly<Record<string, LineCounts>>;

interface PorcelainEntry {
  /** The status letter of the index, then that of the work tree. */
  readonly letters: string;
  readonly path: string;
  readonly oldPath: string | undefined;
}

const BRANCH_MARK = "## ";
const PORCELAIN_ENTRY = /^[ MADRCUT?!]{2} ./s;

const STATUS_BY_LETTER = new Map<string, GitFileStatus>([
  ["A", "added"],
  ["D", "deleted"],
  ["R", "renamed"],
  ["C", "renamed"],
  ["?", "untracked"],
]);

/** Git reports paths from the repository root; this makes them relative to the folder `prefix`. */
export function relativizeGitStatusZ(status: string, prefix: string): string {
  const folder = withoutTrailingSlashes(prefix.replaceAll("\\", "/").trim().replace(/^\/+/, ""));
  if (!folder) return status;
  const relativize = (path: string): string => {
    const normalized = path.replaceAll("\\", "/");
    return normalized.startsWith(`${folder}/`) ? normalized.slice(folder.length + 1) : normalized;
  };
  return status
    .split("\0")
    .map((record) => {
      if (record.startsWith(BRANCH_MARK)) return record;
      return PORCELAIN_ENTRY.test(record)
        ? record.slice(0, 3) + relativize(record.slice(3))
        : relativize(record);
    })
    .join("\0");
}

export function parseUntrackedPathsZ(status: string): string[] {
  return readPorcelain(status)
    .entries.filter(({ letters, path }) => letters === "??" && !path.endsWith("/"))
    .map(({ path }) => path);
}

export function parseGitStatusFilesZ(status: string, counts: LineCountsByPath): GitStatusFiles {
  const { branch, entries } = readPorcelain(status);
  const stagedFiles: GitStatusFile[] = [];
  const unstagedFiles: GitStatusFile[] = [];
  for (const { letters, path, oldPath } of entries) {
    const file = (letter: string, isStaged: boolean): GitStatusFile => ({
      ...describeFilePath(path),
      status: STATUS_BY_LETTER.get(letter) ?? "modified",
      isStaged,
      linesAdded: lookUp(counts, path)?.added ?? 0,
      linesRemoved: lookUp(counts, path)?.removed ?? 0,
      ...(oldPath !== undefined && { oldPath }),
    });
    const index = letters.charAt(0);
    const workTree = index === "?" ? "?" : letters.charAt(1);
    if (index !== " " && index !== "?") stagedFiles.push(file(index, true));
    if (workTree !== " ") unstagedFiles.push(file(workTree, false));
  }
  return {
    stagedFiles,
    unstagedFiles,
    branch,
    totalStaged: stagedFiles.length,
    totalUnstaged: unstagedFiles.length,
  };
}

/** A binary file counts no lines. A rename counts for its new path. */
export function parseNumstatZ(text: string): LineCountsByPath {
  const counts = new Map<string, LineCounts>();
  const fields = text.split("\0");
  for (let index = 0; index < fields.length; index += 1) {
    const field = fields[index];
    if (!field) continue;
    const [added, removed, ...pathParts] = field.split("\t");
    let path = pathParts.join("\t");
    if (!path) {
      // A rename takes three fields: the counts, the old path and the new path.
      index += 2;
      path = fields[index] ?? "";
    }
    if (path) counts.set(path, { added: readCount(added), removed: readCount(removed) });
  }
  return Object.fromEntries(counts);
}

function readPorcelain(status: string): { branch: string | null; entries: PorcelainEntry[] } {
  const records = status.split("\0").filter(Boolean);
  const entries: PorcelainEntry[] = [];
  let branch: string | null = null;
  for (let index = 0; index < records.length; index += 1) {
    const record = records[index] ?? "";
    if (record.startsWith(BRANCH_MARK)) {
      branch = record.slice(BRANCH_MARK.length).split("...")[0]?.trim() || null;
    } else if (PORCELAIN_ENTRY.test(record)) {
      const letters = record.slice(0, 2);
      // A rename or copy takes two records; the second is its source.
      const hasSource = /[RC]/.test(letters);
      if (hasSource) index += 1;
      entries.push({
        letters,
        path: record.slice(3),
        oldPath: hasSource ? records[index] : undefined,
      });
    }
  }
  return { branch, entries };
}

function readCount(text = ""): number {
  return Number.parseInt(text, 10) || 0;
}
