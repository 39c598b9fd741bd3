/** Reads the plain values that the tool views take out of a call's untyped input and result. */
import {
  type AgentCommandDisclosureProps,
  formatAgentToolInputSummary,
} from "@zanvo/zoda/agentChat";
import {
  asArray,
  asRecord,
  isFilledText,
  nullableString,
  stringifyJson,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { terminalText } from "@zanvo/zoda/lib/terminalText";
import { capitalized } from "@zanvo/zoda/lib/text";
import {
  commandResultTimedOut,
  readCommandExitZoda,
} from "@zanvo/zoda/projection/messages/commandOutcome";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import { commandNotableKind } from "@zanvo/zoda/projection/turns/notableCommands";
import { notableRow } from "@zanvo/zoda/projection/turns/notableRows";
import { ordinaryToolTitle } from "@zanvo/zoda/projection/turns/toolTitles";
import {
  commandOf,
  firstFilledField,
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

export const TASK_LIST_TOOL = "znv_todo";
export const SUBAGENT_TOOL = "Task";

type ToolKind = keyof typeof TOOLS_BY_KIND;

const TOOL_KINDS: readonly ToolKind[] = ["command", "read", "edit", "search", "list"];

export function toolKindOf(toolName: string): ToolKind | undefined {
  return TOOL_KINDS.find((kind) => TOOLS_BY_KIND[kind].includes(toolName));
}

export function awaitsPermission({ permission }: StoreToolCall): boolean {
  return permission?.status === "pending";
}

/** For a request whose time has passed. The agent may not have closed it yet. */
export function withLapsedRequest(tool: StoreToolCall): StoreToolCall {
  const { permission, state } = tool;
  if (!permission || !awaitsPermission(tool)) return tool;
  return {
    ...tool,
    state: state === "running" ? "stopped" : state,
    permission: { ...permission, status: "expired" },
  };
}

/**
 * A gate can attach to another call than the one it guards, even to a finished one. While it waits, the
 * user must see what it asks for, and not that call's input, description or outcome.
 */
export function shownCall(tool: StoreToolCall): StoreToolCall {
  if (!awaitsPermission(tool)) return tool;
  const { id, name, permission } = tool;
  return { id, name, permission, state: "running", input: requestedInput(tool) };
}

/** A gate that names no input stands for its call's; showing none would ask for a blind approval. */
export function requestedInput({ input, permission }: StoreToolCall): unknown {
  return namesInput(permission?.arguments) ? permission?.arguments : input;
}

export function toolTitle(tool: StoreToolCall): string {
  if (tool.name === PLAN_REVIEW_TOOL) return "Review the plan";
  const { input } = tool;
  if (tool.name === TASK_LIST_TOOL) return taskListTitle(tasksOf(input));
  if (tool.name === SUBAGENT_TOOL) return subagentTitle(recordOf(input));
  const kind = toolKindOf(tool.name);
  const title =
    (kind === "command" && (notableTitle(tool) || commandTitle(input))) ||
    (kind && ordinaryToolTitle(kind, withShortFolder(kind, input)));
  if (title) return title;
  // An attachment describes itself; any other description is the agent's claim and stays in the body.
  if (tool.name === "file" && typeof tool.description === "string") return tool.description;
  const name = tool.name.replace(/^znv_/, "").replaceAll("_", " ");
  return [capitalized(name), formatAgentToolInputSummary(input)].join(" ").trim();
}

/** The other kinds name only the file. */
function withShortFolder(kind: ToolKind, input: unknown): unknown {
  const path = kind === "search" || kind === "list" ? filePathOf(input) : null;
  if (path === null) return input;
  const { name, folders } = splitPath(path);
  return { ...recordOf(input), path: shortFolder([...folders, name]).join() };
}

export interface Task {
  readonly text: string;
  readonly status: "completed" | "in_progress" | "pending";
}

export function tasksOf(input: unknown): Task[] {
  return asArray(recordOf(input).todos).flatMap((entry) => {
    const { content, status } = asRecord(entry);
    if (!isFilledText(content)) return [];
    const isBegun = status === "completed" || status === "in_progress";
    return [{ text: content.trim(), status: isBegun ? status : "pending" }];
  });
}

function taskListTitle(tasks: readonly Task[]): string {
  if (tasks.length === 0) return "Tasks";
  const done = tasks.filter(({ status }) => status === "completed").length;
  const current = tasks.find(({ status }) => status === "in_progress");
  const progress = `${done} of ${tasks.length} tasks done`;
  return current ? `${progress}, now: ${current.text}` : progress;
}

function subagentTitle({ description, prompt }: UnknownRecord): string {
  const job = [description, prompt]
    .find(isFilledText)
    ?.trim()
    .split("\n", 1)[0]
    ?.replaceAll("`", "");
  return job ? `Sub-agent: ${job}` : "Sub-agent";
}

/** An agent can hand a command's arguments and environment over apart from it. */
export function commandLineOf(input: unknown): string | null {
  const command = commandWithArguments(input);
  const env = Object.entries(asRecord(recordOf(input).env));
  return command && [...env.map(([name, value]) => `${name}=${quoted(value)}`), command].join(" ");
}

function commandWithArguments(input: unknown): string | null {
  const command = commandOf(input);
  return command && [command, ...asArray(recordOf(input).args).map(quoted)].join(" ");
}

function quoted(value: unknown): string {
  const text = typeof value === "string" ? value : (stringifyJson(value) ?? "");
  return /^[\w@%+=:,./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`;
}

function commandTitle(input: unknown): string | null {
  return ordinaryToolTitle("command", { command: commandWithArguments(input) });
}

/** Most notable titles are in the past tense; only tests and builds can also report a failure. */
function notableTitle({ input, result, state, exitNote }: StoreToolCall): string | undefined {
  // In "git commit && grep", the exit code that passes for the search's may be the commit's.
  if (exitNote) return undefined;
  const kind = commandNotableKind(commandOf(input));
  const reportsFailure = state === "error" && (kind === "test" || kind === "build");
  if (!kind || (state !== "completed" && !reportsFailure)) return undefined;
  return notableRow(kind, null, input, result, state)
    ?.title.map((segment) => segment.text)
    .join("");
}

export function commandOutput(
  tool: StoreToolCall,
): Pick<AgentCommandDisclosureProps, "stdout" | "stderr" | "error"> {
  const { result, state } = tool;
  const streams = recordOf(result);
  const stdout = [streams.stdout, streams.output, streams.content].find(isFilledText);
  if (typeof streams.stdout !== "string" && typeof streams.stderr !== "string") {
    return state === "error" ? { error: outputText(result) } : { stdout: outputText(result) };
  }
  return {
    stdout: stdout && terminalText(stdout).trimEnd(),
    stderr: terminalText(nullableString(streams.stderr) ?? "").trimEnd(),
    error: state === "error" || tool.exitNote ? failureText(streams) : null,
  };
}

function failureText(result: UnknownRecord): string | null {
  if (commandResultTimedOut(result)) return "Timed out";
  const exit = readCommandExitZoda(result);
  return exit === null ? null : `Exit code ${exit}`;
}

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

export interface FileEdit {
  readonly filePath: string;
  readonly oldText: string;
  readonly newText: string;
  /** False when the texts are fragments, whose line numbers are not the file's. */
  readonly isWholeFile: boolean;
  /** The change is made wherever the old text occurs. */
  readonly replacesAll: boolean;
}

/** Many separate diffs would freeze the screen. */
export const MAX_DIFFS = 100;

const PATH_FIELDS = ["path", "file_path", "filePath"];
const SHOWN_FOLDERS = 2;
const OLD_TEXT_FIELDS = ["old_string", "oldText"];
const NEW_TEXT_FIELDS = ["new_string", "newText", "content"];
const CHANGE_FIELDS = [...PATH_FIELDS, ...OLD_TEXT_FIELDS, ...NEW_TEXT_FIELDS];

/**
 * Empty unless every change that the call makes can be shown as a diff. Tools name their fields
 * differently, so a call that fills two names for one thing could show one and carry out the other.
 */
export function fileEdits(input: unknown): FileEdit[] {
  const fields = recordOf(input);
  const listed = Array.isArray(fields.edits) ? fields.edits.map(asRecord) : null;
  if (listed && valuesOf([fields], NEW_TEXT_FIELDS).length > 0) return [];
  const changes = listed ?? [fields];
  const [path, ...otherPaths] = valuesOf([fields, ...changes], PATH_FIELDS);
  if (!isFilledText(path) || otherPaths.length > 0) return [];
  const edits = changes.flatMap((change) => fileEdit(path.trim(), change) ?? []);
  return edits.length === changes.length ? edits : [];
}

export function filePathOf(input: unknown): string | null {
  return firstFilledField(recordOf(input), ...PATH_FIELDS);
}

/** Begins with the file's name, since a line that is too narrow cuts the end. */
export function nameBeforeFolder(path: string): string {
  const { name, folders } = splitPath(path);
  return [name, ...shortFolder(folders)].join(" · ");
}

export function splitPath(path: string) {
  const folders = path.split(/[/\\]/).filter((segment) => segment !== "");
  return { name: folders.pop() ?? path, folders };
}

/** The innermost folders; empty for a path without any. */
export function shortFolder(folders: readonly string[]): string[] {
  return folders.length > 0 ? [folders.slice(-SHOWN_FOLDERS).join("/")] : [];
}

/** Whether the diffs of these edits show every field of the input. */
export function isWholeEdit({ edits, ...fields }: UnknownRecord): boolean {
  const changes = Array.isArray(edits) ? edits.map(asRecord) : [fields];
  const isShown = ([name, value]: [string, unknown]) =>
    name === "replace_all" ? typeof value === "boolean" : CHANGE_FIELDS.includes(name);
  return (
    changes.every((change) => Object.entries(change).every(isShown)) &&
    (edits === undefined || Object.keys(fields).every((name) => PATH_FIELDS.includes(name)))
  );
}

function fileEdit(filePath: string, change: UnknownRecord): FileEdit | null {
  const [oldText, ...otherOld] = valuesOf([change], OLD_TEXT_FIELDS);
  const [newText, ...otherNew] = valuesOf([change], NEW_TEXT_FIELDS);
  if (typeof newText !== "string" || otherOld.length + otherNew.length > 0) return null;
  if (oldText !== undefined && typeof oldText !== "string") return null;
  const edit = { filePath, replacesAll: change.replace_all === true };
  if (oldText === undefined) {
    // The file's old text is unknown, so a diff would report "No changes" for emptying it.
    return newText === "" ? null : { ...edit, oldText: "", newText, isWholeFile: true };
  }
  // The diff ignores a final line feed, but adding or removing one splits or joins two lines.
  const movesLineEnd = oldText && newText && oldText.endsWith("\n") !== newText.endsWith("\n");
  const end = movesLineEnd ? "\n" : "";
  return { ...edit, oldText: oldText + end, newText: newText + end, isWholeFile: false };
}

/** The distinct values that the records hold under these names. */
function valuesOf(records: readonly UnknownRecord[], names: readonly string[]): unknown[] {
  return [...new Set(records.flatMap((record) => names.map((name) => record[name])))].filter(
    (value) => value !== undefined && value !== null,
  );
}
