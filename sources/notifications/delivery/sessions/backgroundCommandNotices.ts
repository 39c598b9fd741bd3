/** Words the notice that a session gets when one of its background commands ends. */
import { capitalized } from "@zanvo/zoda/lib/text";
import { splitShellCommands } from "@zanvo/zoda/projection/messages/commandOutcome";
import { withoutPreparation } from "@zanvo/zoda/projection/turns/mainCommand";
import { SENSITIVE_VALUE_MASK } from "@zanvo/zoda/projection/turns/previewText";
import { containsSensitiveValue } from "@zanvo/zoda/projection/turns/sensitiveValues";

export const BACKGROUND_COMMAND_ID_PREFIX = "background-command:";

const FINISHED_TOAST_MS = 8000;
const WAIT = /^sleep\s+\d+(?:\.\d+)?[smhd]?$/;
/** A single "&" starts a second command, but not in "2>&1". */
const MESSAGE = /^echo\b(?!.*[^>]&)/;
const PREPARATION = /^(?:cd|set)\s/;
/** What shells print below a command: "Terminated", or "bash: line 1: 4711 Killed    sleep 300". */
const END_BY_SIGNAL = /^(?:\S+: (?:line \d+: +\d+ )?)?(?:killed|terminated)\b/i;
/** The end of a longer command can be cut off. */
const MAX_WHOLE_LABEL = 24;

export interface BackgroundCommandOutcome {
  /** Null when the body names no command. */
  readonly label: string | null;
  readonly failed: boolean;
  readonly exitZoda: number | null;
  readonly timedOut: boolean;
}

export function isBackgroundCommandNotificationId(id: unknown): boolean {
  return typeof id === "string" && id.startsWith(BACKGROUND_COMMAND_ID_PREFIX);
}

/** The label is the body's first line. */
export function parseBackgroundCommandOutcome(
  category: string | null | undefined,
  body: string | null | undefined,
): BackgroundCommandOutcome {
  const { lines, ...outcome } = readBody(category, body);
  return { label: lines[0] ?? null, ...outcome };
}

/** The label is the part of the command that does the work, without the folder in which it runs. */
export function readBackgroundCommand(
  category: string | null | undefined,
  body: string | null | undefined,
): BackgroundCommandOutcome {
  const { lines, ...outcome } = readBody(category, body);
  return { label: mainCommandOf(lines), ...outcome };
}

/** The body begins with the command and holds the outcome on its last line. */
function readBody(category: string | null | undefined, body: string | null | undefined) {
  const lines = (body ?? "")
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const lastLine = lines.at(-1) ?? "";
  const digits = /^Exit code:\s*(-?\d+)$/.exec(lastLine)?.[1];
  const exitZoda = digits === undefined ? null : Number(digits);
  const timedOut = lastLine === "Command timed out.";
  if (timedOut || exitZoda !== null) lines.pop();
  return {
    lines,
    failed: category === "task.failed" || timedOut || Boolean(exitZoda),
    exitZoda,
    timedOut,
  };
}

/** A sleep, perhaps followed by an echo: the agent only waited, which is no news. */
export function isAgentWaitCommand(command: string | null | undefined): boolean {
  const parts = splitShellCommands(command ?? "", true);
  return WAIT.test(parts[0] ?? "") && parts.every((part) => WAIT.test(part) || MESSAGE.test(part));
}

export function presentBackgroundCommandNotice({
  sessionTitle,
  outcome,
}: {
  readonly sessionTitle?: string | null;
  readonly outcome: BackgroundCommandOutcome;
}): { readonly title: string; readonly body?: string } {
  const title = titleOf(outcome);
  return sessionTitle ? { title, body: sessionTitle } : { title };
}

function titleOf(outcome: BackgroundCommandOutcome): string {
  const { label, failed } = outcome;
  const said = outcomeText(outcome);
  if (!label || !failed) return `${label ?? "Background command"} ${said}`;
  const command = withoutSecret(label);
  return label.length > MAX_WHOLE_LABEL ? `${capitalized(said)}: ${command}` : `${command} ${said}`;
}

/** A phone that finds a secret in a title hides all of it, and so would hide the failure. */
function withoutSecret(label: string): string {
  return containsSensitiveValue(label) ? SENSITIVE_VALUE_MASK : label;
}

/** Null: the toast stays until it is dismissed. */
export function backgroundCommandToastDurationMs(failed: boolean): number | null {
  return failed ? null : FINISHED_TOAST_MS;
}

function outcomeText({ failed, exitZoda, timedOut }: BackgroundCommandOutcome): string {
  if (timedOut) return "timed out";
  if (!failed) return "finished";
  return exitZoda === null ? "failed" : `failed (exit ${exitZoda})`;
}

/** The first line that does more than prepare or wait; further lines may be output. */
function mainCommandOf(lines: readonly string[]): string | null {
  const isPreparation = (part: string) => PREPARATION.test(part) || WAIT.test(part);
  const isMain = (line: string) =>
    !END_BY_SIGNAL.test(line) && !splitShellCommands(line).every(isPreparation);
  const line = lines.find(isMain) ?? lines[0];
  return line === undefined ? null : withoutPreparation(line.replace(/^\(([^()]*)\)$/, "$1"));
}
