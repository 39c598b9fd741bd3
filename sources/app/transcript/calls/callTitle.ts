/** Sums up one tool call in a line. */
import { formatAgentToolInputSummary } from "@zanvo/zoda/agentChat";
import { isFilledText, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { capitalized } from "@zanvo/zoda/lib/text";
import { inWrittenOrder } from "@zanvo/zoda/lib/textDirection";
import { splitShellCommands } from "@zanvo/zoda/projection/messages/commandOutcome";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import { commandNotableKind } from "@zanvo/zoda/projection/turns/notableCommands";
import { notableRow } from "@zanvo/zoda/projection/turns/notableRows";
import { ordinaryToolTitle } from "@zanvo/zoda/projection/turns/toolTitles";
import { commandOf, recordOf } from "@zanvo/zoda/projection/turns/toolValues";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { commandForTitle } from "./commandValues";
import { filePathOf, shortFolder, splitPath } from "./filePaths";
import { type Task, tasksOf } from "./tasks";
import { SUBAGENT_TOOL, TASK_LIST_TOOL, type ToolKind, toolKindOf } from "./toolKinds";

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

function commandTitle(input: unknown): string | null {
  const title = ordinaryToolTitle("command", { command: commandForTitle(input) });
  return title && inWrittenOrder(title, "command");
}

/** A title that names only the command beside one of these leaves out nothing that matters. */
const QUIET_COMMAND = /^(?:cd|echo|head|tail|grep|git\s+(?:add|status|diff|log))\b[^$`<>]*$/;

function isOneCommand(commandLine: string): boolean {
  const commands = splitShellCommands(commandLine, true);
  const [command, ...others] = commands.filter((each) => !QUIET_COMMAND.test(each));
  // A single "&" starts a second command, too, but not in "2>&1".
  return command !== undefined && others.length === 0 && !/(?<!>)&/.test(command);
}

/** Most notable titles are in the past tense; only tests and builds can also report a failure. */
function notableTitle({ input, result, state, exitNote }: StoreToolCall): string | undefined {
  // In "git commit && grep", the exit code that passes for the search's may be the commit's.
  if (exitNote || !isOneCommand(commandOf(input) ?? "")) return undefined;
  const kind = commandNotableKind(commandOf(input));
  const reportsFailure = state === "error" && (kind === "test" || kind === "build");
  if (!kind || (state !== "completed" && !reportsFailure)) return undefined;
  return notableRow(kind, null, input, result, state)
    ?.title.map((segment) => segment.text)
    .join("");
}
