import { messageOf } from "./messageOf";

/**
 * Removes URLs and long tokens from a log message: either could give access to an account. A token in
 * base64url comes first, since the pattern for standard base64 would leave what follows its first "-".
 */
export function redactedText(text: string, maximum = 240): string {
  return text
    .replace(/[a-z][a-z0-9+.-]{0,20}:\/\/\S*/gi, "[url redacted]")
    .replace(/(?<![\w+/-])[\w-]{24,}(?![\w+/=-])/g, "[redacted]")
    .replace(/[a-z\d+/]{22,}(?:={1,2}(?![\w+/=]))?/gi, (run) => (isPath(run) ? run : "[redacted]"))
    .replace(/\b[\w-]{24,}\b/g, "[redacted]")
    .slice(0, maximum);
}

/**
 * Tells a file path from a key in standard base64, which is written with the same characters. A path
 * consists mostly of words and has no padding at its end; a key rarely has three lower-case letters
 * in a row.
 */
function isPath(run: string): boolean {
  const rest = run.replace(/[a-z]{3,}|\//g, "");
  return !run.endsWith("=") && rest.length < run.length / 2;
}

export function redactedFailure(failure: unknown): string {
  return redactedText(messageOf(failure));
}
