/** The counted labels and combined status of folded tool calls: "Read 2 files, Ran 1 command". */
import {
  type AgentGroupedTools,
  type AgentMixedTools,
  type AgentToolCallMessage,
  isGroupedTools,
} from "@zanvo/zoda/agentChat/displayItems/displayItemTypes";
import { type AgentToolStatusKind, aggregateAgentToolCallStatus } from "./toolStatus";

/**
 * Only `items` is read, so a caller can pass a plain object with that one field.
 */
type Burst = Pick<AgentMixedTools, "items">;

export interface AgentMixedToolRun {
  readonly toolName: string;
  /**
   * Counts calls, not entries: a folded group of three adds three.
   */
  readonly count: number;
}

/** With more runs than this, a label gives one total per tool instead. */
const MAX_LISTED_RUNS = 3;

/**
 * Names are compared exactly, including case. A tool that is missing here gets the generic wording
 * of `friendlyAgentToolGroupLabel`.
 */
const PHRASES = [
  { verb: "Read", one: "file", many: "files", tools: ["znv_read", "Read"] },
  { verb: "Ran", one: "command", many: "commands", tools: ["znv_bash", "Bash", "CodexBash"] },
  { verb: "Listed", one: "directory", many: "directories", tools: ["znv_ls"] },
  { verb: "Searched", one: "time", many: "times", tools: ["znv_grep", "Grep"] },
  {
    verb: "Wrote",
    one: "file",
    many: "files",
    tools: ["znv_memory_brief_write", "znv_doc_write", "Write"],
  },
  {
    verb: "Edited",
    one: "file",
    many: "files",
    tools: ["Edit", "MultiEdit", "CodexPatch", "CodexDiff", "GeminiPatch", "GeminiEdit"],
  },
  { verb: "Updated", one: "todo", many: "todos", tools: ["znv_todo"] },
];

export function friendlyAgentToolGroupLabel(toolName: string, count: number): string {
  const phrase = PHRASES.find(({ tools }) => tools.includes(toolName));
  if (phrase) return `${phrase.verb} ${count} ${count === 1 ? phrase.one : phrase.many}`;
  // Only a leading "znv_" is dropped: two calls of "znv_web_fetch" become "2 web fetch calls".
  const name = toolName.replace(/^znv_/, "").replaceAll("_", " ");
  return `${count} ${name} ${count === 1 ? "call" : "calls"}`;
}

export function getAgentGroupedToolsLabel(group: AgentGroupedTools): string {
  return friendlyAgentToolGroupLabel(group.toolName, group.tools.length);
}

export function getAgentGroupedToolsStatus(group: AgentGroupedTools): AgentToolStatusKind {
  return aggregateAgentToolCallStatus(group.tools.map((call) => call.tool));
}

/**
 * Unfolds the groups in place, so the calls keep their order.
 */
export function flattenAgentMixedToolCalls({ items }: Burst): AgentToolCallMessage[] {
  return items.flatMap((entry) => (isGroupedTools(entry) ? entry.tools : [entry]));
}

/** The runs of consecutive entries that share a tool. */
export function summarizeAgentMixedToolGroups({ items }: Burst): AgentMixedToolRun[] {
  const runs: { toolName: string; count: number }[] = [];
  for (const entry of items) {
    // A new object in both cases, so adding to `last.count` below never alters the caller's items.
    const run = isGroupedTools(entry)
      ? { toolName: entry.toolName, count: entry.tools.length }
      : { toolName: entry.tool.name, count: 1 };
    const last = runs.at(-1);
    if (last && last.toolName === run.toolName) last.count += run.count;
    else runs.push(run);
  }
  return runs;
}

/**
 * Up to three runs are listed in order, so a tool can appear twice: Read, Read, Bash, Read gives
 * "Read 2 files, Ran 1 command, Read 1 file". Read, Bash, Read, Bash makes four runs and is
 * totalled as "Read 2 files, Ran 2 commands".
 */
export function getAgentMixedToolsLabel(burst: Burst): string {
  const runs = summarizeAgentMixedToolGroups(burst);
  return (runs.length > MAX_LISTED_RUNS ? totalsPerTool(runs) : runs)
    .map(({ toolName, count }) => friendlyAgentToolGroupLabel(toolName, count))
    .join(", ");
}

/**
 * A `Map` keeps insertion order, so tools appear in the order of their first run. The result can
 * still hold more than three entries.
 */
function totalsPerTool(runs: readonly AgentMixedToolRun[]): AgentMixedToolRun[] {
  const totals = new Map<string, number>();
  for (const { toolName, count } of runs) totals.set(toolName, (totals.get(toolName) ?? 0) + count);
  return Array.from(totals, ([toolName, count]) => ({ toolName, count }));
}

/**
 * Works on the single calls rather than on a status per group, so each folded call has its say in
 * the result.
 */
export function getAgentMixedToolsStatus(burst: Burst): AgentToolStatusKind {
  return aggregateAgentToolCallStatus(flattenAgentMixedToolCalls(burst).map((call) => call.tool));
}
