import { messageOf } from "./messageOf";

/** A text for the log without addresses and long tokens: either can let somebody into an account. */
export function redactedText(text: string, maximum = 240): string {
  return text
    .replace(/[a-z][a-z0-9+.-]{0,20}:\/\/\S*/gi, "[url redacted]")
    .replace(/\b[\w-]{24,}\b/g, "[redacted]")
    .slice(0, maximum);
}

export function redactedFailure(failure: unknown): string {
  return redactedText(messageOf(failure));
}
