/** Spells out the characters that reorder text, so that a request reads in the order in which it runs. */
import { isRecord, parseJson } from "@zanvo/zoda/lib/records";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";

const REORDERING_CHARACTERS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g;
/** Bounds the recursion; commands, paths and edits lie within the first three levels. */
const MAX_DEPTH = 100;

export function spellOutReordering(text: string): string {
  return text.replace(REORDERING_CHARACTERS, (character) => {
    const code = character.charCodeAt(0).toString(16).toUpperCase();
    return `<U+${code.padStart(4, "0")}>`;
  });
}

/** The copy is for display only. */
export function spellOutReorderingInCall(tool: StoreToolCall): StoreToolCall {
  // The views also accept an input as JSON text, where such a character may be escaped.
  const parsed = typeof tool.input === "string" ? parseJson(tool.input) : undefined;
  const input = spellOutReorderingIn(isRecord(parsed) ? parsed : tool.input, 0);
  return { ...tool, name: spellOutReordering(tool.name), input };
}

function spellOutReorderingIn(value: unknown, depth: number): unknown {
  if (typeof value === "string") return spellOutReordering(value);
  if (depth === MAX_DEPTH) return value;
  const inner = (member: unknown) => spellOutReorderingIn(member, depth + 1);
  if (Array.isArray(value)) return value.map(inner);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [spellOutReordering(key), inner(member)]),
  );
}
