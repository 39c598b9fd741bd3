/** Recognises the shell commands that get a transcript row of their own: git, tests, builds and `zndt`. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { splitShellCommands } from "../messages/commandOutcome";
import { type GitCommandKind, readGitCommand } from "./gitCommands";

const ZNDT_COMMANDS = {
  lease: "slot-lease",
  release: "slot-release",
  start: "dev-start",
  stop: "dev-stop",
} as const;

export type NotableCommandKind =
  GitCommandKind | (typeof ZNDT_COMMANDS)[keyof typeof ZNDT_COMMANDS] | "test" | "build";

/** A substitution in a value is a command of its own. */
const LEADING_ASSIGNMENTS =
  /^(?:[A-Za-z_]\w*=(?:"(?:[^"`$]|\$(?!\())*"|'[^']*'|[^\s"'`$]|\$(?!\())*\s+)+/;
// The arguments start at a non-blank, or a long run of blanks would take quadratic time.
const ZNDT_CALL = /^(?:python3?\s+)?(?:\S*\/)?zndt(?:\.py|\.cmd)?(?:\s+(\S.*)?)?$/;
const ZNDT_OPTION_WITH_VALUE = /^--?(?:lane|owner|host)$/;
const RUNNER_PREFIX = /^(?:npx(?:\s+--?\w[\w-]*)*|pnpm\s+exec|yarn\s+exec|bunx|python3?\s+-m)\s+/;
const TEST_COMMAND =
  /^(?:vitest|jest|pytest|mocha|playwright\s+test|dotnet\s+test|cargo\s+test|go\s+test|(?:yarn|npm|pnpm)\s+(?:run\s+)?test)\b/;
const BUILD_COMMAND =
  /^(?:dotnet\s+build|cargo\s+build|tsc|(?:yarn|npm|pnpm)\s+(?:run\s+)?build|vite\s+build|webpack|msbuild)\b/;
/** "tsc --version" builds nothing. */
const ONLY_TELLS = /\s--(?:help|init|version)(?:\s|$)/;

/** The commands of a command line, without variable assignments and changes of directory. */
export function simpleCommands(commandLine: string): string[] {
  return splitShellCommands(commandLine)
    .map((command) => command.replace(LEADING_ASSIGNMENTS, ""))
    .filter((command) => !/^cd\s/.test(command));
}

export function commandNotableKind(commandLine?: string | null): NotableCommandKind | null {
  for (const command of simpleCommands(commandLine ?? "")) {
    const kind = simpleCommandKind(command);
    if (kind) return kind;
  }
  return null;
}

export function simpleCommandKind(command: string): NotableCommandKind | null {
  return (
    readGitCommand(command)?.kind ??
    lookUp(ZNDT_COMMANDS, parseZndt(command)?.sub ?? "") ??
    testOrBuildKind(command)
  );
}

export function testOrBuildKind(command: string): "test" | "build" | null {
  const call = parseZndt(command);
  const subject = (call ? (call.inner ?? "") : command).replace(RUNNER_PREFIX, "");
  if (ONLY_TELLS.test(subject)) return null;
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
