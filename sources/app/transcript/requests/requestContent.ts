/**
 * What a waiting request shows: every field of its input, whatever the tool makes of it. A field that
 * was left out would be allowed unseen.
 */
import {
  calculateUnifiedDiff,
  type DiffStats,
  type UnifiedDiff,
} from "@zanvo/zoda/agentChat/shared/unifiedDiff";
import { isNativeApproval } from "@zanvo/zoda/agentTools/permission/nativeChoices";
import { isFilledText, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { inWrittenOrder } from "@zanvo/zoda/lib/textDirection";
import { visibleCommand } from "@zanvo/zoda/lib/visibleCommand";
import { spellOutDisguised, visibleText } from "@zanvo/zoda/lib/visibleText";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import { recordOf } from "@zanvo/zoda/projection/messages/toolValues";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { type FileEdit, fileEdits, isWholeEdit, MAX_DIFFS } from "../calls/fileEdits";
import { COMMAND_FIELDS, type InputField, inputFields, namesCommand } from "../calls/inputFields";
import { type ToolKind, toolKindOf } from "../calls/toolKinds";
import { hidesText } from "./planText";

/** These do not change what the command does. With any other field, something else may run. */
const COMMAND_SETTINGS = ["cwd", "description", "timeout"];
/** A native runtime's request shows these fields as its buttons. */
const NATIVE_FIELDS = ["nativeRuntimeApproval", "nativeApprovalActions", "nativeApprovalLabels"];

const TITLES = {
  command: "Run this command?",
  read: "Read this file?",
  edit: "Change this file?",
  search: "Search for this?",
  list: "List this folder?",
};

interface Draft {
  readonly title: string;
  /** The file that changes, or the name of a tool that the title does not describe. */
  readonly subject?: string;
  readonly command?: string;
  /** Markdown. */
  readonly plan?: string;
  readonly edits?: readonly FileEdit[];
  /** What the other properties leave of the input. */
  readonly fields?: readonly InputField[];
}

export interface RequestContent extends Draft {
  readonly edits: readonly RequestedEdit[];
  /** The lines that all edits together add and remove. Nobody knows them when a whole file is written. */
  readonly stats?: DiffStats;
  /** How many lines of all this there are. */
  readonly lines: number;
  /** False if an approval would cover something that is not shown. */
  readonly isWhole: boolean;
}

export interface RequestedEdit extends FileEdit, UnifiedDiff {
  /** How many lines the edits before it have. */
  readonly startLine: number;
}

export function requestContent(tool: StoreToolCall, runsNatively: boolean): RequestContent {
  const draft = draftOf(tool, runsNatively);
  const { command, plan, edits = [], fields = [] } = draft;
  const diffs = edits.map((edit) => ({
    ...edit,
    ...calculateUnifiedDiff(edit.oldText, edit.newText),
  }));
  const texts = [command, plan, ...fields.map(({ text }) => text)];
  const stats = {
    additions: sumOf(diffs.map((diff) => diff.stats.additions)),
    deletions: sumOf(diffs.map((diff) => diff.stats.deletions)),
  };
  const diffLines = diffs.map(({ hunks }) => hunks.flat().length);
  const textLines = texts.map((text) => text?.split("\n").length ?? 0);
  const isEmpty = command === undefined && edits.length === 0 && fields.length === 0;
  return {
    ...draft,
    edits: diffs.map((diff, index) => ({ ...diff, startLine: sumOf(diffLines.slice(0, index)) })),
    stats: edits.length > 0 && edits.every((edit) => !edit.isWholeFile) ? stats : undefined,
    lines: sumOf([...diffLines, ...textLines]),
    isWhole:
      fields.every(({ text }) => text !== null) && !(isEmpty && needsInput(toolKindOf(tool.name))),
  };
}

/** A folder listing without an input lists the current folder, and other tools may take no input at all. */
function needsInput(kind: ToolKind | undefined): boolean {
  return kind !== undefined && kind !== "list";
}

function sumOf(counts: readonly number[]): number {
  return counts.reduce((sum, count) => sum + count, 0);
}

function draftOf(tool: StoreToolCall, runsNatively: boolean): Draft {
  const given = recordOf(tool.input);
  const hasOwnButtons = runsNatively && isNativeApproval(tool.input);
  const input = hasOwnButtons ? without(given, NATIVE_FIELDS) : given;
  const kind = toolKindOf(tool.name);
  if (tool.name === PLAN_REVIEW_TOOL) {
    const title = "Approve this plan?";
    const { plan, ...others } = input;
    const shown = isFilledText(plan) ? spellOutDisguised(plan) : null;
    return shown !== null && !hidesText(shown)
      ? { title, plan: shown, fields: readableFields(others) }
      : { title, fields: readableFields(tool.input) };
  }
  return (
    (kind === "command" && commandRequest(input)) ||
    (kind === "edit" && editRequest(input)) || {
      title: kind ? TITLES[kind] : "Use this tool?",
      subject: kind ? undefined : visibleText(tool.name),
      // An input that is no record is shown as it is.
      fields: readableFields(Object.keys(given).length > 0 ? input : tool.input),
    }
  );
}

function commandRequest(input: UnknownRecord): Draft | null {
  const names = Object.keys(input).filter((name) => !COMMAND_SETTINGS.includes(name));
  const [name = ""] = names;
  const command = input[name];
  if (names.length !== 1 || !COMMAND_FIELDS.includes(name) || !isFilledText(command)) return null;
  return {
    title: TITLES.command,
    command: shownCommand(command),
    fields: readableFields(without(input, names)),
  };
}

function editRequest(input: UnknownRecord): Draft | null {
  const edits = isWholeEdit(input) ? fileEdits(input) : [];
  const [edit] = edits;
  if (!edit || edits.length > MAX_DIFFS) return null;
  return {
    title: edits.some(({ isWholeFile }) => isWholeFile) ? "Write this whole file?" : TITLES.edit,
    subject: inWrittenOrder(visibleText(edit.filePath)),
    edits: edits.map(({ oldText, newText, ...others }) => ({
      ...others,
      oldText: inWrittenOrder(spellOutDisguised(oldText)),
      newText: inWrittenOrder(spellOutDisguised(newText)),
    })),
  };
}

function without(input: UnknownRecord, names: readonly string[]): UnknownRecord {
  return Object.fromEntries(Object.entries(input).filter(([name]) => !names.includes(name)));
}

function readableFields(input: unknown): InputField[] {
  return inputFields(input).map(({ name, text, isCommand }) => ({
    name: visibleText(name),
    isCommand,
    text: text && (namesCommand(name) ? shownCommand(text) : inWrittenOrder(visibleText(text))),
  }));
}

function shownCommand(command: string): string {
  return inWrittenOrder(visibleCommand(command), "command");
}
