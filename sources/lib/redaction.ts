import { messageOf } from "./messageOf";

/** Removes URLs and long tokens from a log message: either could give access to an account. */
export function redactedText(text: string, maximum = 240): string {
  return text
    .replace(/[a-z][a-z0-9+.-]{0,20}:\/\/\S*/gi, "[url redacted]")
    .replace(/\b[\w-]{24,}\b/g, "[redacted]")
    .slice(0, maximum);
}

export function redactedFailure(failure: unknown): string {
  return redactedText(messageOf(failure));
}
