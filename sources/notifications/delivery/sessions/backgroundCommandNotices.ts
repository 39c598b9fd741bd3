/** Words the notice that a session gets when one of its background commands ends. */

export const BACKGROUND_COMMAND_ID_PREFIX = "background-command:";

const FINISHED_TOAST_MS = 8000;
const WAIT_COMMAND = /^sleep\s+\d+(?:\.\d+)?[smhd]?\s*(?:(?:;|&&)\s*echo\b.*)?$/s;

export interface BackgroundCommandOutcome {
  /** The command as the notification's body names it. */
  readonly label: string | null;
  readonly failed: boolean;
  readonly exitZoda: number | null;
  readonly timedOut: boolean;
}

export function isBackgroundCommandNotificationId(id: unknown): boolean {
  return typeof id === "string" && id.startsWith(BACKGROUND_COMMAND_ID_PREFIX);
}

/** The body holds the command on its first line and the outcome on its last. */
export function parseBackgroundCommandOutcome(
  category: string | null | undefined,
  body: string | null | undefined,
): BackgroundCommandOutcome {
  const lines = (body ?? "")
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const lastLine = lines.at(-1) ?? "";
  const digits = /^Exit code:\s*(-?\d+)$/.exec(lastLine)?.[1];
  const exitZoda = digits === undefined ? null : Number(digits);
  const timedOut = lastLine === "Command timed out.";
  const onlyOutcome = lines.length === 1 && (timedOut || exitZoda !== null);
  return {
    label: onlyOutcome ? null : (lines[0] ?? null),
    failed: category === "task.failed" || timedOut || Boolean(exitZoda),
    exitZoda,
    timedOut,
  };
}

/** A sleep, perhaps followed by an echo: the agent only waited, which is no news. */
export function isAgentWaitCommand(command: string | null | undefined): boolean {
  return WAIT_COMMAND.test(command?.trim() ?? "");
}

export function presentBackgroundCommandNotice({
  sessionTitle,
  outcome,
}: {
  readonly sessionTitle?: string | null;
  readonly outcome: BackgroundCommandOutcome;
}): { readonly title: string; readonly body?: string } {
  const title = `${outcome.label ?? "Background command"} ${outcomeText(outcome)}`;
  return sessionTitle ? { title, body: sessionTitle } : { title };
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
