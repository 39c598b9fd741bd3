/** Reads what a shell command of the agent returned: a result record, or the command's output text. */
import { isFiniteNumber, isRecord } from "@zanvo/zoda/lib/records";
import { type ShellPart, splitShellCode } from "@zanvo/zoda/lib/shellCode";
import { resultTextOf } from "./toolValues";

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
/** They exit with 128 when they fail, and with 1 only if they are to compare. */
const GIT_REPORT =
  /^git\s+(?:(?:-C\s+\S+|--no-pager)\s+)*(?:diff|log|show|status)(?:\s|$)(?!.*--(?:quiet|exit-code|no-index))/s;
/** They say why they have failed, under their names. But "find -exec make {} +" fails like make. */
const OUTSPOKEN_TOOL =
  /^(cat|cp|find|head|ls|mkdir|mv|rm|sed|sort|tail|touch|wc)(?:\s|$)(?!.*\s\+(?:\s|$))/s;
/** As in "cat: a: No such file or directory". */
const SPEAKER = /\b[a-z]+(?=: )/g;
/** What a tool says goes into a file, or the shell could not open the tool's input. */
const FILE_REDIRECTION = /^(?:\d*[<>](?!&)|&>)/;
/** Of zsh, which does not start a command if no file matches its pattern. */
const NOT_STARTED = /\bno matches found: /;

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
  const line = commandLine
    .trim()
    .replace(/^\((.*)\)$/s, "$1")
    // "make || exit 1; grep x" ends at a failure like "make && grep x".
    .replace(/\|\|\s*exit(?:\s+\d+)?[^\S\n]*[;\n]/g, "&& ");
  const commands = splitShellCode(line, ["&&", "||", ";", "|"]);
  const note = exitNoteOf(commands.pop()?.text ?? "");
  if (note === null || failedInFolder(result)) return null;
  const output = resultTextOf(result);
  if (NOT_STARTED.test(output)) return null;
  const speakers = new Set<string>(output.match(SPEAKER));
  const cannotEndLine = ({ text }: ShellPart) =>
    UNFAILING_COMMAND.test(text) || exitNoteOf(text) === note || hasWorked(text, speakers);
  return requiredCommands(commands).every(cannotEndLine) ? note : null;
}

function exitNoteOf(text: string): BenignExitNote | null {
  const command = text.replace(REDIRECTION, "").trim().replace(WRAPPERS, "");
  if (SEARCH_TOOL.test(command)) return "no match";
  return COMPARISON_TOOL.test(command) ? "differences" : null;
}

/** Those without whose success the next ones do not run: before "&&", or after "set -e". */
function requiredCommands(commands: readonly ShellPart[]): ShellPart[] {
  const has = (command: RegExp) => commands.some(({ text }) => command.test(text));
  const stopsAtFailure = has(/^set\s+-\w*e/);
  const failsInPipe = has(/^set\s.*\bpipefail\b/);
  const isApart = ({ separator }: ShellPart) =>
    separator === "||" || (separator === ";" && !stopsAtFailure);
  const lastPipe = commands.findLastIndex(({ separator }) => separator !== "|") + 1;
  return commands
    .slice(commands.findLastIndex(isApart) + 1, lastPipe)
    .filter(({ separator }) => separator !== "|" || failsInPipe);
}

/** Whether a command of a line that exited with 1 cannot be the one that failed. */
function hasWorked(command: string, speakers: ReadonlySet<string>): boolean {
  if (GIT_REPORT.test(command)) return true;
  const [, tool] = OUTSPOKEN_TOOL.exec(command) ?? [];
  if (!tool || speakers.has(tool)) return false;
  return !splitShellCode(command, [" "]).some(({ text }) => FILE_REDIRECTION.test(text));
}

function exitValue(value: unknown): number | null {
  if (isFiniteNumber(value)) return value;
  return typeof value === "string" && /^[+-]?\d+$/.test(value.trim()) ? Number(value) : null;
}
