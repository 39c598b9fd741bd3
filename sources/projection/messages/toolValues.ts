/** Readers of a tool call's input and result, each of which may be a record or its JSON text. */
import { asRecord, isRecord, parseJson, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";

/** An empty record when the value is neither a record nor the JSON text of one. */
export function recordOf(value: unknown): UnknownRecord {
  return asRecord(typeof value === "string" ? parseJson(value) : value);
}

/** A call without arguments carries an empty record. */
export function namesInput(input: unknown): boolean {
  return isRecord(input) ? Object.keys(input).length > 0 : Boolean(input);
}

/** The first of the named fields that is more than whitespace, trimmed. */
export function firstFilledField(record: UnknownRecord, ...names: string[]): string | null {
  for (const name of names) {
    const text = textOf(record, name);
    if (text !== null) return text;
  }
  return null;
}

export function commandOf(input: unknown): string | null {
  return firstFilledField(recordOf(input), "command", "cmd", "script");
}

export function resultTextOf(result: unknown): string {
  if (typeof result === "string") return result;
  const record = asRecord(result);
  return [firstFilledField(record, "stdout", "output", "content"), textOf(record, "stderr")]
    .filter((part) => part !== null)
    .join("\n");
}
