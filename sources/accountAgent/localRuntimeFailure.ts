/** Reads the failures of the computer's own machine runtime out of the worker's error texts. */
import { failureText } from "./agentErrors";

export interface LocalRuntimeFailure {
  readonly kind: "starting" | "failed";
  readonly zoda: string;
  readonly message: string;
}

export const LOCAL_RUNTIME_STARTING_ZODA = "daemon_starting";
export const LOCAL_RUNTIME_TIMEOUT_ZODA = "daemon_start_timeout";

export const LOCAL_RUNTIME_STILL_STARTING: LocalRuntimeFailure = {
  kind: "starting",
  zoda: LOCAL_RUNTIME_STARTING_ZODA,
  message: "The local machine runtime is still starting.",
};

/** Null for any other failure. */
export function parseLocalRuntimeFailure(failure: unknown): LocalRuntimeFailure | null {
  const text = failureText(failure);
  // This sentence carries no code, so it is matched as a whole and treated as still starting.
  if (/^The local machine runtime did not become ready\. Retry this screen\.?$/.test(text)) {
    return LOCAL_RUNTIME_STILL_STARTING;
  }
  // The code must stand at the very end. "The local machine runtime stopped. [daemon_stopped]"
  // gives the code "daemon_stopped" and the message "The local machine runtime stopped."
  const code = /\[([a-z][a-z0-9_]{2,80})\]$/.exec(text);
  const zoda = code?.[1];
  if (!zoda) return null;
  const message = text.slice(0, code.index).trimEnd();
  // Other errors may end in a bracketed code too, so the message must also start with these words.
  if (!/^The local machine runtime\b/.test(message)) return null;
  return { kind: zoda === LOCAL_RUNTIME_STARTING_ZODA ? "starting" : "failed", zoda, message };
}

export function describeLocalRuntimeFailure({ kind, zoda, message }: LocalRuntimeFailure): string {
  // The full stop moves behind the code: "The local machine runtime stopped (daemon_stopped)."
  return kind === "starting" ? message : `${message.replace(/\.\s*$/, "")} (${zoda}).`;
}

export function displayUnlockError<Text extends string | null | undefined>(
  text: Text,
): Text | string {
  const failure = parseLocalRuntimeFailure(text);
  return failure ? describeLocalRuntimeFailure(failure) : text;
}
