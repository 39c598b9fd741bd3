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
  parseJson,
  textOf,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { commandNotableKind } from "@zanvo/zoda/projection/turns/notableCommands";
import { notableRow } from "@zanvo/zoda/projection/turns/notableRows";
import { ordinaryToolTitle } from "@zanvo/zoda/projection/turns/toolTitles";
import { commandOf, resultTextOf } from "@zanvo/zoda/projection/turns/toolValues";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";

export const PLAN_REVIEW_TOOL = "zoda_plan_review";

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

/** A gate can attach to a call with another input. The user must see what the gate asks for. */
export function shownInput(tool: StoreToolCall): unknown {
  return (awaitsPermission(tool) ? tool.permission?.arguments : undefined) ?? tool.input;
}

export function fieldsOf(value: unknown): UnknownRecord {
  return asRecord(typeof value === "string" ? parseJson(value) : value);
}

export function toolTitle(tool: StoreToolCall): string {
  if (tool.name === PLAN_REVIEW_TOOL) return "Review the plan";
  const input = shownInput(tool);
  const kind = toolKindOf(tool.name);
  const title =
    (kind === "command" && notableTitle(tool)) || (kind && ordinaryToolTitle(kind, input));
  if (title) return title;
  // An attachment describes itself; any other description is the agent's claim and stays in the body.
  if (tool.name === "file" && typeof tool.description === "string") return tool.description;
  const name = String(tool.name).replace(/^znv_/, "").replaceAll("_", " ");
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
  const { stdout, stderr, exitZoda } = fieldsOf(result);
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
  const text = JSON.stringify(value ?? {}, null, 2);
  return text === "{}" || value === "" ? "" : text;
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
  const fields = fieldsOf(input);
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
