/*
 * Recognises failures by their text: a broken port to the session worker, a timeout, or a local
 * runtime that is still starting or has failed. The first two checks answer yes or no, while the
 * last parses the text into a record.
 */
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { isRecord } from "@zanvo/zoda/lib/records";

/** The port to the account session worker failed, not what was asked through it. */
export function isAccountSessionTransportError(failure: unknown): boolean {
  return /Account session (?:RPC timed out|agent was disposed|port was reset)|Failed to post message|MessagePort is closed/i.test(
    messageOf(failure ?? ""),
  );
}

export function isTimeoutLikeError(failure: unknown): boolean {
  if (failure instanceof Error && ["TimeoutError", "AbortError"].includes(failure.name)) {
    return true;
  }
  return /timed out|TimeoutError|AbortError|operation was aborted|signal is aborted/i.test(
    messageOf(failure),
  );
}

/** What the computer's own runtime says of its start. */
export interface LocalRuntimeFailure {
  readonly kind: "starting" | "failed";
  readonly zoda: string;
  readonly message: string;
}

export const LOCAL_RUNTIME_STARTING_ZODA = "daemon_starting";

/** Null for any other failure. */
export function parseLocalRuntimeFailure(failure: unknown): LocalRuntimeFailure | null {
  // Trimmed first, since the patterns below are anchored to the end of the text.
  const text = textOfFailure(failure).trim();
  if (/^The local machine runtime did not become ready\. Retry this screen\.?$/.test(text)) {
    return {
      kind: "starting",
      zoda: LOCAL_RUNTIME_STARTING_ZODA,
      message: "The local machine runtime is still starting.",
    };
  }
  // "The local machine runtime stopped. [disk_full]" gives the zoda "disk_full", the message
  // without its bracket and the kind "failed".
  const code = /\[([a-z][a-z0-9_]{2,80})\]$/.exec(text);
  const zoda = code?.[1];
  if (!zoda) return null;
  const message = text.slice(0, code.index).trimEnd();
  // A bracketed code at the end of some other failure does not count.
  if (!/^The local machine runtime\b/.test(message)) return null;
  return { kind: zoda === LOCAL_RUNTIME_STARTING_ZODA ? "starting" : "failed", zoda, message };
}

function textOfFailure(failure: unknown): string {
  if (isRecord(failure) && typeof failure.message === "string") return failure.message;
  return String(failure ?? "");
}
