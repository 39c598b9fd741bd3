/** Sums up one tool call in a line. */
import { formatAgentToolInputSummary } from "@zanvo/zoda/agentChat";
import { isFilledText, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { capitalized } from "@zanvo/zoda/lib/text";
import { inWrittenOrder } from "@zanvo/zoda/lib/textDirection";
import {
  commandResultProvesFailure,
  failedInFolder,
} from "@zanvo/zoda/projection/messages/commandOutcome";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import { recordOf, resultTextOf } from "@zanvo/zoda/projection/messages/toolValues";
import {
  type MainCommand,
  readMainCommand,
  withoutPreparation,
} from "@zanvo/zoda/projection/turns/mainCommand";
import { commandNotableKind } from "@zanvo/zoda/projection/turns/notableCommands";
import { type NotableRow, notableRow } from "@zanvo/zoda/projection/turns/notableRows";
import { parseTestCounts, survivesCut } from "@zanvo/zoda/projection/turns/testCounts";
import { ordinaryToolTitle } from "@zanvo/zoda/projection/turns/toolTitles";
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
    (kind === "command" && (notableTitle(tool) || commandTitle(tool))) ||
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

function commandTitle(tool: StoreToolCall): string | null {
  const written = commandForTitle(tool.input);
  const hasRun = tool.state !== "error" || !failedInFolder(tool.result);
  const command = written && hasRun ? withoutPreparation(written) : written;
  const title = ordinaryToolTitle("command", { command });
  return title && inWrittenOrder(title, "command");
}

/** Most notable titles are in the past tense; only tests and builds can also report a failure. */
function notableTitle(tool: StoreToolCall): string | undefined {
  const { input, result, state, exitNote } = tool;
  const command = commandForTitle(input) ?? "";
  const kind = commandNotableKind(command);
  const main = kind && readMainCommand(command);
  const reportsFailure = state === "error" && (kind === "test" || kind === "build");
  // In "git commit && grep", the exit code that passes for the search's may be the commit's.
  if (!main || exitNote || (state !== "completed" && !reportsFailure)) return undefined;
  if (tellsOutcome(tool, main)) return lineOf(notableRow(kind, null, { command }, result, state));
  if (kind !== "test") return undefined;
  // The output of tests can tell how they ended, whatever the exit code belongs to.
  const output = resultTextOf(result);
  const mayHideFailure = reportsFailure || (main.isCut && !survivesCut(output));
  if (mayHideFailure && parseTestCounts(output)?.failed === 0) return undefined;
  return lineOf(notableRow(kind, null, { command }, output, null));
}

/** A phone cuts off the end of a long line, so failed tests come first in it, and the command last. */
function lineOf(row: NotableRow | null): string | undefined {
  const line = row?.title.map((segment) => segment.text).join("");
  return line?.replace(/^Tests · (.*) · (\d+ passed) · (.*failed)$/, "Tests · $3 · $2 · $1");
}

function tellsOutcome(tool: StoreToolCall, main: MainCommand): boolean {
  if (tool.state === "completed") return main.tellsSuccess && !runsInBackground(tool.input);
  // Without a failed exit code, a call may have been denied, and its command never started.
  return (
    main.tellsFailure && commandResultProvesFailure(tool.result) && !failedInFolder(tool.result)
  );
}

function runsInBackground(input: unknown): boolean {
  return Object.entries(recordOf(input)).some(
    ([name, value]) => value === true && /background/i.test(name),
  );
}
