/** Recognises failures of the browser's cryptography during an unlock, and words them for log and screen. */
import { createLog } from "@zanvo/zoda/lib/log";
import { failureText } from "./agentErrors";

export const ACCOUNT_KEY_OPERATION_FAILED = "Account key operation failed";
export const KEY_OPERATION_UNLOCK_MESSAGE =
  "Zanvo Zoda could not open this account's keys on this device. Try Unlock again; if it keeps failing, restart Zanvo Zoda.";

export interface KeyOperationFailure {
  /** "unknown" when the failure does not name its step. */
  readonly step: string;
  /** The name of the Web Crypto error. */
  readonly name: string;
}

export type UnlockAttemptOutcome = "ok" | "other" | KeyOperationFailure;

type Log = (message: string, detail: string) => void;

const AREA = "auth-v3";
const ownLog = createLog(AREA);

const WORKER_FAILURE = new RegExp(
  `^${ACCOUNT_KEY_OPERATION_FAILED} at ([a-z0-9-]{1,40}) \\(([A-Za-z]{1,40}):`,
);

const CRYPTO_ERROR_NAMES = [
  "OperationError",
  "DataError",
  "NotSupportedError",
  "InvalidAccessError",
  "InvalidStateError",
  "QuotaExceededError",
];

/** An error loses its name on the way through a port, but keeps the browser's standard message. */
const STANDARD_MESSAGES: readonly (readonly [message: RegExp, name: string])[] = [
  [/^The operation failed for an operation-specific reason\.?$/i, "OperationError"],
  [/^Data provided to an operation does not meet requirements\.?$/i, "DataError"],
  [/^The operation is not supported\.?$/i, "NotSupportedError"],
  [
    /^A parameter or an operation is not supported by the underlying object\.?$/i,
    "NotSupportedError",
  ],
  [/^The object is in an invalid state\.?$/i, "InvalidStateError"],
  [/^The quota has been exceeded\.?$/i, "QuotaExceededError"],
  [/^Unable to (?:import|create|derive|sign|verify|export)\b.*key/is, "Error"],
];

export function describeKeyOperationFailure(failure: unknown): KeyOperationFailure | null {
  const text = failureText(failure);
  const [, step, reportedName] = WORKER_FAILURE.exec(text) ?? [];
  if (step && reportedName) return { step, name: reportedName };
  const name =
    CRYPTO_ERROR_NAMES.find((known) => known === errorName(failure)) ??
    STANDARD_MESSAGES.find(([message]) => message.test(text))?.[1];
  return name ? { step: "unknown", name } : null;
}

export function isKeyOperationFailure(failure: unknown): boolean {
  return describeKeyOperationFailure(failure) !== null;
}

/** For example "attempt1:import-seed:DataError;attempt2:ok". */
export function formatUnlockAttempts(outcomes: readonly UnlockAttemptOutcome[]): string {
  return outcomes
    .map((outcome, index) => {
      const result =
        typeof outcome === "string" ? outcome : `${token(outcome.step)}:${token(outcome.name)}`;
      return `attempt${index + 1}:${result}`;
    })
    .join(";");
}

export function logKeyOperationFailure(failure: unknown, attempt: number, log?: Log): void {
  write(
    log,
    `Unlock attempt ${attempt} failed in a key operation; retrying with a fresh session worker.`,
    failureText(failure),
  );
}

/** The browser's own crypto message goes to the log, never to the screen. */
export function readableUnlockFailure(failure: unknown, log?: Log): string {
  const text = failureText(failure);
  if (!isKeyOperationFailure(failure)) return text;
  const name = errorName(failure);
  const addsName = name !== "" && name !== "Error" && !text.includes(name);
  write(log, "Unlock failed in a key operation.", addsName ? `${name}: ${text}` : text);
  return KEY_OPERATION_UNLOCK_MESSAGE;
}

/** The client's own log adds the area itself. */
function write(log: Log | undefined, message: string, detail: string): void {
  if (log) log(`[${AREA}] ${message}`, detail);
  else ownLog.error(message, detail);
}

function errorName(failure: unknown): string {
  return failure instanceof Error ? failure.name : "";
}

function token(text: string): string {
  return text.replace(/[^A-Za-z0-9-]/g, "").slice(0, 40) || "unknown";
}
