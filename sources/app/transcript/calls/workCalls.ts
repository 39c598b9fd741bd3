/** The tool calls inside the groups of a transcript, and the line that sums them up. */
import {
  type AgentDisplayGroup,
  type AgentDisplayItem,
  type AgentToolCallMessage,
  friendlyAgentToolGroupLabel,
  isDisplayGroup,
  isToolCallMessage,
} from "@zanvo/zoda/agentChat";
import { lookUp } from "@zanvo/zoda/lib/records";
import { QUESTION_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { filePathOf } from "./filePaths";
import { patchesOf } from "./patches";
import { SUBAGENT_TOOL, TASK_LIST_TOOL, toolKindOf } from "./toolKinds";

export function entriesOf(group: AgentDisplayGroup): readonly AgentDisplayItem[] {
  switch (group.kind) {
    case "reasoning-step":
      return [group.thinking, ...group.tools];
    case "tool-step":
      return [group.message, ...group.tools];
    case "grouped-tools":
      return group.tools;
    default:
      return group.items;
  }
}

export function callsOf(item: AgentDisplayItem): AgentToolCallMessage[] {
  if (isDisplayGroup(item)) return entriesOf(item).flatMap(callsOf);
  return isToolCallMessage(item) ? [item] : [];
}

/** Such a call is one line already, and does not fold. */
export function isLoneCall([item, ...others]: readonly AgentDisplayItem[]): boolean {
  return item !== undefined && isToolCallMessage(item) && others.length === 0;
}

/** The shared labels know one tool of each kind; the built-in agent has others. */
const LABELLED_TOOLS = {
  command: "znv_bash",
  read: "znv_read",
  edit: "Edit",
  search: "znv_grep",
  list: "znv_ls",
};

/** What changed something comes first, since a narrow screen cuts the end. */
const FIRST_LABELLED = [LABELLED_TOOLS.edit, LABELLED_TOOLS.command];

const COUNTED_BY_FILE = [LABELLED_TOOLS.edit, LABELLED_TOOLS.read];

/** Like "Edited 12 files, Ran 3 commands". */
export function workTitle(calls: readonly AgentToolCallMessage[]): string {
  const subjects = new Map(FIRST_LABELLED.map((name) => [name, new Set<string>()]));
  for (const { id, tool } of calls) {
    const name = labelledName(tool);
    const known = subjects.get(name) ?? new Set<string>();
    subjects.set(name, known);
    // Several edits of one file are one edited file.
    const files = COUNTED_BY_FILE.includes(name) ? filesOf(tool.input) : [];
    for (const subject of files.length > 0 ? files : [id]) known.add(subject);
  }
  return Array.from(subjects, ([name, { size }]) => (size > 0 ? labelOf(name, size) : ""))
    .filter(Boolean)
    .join(", ");
}

/** A call that failed or was stopped must not seem to have done what its tool does. */
function labelledName({ name, state }: StoreToolCall): string {
  const kind = toolKindOf(name);
  if (state === "stopped") return "stopped";
  if (state === "error" && kind === "edit") return "failed edit";
  return kind ? LABELLED_TOOLS[kind] : name;
}

function filesOf(input: unknown): string[] {
  const patched = patchesOf(input).map(({ path }) => path);
  const path = filePathOf(input);
  return patched.length > 0 || path === null ? patched : [path];
}

/** How calls of these tools are counted: "Asked 2 questions". */
const ASKED = { [SUBAGENT_TOOL]: "sub-agent", [QUESTION_TOOL]: "question" };

function labelOf(toolName: string, count: number): string {
  if (toolName === TASK_LIST_TOOL) return "Updated the tasks";
  const noun = lookUp(ASKED, toolName);
  if (noun) return `Asked ${count} ${noun}${count === 1 ? "" : "s"}`;
  return friendlyAgentToolGroupLabel(toolName, count);
}
