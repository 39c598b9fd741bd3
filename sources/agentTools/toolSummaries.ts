/** One-line forms of a tool call's input and result. Malformed values give null. */
import { asRecord, isFilledText, lookUp, stringifyJson, textOf } from "@zanvo/zoda/lib/records";
import { cutText } from "@zanvo/zoda/lib/text";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";

/** Tools whose result is a list: what its lines are called, and how much of the first is shown. */
const LISTINGS: Readonly<Record<string, { readonly unit: string; readonly width: number }>> = {
  znv_ls: { unit: "entries", width: 80 },
  znv_grep: { unit: "matches", width: 100 },
  znv_glob: { unit: "files", width: 100 },
};
const FIRST_LINE_WIDTH = 100;
const ONLY_LINE_WIDTH = 140;

export function formatAgentToolInputSummary(input: unknown): string | null {
  const fields = asRecord(input);
  const command = textOf(fields, "command");
  if (command) return command;
  const pattern = textOf(fields, "pattern");
  if (!pattern) return textOf(fields, "path") ?? textOf(fields, "query") ?? textOf(fields, "url");

  const parts = [pattern];
  if (typeof fields.glob === "string" && fields.glob) parts.push(`(${fields.glob})`);
  if (typeof fields.path === "string" && fields.path) parts.push(`in ${fields.path}`);
  return parts.join("  ");
}

export function formatAgentToolMinimalResultPreview(
  toolName: string,
  result: unknown,
): string | null {
  if (result === undefined || result === null) return null;
  const lines = asText(result).trim().split(/\r?\n/).filter(Boolean);
  const [first] = lines;
  if (first === undefined) return null;
  const listing = lookUp(LISTINGS, toolName);
  if (lines.length === 1) return shorten(first, listing?.width ?? ONLY_LINE_WIDTH);
  const preview = shorten(first, listing?.width ?? FIRST_LINE_WIDTH);
  return `${lines.length} ${listing?.unit ?? "lines"} · ${preview}`;
}

/** The text to show when a one-line disclosure is opened. */
export function getAgentMinimalExpandableBody({
  input,
  state,
  result,
}: Pick<StoreToolCall, "input" | "state" | "result">): string | null {
  const { content } = asRecord(input);
  if (isFilledText(content)) return content;
  return state === "completed" && isFilledText(result) ? result : null;
}

function asText(value: unknown): string {
  if (typeof value === "string") return value;
  // `String` would recurse into a list that was too deep for JSON.
  return stringifyJson(value) ?? (typeof value === "object" ? "[object Object]" : String(value));
}

function shorten(text: string, width: number): string {
  return text.length <= width ? text : `${cutText(text, width)}…`;
}
