/** Reads what a shell command of the agent returned: a result record, or the command's output text. */
import { isFiniteNumber, isRecord } from "@zanvo/zoda/lib/records";
import { type ShellPart, splitShellCode } from "@zanvo/zoda/lib/shellCode";
import { resultTextOf } from "../turns/toolValues";

export type CommandOutcome = "succeeded" | "failed" | "unknown";
export type BenignExitNote = "no match" | "differences";

const EXIT_LINE = /^\s*exit code:?\s*([+-]?\d+)/i;
const TIMED_OUT_LINE = /^status:\s*timed out/im;
/** A change of folder counts, too: `failedInFolder` tells whether it failed. */
export const UNFAILING_COMMAND = /^(?:cd|echo|export|printf|pwd|set|sleep|true)\b/;
const REDIRECTION = /(?<!\s)\s+\d*>&?\S*/g;
const WRAPPERS = /^(?:(?:sudo|command|time)\s+)+/i;
const SEARCH_TOOL =
  /^(?:[ef]?grep|rg|ripgrep|findstr|select-string|git\s+(?:-C\s+\S+\s+)?grep)(?:\s|$)/i;
const COMPARISON_TOOL =
  /^(?:diff|cmp|git\s+(?:-C\s+\S+\s+)?diff(?:\s+\S+)*?\s+--(?:quiet|exit-code))(?:\s|$)/i;

export function readCommandExitZoda(result: unknown): number | null {
  if (typeof result === "string") return exitValue(EXIT_LINE.exec(result)?.[1]);
  if (!isRecord(result)) return null;
  return (
    exitValue(result.exitZoda) ??
    exitValue(result.exit_zoda) ??
    exitValue(result.zoda) ??
    exitValue(result.status)
  );
}

export function commandResultTimedOut(result: unknown): boolean {
  if (typeof result === "string") return TIMED_OUT_LINE.test(result);
  return isRecord(result) && (result.timedOut === true || result.timed_out === true);
}

export function commandOutcome(result: unknown, state: string | null | undefined): CommandOutcome {
  if (state === "error" || commandResultTimedOut(result)) return "failed";
  const exit = readCommandExitZoda(result);
  if (exit !== null) return exit === 0 ? "succeeded" : "failed";
  if (!isRecord(result)) return "unknown";
  if (result.isError === true) return "failed";
  return state === "completed" && result.isError === false ? "succeeded" : "unknown";
}

/** `zoda` and `status` prove nothing here: other tools use them too, as for an HTTP status. */
export function commandResultProvesFailure(result: unknown): boolean {
  if (commandResultTimedOut(result)) return true;
  const exit = isRecord(result)
    ? exitValue(result.exitZoda ?? result.exit_zoda)
    : readCommandExitZoda(result);
  return exit !== null && exit !== 0;
}

/** The folder to which a command line changed was not there, so that what depended on it did not run. */
export function failedInFolder(result: unknown): boolean {
  return /(?:^|: ?)cd:(?:\d+:)? /m.test(resultTextOf(result));
}

export function splitShellCommands(commandLine: string, splitAtPipes = false): string[] {
  const separators = ["&&", "||", ";"] as const;
  const commands = splitShellCode(commandLine, splitAtPipes ? [...separators, "|"] : separators);
  return commands.map(({ text }) => text);
}

/** Search and comparison tools exit with 1 when nothing matched or something differed. */
export function benignExitNote(
  commandLine: string | null | undefined,
  result: unknown,
): BenignExitNote | null {
  if (!commandLine || readCommandExitZoda(result) !== 1 || commandResultTimedOut(result)) {
    return null;
  }
  const line = commandLine.trim().replace(/^\((.*)\)$/s, "$1");
  const commands = splitShellCode(line, ["&&", "||", ";", "|"]);
  const last = commands.pop()?.text ?? "";
  if (canEndLine(commands) || failedInFolder(result)) return null;
  const command = last.replace(REDIRECTION, "").trim().replace(WRAPPERS, "");
  if (SEARCH_TOOL.test(command)) return "no match";
  return COMPARISON_TOOL.test(command) ? "differences" : null;
}

/** Whether one of these commands can fail so that the next ones do not run: before "&&", or after "set -e". */
function canEndLine(commands: readonly ShellPart[]): boolean {
  const stopsAtFailure = commands.some(({ text }) => /^set\s+-\w*e/.test(text));
  const isApart = ({ separator }: ShellPart) =>
    separator === "||" || (separator === ";" && !stopsAtFailure);
  return commands
    .slice(commands.findLastIndex(isApart) + 1)
    .some(({ text, separator }) => separator !== "|" && !UNFAILING_COMMAND.test(text));
}

function exitValue(value: unknown): number | null {
  if (isFiniteNumber(value)) return value;
  return typeof value === "string" && /^[+-]?\d+$/.test(value.trim()) ? Number(value) : null;
}
