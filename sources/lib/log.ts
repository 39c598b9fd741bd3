import { redactedFailure, redactedText } from "./redaction";

export interface Log {
  warn(message: string, cause?: unknown): void;
  error(message: string, cause?: unknown): void;
}

/** Console output under the prefix "[area]", with URLs and long tokens redacted. */
export function createLog(area: string): Log {
  const write = (level: "warn" | "error") => (message: string, cause?: unknown) => {
    const details = cause === undefined ? [] : [redactedFailure(cause)];
    console[level](`[${area}] ${redactedText(message)}`, ...details);
  };
  return { warn: write("warn"), error: write("error") };
}
