import { redactedFailure, redactedText } from "./redaction";

export interface Log {
  info(message: string): void;
  warn(message: string, cause?: unknown): void;
  error(message: string, cause?: unknown): void;
}

/** Console output under the prefix "[area]", with URLs and long tokens redacted. */
export function createLog(area: string): Log {
  const write = (level: keyof Log) => (message: string, cause?: unknown) => {
    const details = cause === undefined ? [] : [redactedFailure(cause)];
    console[level](`[${area}] ${redactedText(message)}`, ...details);
  };
  return { info: write("info"), warn: write("warn"), error: write("error") };
}
