/** Writes a tool's input as named texts, in which a line break is one and not "\n" in a line of JSON. */
import { isRecord, parseJson, stringifyJson } from "@zanvo/zoda/lib/records";
import { asJson } from "./outputText";

/** Each field takes several views, so an input of more fields is one text. */
const MAX_FIELDS = 100;
const MAX_DEPTH = 5;
const LONGEST_LINE = 60;

export const COMMAND_FIELDS = ["command", "cmd", "script"];
/** Also the name of an element, if the field is a list. */
const COMMAND_NAME = new RegExp(`(?:^|\\.)(?:${COMMAND_FIELDS.join("|")})(?:\\.\\d+)?$`);

export interface InputField {
  /** Empty for an input that is not a record. */
  readonly name: string;
  /** Null for a value that is nested too deeply to be written. */
  readonly text: string | null;
  /** A shell runs each line of the text. */
  readonly isCommand: boolean;
}

/** An input can also arrive as the JSON text of a record. */
export function inputFields(input: unknown): InputField[] {
  const parsed = typeof input === "string" ? parseJson(input) : input;
  const fields = isRecord(parsed)
    ? Object.entries(parsed).flatMap(([name, value]) => fieldsOf(name, value, 1))
    : fieldsOf("", input ?? "", 1);
  return fields.length > MAX_FIELDS ? [fieldOf("", parsed)] : fields;
}

function fieldsOf(name: string, value: unknown, depth: number): InputField[] {
  const field = fieldOf(name, value);
  const members = typeof value === "object" && value !== null ? Object.entries(value) : [];
  // A short list reads best as JSON, unless a line break would be written as "\n" in it.
  const isSplit = isRecord(value) || field.text?.includes("\\n");
  if (!isSplit || members.length === 0 || depth === MAX_DEPTH) return [field];
  return members.flatMap(([key, member]) =>
    fieldsOf(name ? `${name}.${key}` : key, member, depth + 1),
  );
}

export function namesCommand(fieldName: string): boolean {
  return COMMAND_NAME.test(fieldName);
}

function fieldOf(name: string, value: unknown): InputField {
  if (typeof value === "string")
    return { name, text: value || '""', isCommand: namesCommand(name) };
  const line = stringifyJson(value) ?? null;
  const isLong = line !== null && line.length > LONGEST_LINE;
  return { name, text: isLong ? asJson(value) : line, isCommand: false };
}
