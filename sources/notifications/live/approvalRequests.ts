/** Describes a permission request in one line, and fingerprints its content. */
import {
  asRecord,
  isFilledText,
  isRecord,
  nullableString,
  ownValue,
} from "@zanvo/zoda/lib/records";
import { containsSensitiveValue } from "@zanvo/zoda/projection/turns/sensitiveValues";
import { cleanApprovalText } from "./liveText";

const VERBS: readonly (readonly [RegExp, string])[] = [
  [/^(?:bash|shell|zsh|powershell|pwsh|command|exec|run[_-]?command|terminal)/i, "Run command"],
  [
    /^(?:write|create|edit|multi[_-]?edit|str[_-]?replace|apply[_-]?patch|patch|notebook[_-]?edit)/i,
    "Change file",
  ],
  [/^(?:delete|remove)/i, "Delete"],
  // These titles sound harmless, so the patterns match whole names: "search_replace" is no search.
  [/^(?:read|view)(?:[_-]?files?)?$/i, "Read file"],
  [
    /^(?:web[_-]?fetch|fetch|browse|browser[_-]?open|navigate)(?:[_-]?(?:url|page))?$/i,
    "Open web page",
  ],
  [/^(?:web[_-]?search|search|grep|glob)(?:[_-]?(?:files?|web))?$/i, "Search"],
];

const TARGET_KEYS = [
  "command",
  "cmd",
  "script",
  "file_path",
  "filePath",
  "path",
  "filename",
  "url",
  "pattern",
  "query",
  "prompt",
];

/** Finished text, or a value that is still to be written. */
type Piece = string | { readonly value: unknown };

/**
 * Null unless the line shows all that an approval covers. The path of a file change may stand for an
 * input that is too long to be shown.
 */
export function summarizeApprovalRequest(request: unknown, changedFile?: string): string | null {
  const fields = asRecord(request);
  // Our own agent's tools carry this prefix, which means nothing to a person.
  const tool = nullableString(fields.tool)?.trim().replace(/^znv_/, "");
  const target = (wholeTarget(fields.arguments) ?? changedFile)?.trim();
  if (!tool || target === undefined) return null;
  const verb = VERBS.find(([pattern]) => pattern.test(tool))?.[1];
  const action = verb ?? tool.replace(/[_-]+/g, " ");
  // "Run command" without a command would not say what the approval covers.
  if (!target) return verb ? null : cleanApprovalText(action);
  // Behind the verb, a leading PASSWORD=… would no longer be recognised as an assignment.
  if (containsSensitiveValue(target)) return null;
  return cleanApprovalText(`${action}: ${target}`);
}

/** Independent of the order of keys. It notices changes; it is not a cryptographic digest. */
export function approvalRequestFingerprint(request: unknown): string {
  const fields = asRecord(request);
  const input = `${nullableString(fields.tool) ?? ""}\n${stableText(fields.arguments)}`;
  return `${cyrb53Words(input)}:${input.length}`;
}

/** The input's only text; empty if there is no input, undefined if the input holds anything else. */
function wholeTarget(input: unknown): string | undefined {
  if (typeof input === "string") return input;
  const entries = Object.entries(input ?? {});
  if (entries.length === 0) return "";
  const [entry, ...others] = entries.filter(([name, value]) => !isRemark(name, value));
  if (!isRecord(input) || !entry || others.length > 0) return undefined;
  const [name, value] = entry;
  return TARGET_KEYS.includes(name) && isFilledText(value) ? value : undefined;
}

/** Whether the field leaves what the tool does unchanged, such as a description. */
function isRemark(name: string, value: unknown): boolean {
  return (
    (name === "description" && typeof value === "string") ||
    (name === "timeout" && typeof value === "number")
  );
}

/** Keeps its own stack, because an agent's input can be nested deeper than the call stack allows. */
function stableText(root: unknown): string {
  const stack: Piece[] = [{ value: root }];
  let text = "";
  for (let piece = stack.pop(); piece !== undefined; piece = stack.pop()) {
    if (typeof piece === "string") text += piece;
    else for (const inner of piecesOf(piece.value).reverse()) stack.push(inner);
  }
  return text;
}

function piecesOf(value: unknown): Piece[] {
  if (typeof value !== "object" || value === null) return [JSON.stringify(value) ?? "undefined"];
  const comma = (index: number) => (index > 0 ? "," : "");
  if (Array.isArray(value))
    return ["[", ...value.flatMap((item, index) => [comma(index), { value: item }]), "]"];
  const members = Object.keys(value)
    .sort()
    .flatMap((key, index) => [
      `${comma(index)}${JSON.stringify(key)}:`,
      { value: ownValue(value, key) },
    ]);
  return ["{", ...members, "}"];
}

/** Both 32-bit words of the cyrb53 hash with seed 0, as 16 hexadecimal digits. */
function cyrb53Words(text: string): string {
  let a = 0xdeadbeef;
  let b = 0x41c6ce57;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    a = Math.imul(a ^ unit, 0x9e3779b1);
    b = Math.imul(b ^ unit, 0x5f356495);
  }
  const mix = (x: number, y: number): number =>
    Math.imul(x ^ (x >>> 16), 0x85ebca6b) ^ Math.imul(y ^ (y >>> 13), 0xc2b2ae35);
  a = mix(a, b);
  b = mix(b, a);
  return [b, a].map((word) => (word >>> 0).toString(16).padStart(8, "0")).join("");
}
