/** Reads the plain values that the tool views take out of a call's untyped input and result. */
import {
  type AgentCommandDisclosureProps,
  formatAgentToolInputSummary,
} from "@zanvo/zoda/agentChat";
import {
  asArray,
  asRecord,
  isFiniteNumber,
  nullableString,
  stringifyJson,
  textOf,
} from "@zanvo/zoda/lib/records";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import { commandNotableKind } from "@zanvo/zoda/projection/turns/notableCommands";
import { notableRow } from "@zanvo/zoda/projection/turns/notableRows";
import { ordinaryToolTitle } from "@zanvo/zoda/projection/turns/toolTitles";
import {
  commandOf,
  namesInput,
  recordOf,
  resultTextOf,
} from "@zanvo/zoda/projection/turns/toolValues";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";

/** Indenting deeper values would multiply their size. */
const MAX_INDENTED_DEPTH = 20;

const TOOLS_BY_KIND = {
  command: ["znv_bash", "Bash", "CodexBash", "execute"],
  read: ["znv_read", "Read"],
  edit: [
    "znv_edit",
    "znv_patch",
    "znv_apply_patch",
    "znv_write_file",
    "edit",
    "Edit",
    "MultiEdit",
    "Write",
  ],
  search: ["znv_grep", "znv_glob", "Grep", "Glob"],
  list: ["znv_ls"],
};

type ToolKind = keyof typeof TOOLS_BY_KIND;

const TOOL_KINDS: readonly ToolKind[] = ["command", "read", "edit", "search", "list"];

export function toolKindOf(toolName: string): ToolKind | undefined {
  return TOOL_KINDS.find((kind) => TOOLS_BY_KIND[kind].includes(toolName));
}

export function awaitsPermission({ permission }: StoreToolCall): boolean {
  return permission?.status === "pending";
}

/**
 * A gate can attach to another call than the one it guards, even to a finished one. While it waits, the
 * user must see what it asks for, and not that call's input, description or outcome.
 */
export function shownCall(tool: StoreToolCall): StoreToolCall {
  if (!awaitsPermission(tool)) return tool;
  const { id, name, permission } = tool;
  const asked = permission?.arguments;
  // A gate that names no input stands for its call's; showing none would ask for a blind approval.
  return { id, name, permission, state: "running", input: namesInput(asked) ? asked : tool.input };
}

export function toolTitle(tool: StoreToolCall): string {
  if (tool.name === PLAN_REVIEW_TOOL) return "Review the plan";
  const { input } = tool;
  const kind = toolKindOf(tool.name);
  const title =
    (kind === "command" && notableTitle(tool)) || (kind && ordinaryToolTitle(kind, input));
  if (title) return title;
  // An attachment describes itself; any other description is the agent's claim and stays in the body.
  if (tool.name === "file" && typeof tool.description === "string") return tool.description;
  const name = tool.name.replace(/^znv_/, "").replaceAll("_", " ");
  return [name.charAt(0).toUpperCase() + name.slice(1), formatAgentToolInputSummary(input)]
    .join(" ")
    .trim();
}

/** Most notable titles are in the past tense; only tests and builds can also report a failure. */
function notableTitle({ input, result, state }: StoreToolCall): string | undefined {
  const kind = commandNotableKind(commandOf(input));
  const reportsFailure = state === "error" && (kind === "test" || kind === "build");
  if (!kind || (state !== "completed" && !reportsFailure)) return undefined;
  return notableRow(kind, null, input, result, state)
    ?.title.map((segment) => segment.text)
    .join("");
}

export function commandOutput({
  result,
  state,
}: StoreToolCall): Pick<AgentCommandDisclosureProps, "stdout" | "stderr" | "error"> {
  const { stdout, stderr, exitZoda } = recordOf(result);
  if (typeof stdout !== "string" && typeof stderr !== "string") {
    return state === "error" ? { error: outputText(result) } : { stdout: outputText(result) };
  }
  return {
    stdout: nullableString(stdout)?.trimEnd(),
    stderr: nullableString(stderr)?.trimEnd(),
    error: state === "error" && isFiniteNumber(exitZoda) ? `Exit code ${exitZoda}` : null,
  };
}

/** The result's text, or the result as JSON when it has none. */
export function outputText(result: unknown): string {
  return (resultTextOf(result) || asJson(result)).trimEnd();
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

export interface FileEdit {
  readonly filePath: string;
  readonly oldText: string;
  readonly newText: string;
  /** False when the texts are fragments, whose line numbers are not the file's. */
  readonly isWholeFile: boolean;
}

/** Empty unless every change that the call makes can be shown as a diff. */
export function fileEdits(input: unknown): FileEdit[] {
  const fields = recordOf(input);
  const filePath =
    textOf(fields, "path") ?? textOf(fields, "file_path") ?? textOf(fields, "filePath");
  if (!filePath) return [];
  const changes = Array.isArray(fields.edits) ? asArray(fields.edits).map(asRecord) : [fields];
  const edits = changes.flatMap((change): FileEdit[] => {
    const oldText = nullableString(change.old_string ?? change.oldText);
    const newText = nullableString(change.new_string ?? change.newText ?? change.content);
    return newText === null
      ? []
      : [{ filePath, oldText: oldText ?? "", newText, isWholeFile: oldText === null }];
  });
  return edits.length === changes.length ? edits : [];
}
