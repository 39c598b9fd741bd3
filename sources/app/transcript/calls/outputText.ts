import { stringifyJson } from "@zanvo/zoda/lib/records";
import { terminalText } from "@zanvo/zoda/lib/terminalText";
import { resultTextOf } from "@zanvo/zoda/projection/turns/toolValues";

/** Indenting deeper values would multiply their size. */
const MAX_INDENTED_DEPTH = 20;

/** The result's text, or the result as JSON when it has none. */
export function outputText(result: unknown): string {
  return (terminalText(resultTextOf(result)) || asJson(result)).trimEnd();
}

/** Empty for a value that holds nothing. */
export function asJson(value: unknown): string {
  if (isDeeperThan(value, MAX_INDENTED_DEPTH)) {
    return stringifyJson(value) ?? "This value is nested too deeply to be shown.";
  }
  const text = JSON.stringify(value ?? {}, null, 2);
  return text === "{}" || value === "" ? "" : text;
}

function isDeeperThan(value: unknown, depth: number): boolean {
  if (typeof value !== "object" || value === null) return false;
  return depth === 0 || Object.values(value).some((entry) => isDeeperThan(entry, depth - 1));
}
