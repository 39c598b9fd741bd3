/** Recognises the git commands that get a transcript row of their own. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { shellWords, splitShellCode } from "@zanvo/zoda/lib/shellCode";

export type GitCommandKind =
  | "git-push"
  | "git-merge"
  | "git-worktree"
  | "git-branch-create"
  | "git-branch-delete"
  | "git-switch"
  | "git-commit";

export interface GitCommand {
  readonly kind: GitCommandKind;
  /** What the row names behind its verb: branches, or a commit's hash and subject. */
  readonly names: readonly (string | undefined)[];
}

type Words = readonly string[];

const READERS: Readonly<Record<string, (words: Words, output?: string) => GitCommand | null>> = {
  push(words) {
    // "-n" only tries, and the others delete a branch.
    if (has(words, /^(?:-n|-d|--delete|:.+)$/)) return null;
    const operands = operandsOf(words, /^(?:-o|--push-option|--repo)$/);
    const refs = operands.slice(1);
    return { kind: "git-push", names: refs.length > 0 ? refs : operands };
  },
  merge(words) {
    if (has(words, /^--(?:abort|continue|quit)$/)) return null;
    return { kind: "git-merge", names: operandsOf(words, /^(?:-[FmsX]|--(?:message|strategy))$/) };
  },
  worktree([command, ...words]) {
    if (command !== "add") return null;
    const [path, start] = operandsOf(words, /^-[bB]$/);
    const branch = valueBehind(words, /^-[bB]$/) ?? start;
    return { kind: "git-worktree", names: [path, branch && `on ${branch}`] };
  },
  branch(words) {
    if (!has(words, /^(?:-[dD]|--delete)$/)) return null;
    return { kind: "git-branch-delete", names: operandsOf(words) };
  },
  switch: readSwitch,
  checkout(words, output) {
    const command = readSwitch(words);
    const [name = ""] = words;
    return command?.kind === "git-switch" && !isBranch(name, output) ? null : command;
  },
  commit(words, output = "") {
    const message =
      valueBehind(words, /^(?:-[A-Za-z]*m|--message)$/) ??
      words.map((word) => /^(?:-m|--message=)(.+)/s.exec(word)?.[1]).find(Boolean);
    const [, hash, subject] = /^\[[^\]\n]{1,255} ([0-9a-f]{7,40})\] (.*)/m.exec(output) ?? [];
    return { kind: "git-commit", names: [hash, subjectOf(message, subject)] };
  },
};

/** What the command printed settles what its words leave open. */
export function readGitCommand(command: string, output?: string): GitCommand | null {
  if (!/^git\s/.test(command)) return null;
  const words = shellWords(splitShellCode(command, ["|"])[0]?.text ?? "").slice(1);
  const [name = ""] = operandsOf(words, /^-[cC]$/);
  const others = words.slice(words.indexOf(name) + 1);
  if (has(others, /^(?:-h|--help|--dry-run)$/)) return null;
  return lookUp(READERS, name)?.(others, output) ?? null;
}

function readSwitch(words: Words): GitCommand | null {
  const created = valueBehind(words, /^(?:-[bBcC]|--create)$/);
  if (created !== undefined) return { kind: "git-branch-create", names: [created] };
  // With options or further names, "git checkout" may restore files.
  const isSwitch = words.length === 1 && !words[0]?.startsWith("-");
  return isSwitch ? { kind: "git-switch", names: words } : null;
}

/** "git checkout shop" restores the folder "shop" if there is no such branch. */
function isBranch(name: string, output?: string): boolean {
  if (output?.trim()) return /^(?:Switched to|Already on) /m.test(output);
  return output === undefined ? !/^\.|\.[A-Za-z]\w*$/.test(name) : !/[./]/.test(name);
}

/**
 * A message from a variable or a file is read from git's report, or else from its here-document. With any
 * other command in it, it stays as written, so that the command shows.
 */
function subjectOf(message = "$", reported?: string): string | undefined {
  const [first = "", second] = message.trim().split("\n", 2);
  // A here-string of PowerShell begins with "@" on a line of its own.
  if (first.trimEnd() === "@") return message.includes("$(") ? second : (reported ?? second);
  if (!first.includes("$") || /`|\$\((?!cat\b)/.test(first)) return first;
  return reported ?? (first.startsWith("$(cat <<") ? second : undefined);
}

function has(words: Words, option: RegExp): boolean {
  return words.some((word) => option.test(word));
}

function valueBehind(words: Words, option: RegExp): string | undefined {
  const index = words.findIndex((word) => option.test(word));
  return index < 0 ? undefined : words[index + 1];
}

/** The words that are neither options nor the values of such options. */
function operandsOf(words: Words, optionsWithValue = /^$/): string[] {
  return words.filter(
    (word, index) => !word.startsWith("-") && !optionsWithValue.test(words[index - 1] ?? "-"),
  );
}
