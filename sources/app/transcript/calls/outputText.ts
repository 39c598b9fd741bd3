import { asRecord, lookUp, ownValue, stringifyJson } from "@zanvo/zoda/lib/records";
import { terminalText } from "@zanvo/zoda/lib/terminalText";
import { resultTextOf } from "@zanvo/zoda/projection/messages/toolValues";

/** Indenting deeper values would multiply their size. */
const MAX_INDENTED_DEPTH = 20;

const TEXT_PARTS: readonly unknown[] = ["text", "input_text", "output_text", "resource"];
const MEDIA_PARTS = {
  image: "image",
  input_image: "image",
  audio: "audio",
  document: "document",
};
const MEDIA_FIELDS = ["data", "source", "image_url"];

/** The result's text, or the result as JSON when it has none. */
export function outputText(result: unknown): string {
  const text = resultText(result);
  return (text === null ? asJson(result) : terminalText(text)).trimEnd();
}

export function resultText(result: unknown): string | null {
  return textOfParts(result) ?? (resultTextOf(result) || null);
}

/** Tools can answer with several texts, pictures and files. Null for any other result. */
function textOfParts(result: unknown): string | null {
  const { content, output } = asRecord(result);
  const parts: unknown[] = [result, content, output].find(Array.isArray) ?? [];
  const texts = parts.map(textOfPart);
  if (texts.every((text) => text === null)) return null;
  return texts.map((text, index) => text ?? asJson(parts[index])).join("\n");
}

function textOfPart(part: unknown): string | null {
  const { type } = asRecord(part);
  if (typeof type !== "string") return null;
  // Some parts hold their fields in a record that is called like their type.
  const fields = { ...asRecord(part), ...asRecord(ownValue(asRecord(part), type)) };
  if (typeof fields.text === "string" && TEXT_PARTS.includes(fields.type)) return fields.text;
  const medium = lookUp(MEDIA_PARTS, String(fields.type));
  if (medium && MEDIA_FIELDS.some((name) => name in fields)) return `(${medium})`;
  return type.startsWith("resource") && typeof fields.uri === "string" ? `(${fields.uri})` : null;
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
