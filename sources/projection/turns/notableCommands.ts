/** Recognises the shell commands that get a transcript row of their own: git, tests, builds and `zndt`. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { splitShellCommands } from "../messages/commandOutcome";

const GIT_COMMANDS = [
  ["git-push", /^git\s+push\b/],
  ["git-merge", /^git\s+merge\b/],
  ["git-worktree", /^git\s+worktree\s+add\b/],
  ["git-branch-create", /^git\s+(?:switch\s+-c|checkout\s+-b)\b/],
  ["git-branch-delete", /^git\s+branch\s+(?:-d|-D|--delete)\b/],
  ["git-switch", /^git\s+(?:switch|checkout)\s+[^-]/],
  ["git-commit", /^git\s+commit\b/],
] as const;

const ZNDT_COMMANDS = {
  lease: "slot-lease",
  release: "slot-release",
  start: "dev-start",
  stop: "dev-stop",
} as const;

export type NotableCommandKind =
  | (typeof GIT_COMMANDS)[number][0]
  | (typeof ZNDT_COMMANDS)[keyof typeof ZNDT_COMMANDS]
  | "test"
  | "build";

const LEADING_ASSIGNMENTS = /^(?:[A-Za-z_][A-Za-z0-9_]*=\S+\s+)+/;
// The arguments start at a non-blank, or a long run of blanks would take quadratic time.
const ZNDT_CALL = /^(?:python3?\s+)?(?:\S*\/)?zndt(?:\.py|\.cmd)?(?:\s+(\S.*)?)?$/;
const ZNDT_OPTION_WITH_VALUE = /^--?(?:lane|owner|host)$/;
const RUNNER_PREFIX = /^(?:npx(?:\s+--?\w[\w-]*)*|pnpm\s+exec|yarn\s+exec|bunx|python3?\s+-m)\s+/;
const TEST_COMMAND =
  /^(?:vitest|jest|pytest|mocha|playwright\s+test|dotnet\s+test|cargo\s+test|go\s+test|(?:yarn|npm|pnpm)\s+(?:run\s+)?test)\b/;
const BUILD_COMMAND =
  /^(?:dotnet\s+build|cargo\s+build|tsc|(?:yarn|npm|pnpm)\s+(?:run\s+)?build|vite\s+build|webpack|msbuild)\b/;

/** The commands of a command line, without variable assignments and changes of directory. */
export function simpleCommands(commandLine: string): string[] {
  return splitShellCommands(commandLine)
    .map((command) => command.replace(LEADING_ASSIGNMENTS, ""))
    .filter((command) => !/^cd\s/.test(command));
}

export function commandNotableKind(commandLine?: string | null): NotableCommandKind | null {
  for (const command of simpleCommands(commandLine ?? "")) {
    const kind =
      GIT_COMMANDS.find(([, pattern]) => pattern.test(command))?.[0] ??
      lookUp(ZNDT_COMMANDS, parseZndt(command)?.sub ?? "") ??
      testOrBuildKind(command);
    if (kind) return kind;
  }
  return null;
}

export function testOrBuildKind(command: string): "test" | "build" | null {
  const call = parseZndt(command);
  const subject = (call ? (call.inner ?? "") : command).replace(RUNNER_PREFIX, "");
  if (TEST_COMMAND.test(subject)) return "test";
  return BUILD_COMMAND.test(subject) ? "build" : null;
}

/** A call of the developer tool: its sub-command, and the command that "exec" runs. */
export function parseZndt(command: string): { sub: string | null; inner: string | null } | null {
  const call = ZNDT_CALL.exec(command);
  if (!call) return null;
  const words = call[1]?.match(/\S+/g) ?? [];
  let index = 0;
  while (words[index]?.startsWith("-")) {
    index += ZNDT_OPTION_WITH_VALUE.test(words[index] ?? "") ? 2 : 1;
  }
  const sub = words[index] ?? null;
  const separator = sub === "exec" ? words.findIndex((w, at) => at > index && w === "--") : -1;
  return { sub, inner: separator < 0 ? null : words.slice(separator + 1).join(" ") };
}
