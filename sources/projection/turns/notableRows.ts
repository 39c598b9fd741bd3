/** The icon and title of a notable tool call: a recognised command, or one of the agent's work tools. */
import { lookUp, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { collapseWhitespace, cutText } from "@zanvo/zoda/lib/text";
import { commandOf, firstFilledField, recordOf, resultTextOf } from "../messages/toolValues";
import { type GitCommandKind, readGitCommand } from "./gitCommands";
import {
  type NotableCommandKind,
  parseZndt,
  simpleCommandKind,
  simpleCommands,
  testOrBuildKind,
} from "./notableCommands";
import { parseTestCounts } from "./testCounts";

export interface NotableRowSegment {
  readonly text: string;
  readonly tone?: "good" | "bad";
}

export interface NotableRow {
  readonly icon: string;
  /** Separators are segments of their own. */
  readonly title: readonly NotableRowSegment[];
}

interface Call {
  readonly input: UnknownRecord;
  /** The simple command of the requested kind. */
  readonly command: string;
  readonly output: string;
  readonly state: string | null | undefined;
  readonly failed: boolean;
  /** The label of the child session that the input names. */
  readonly child: string;
  field(...names: string[]): string | null;
}

type RowBuilder = (call: Call) => NotableRow;

const GIT_ROWS: Readonly<Record<GitCommandKind, readonly [icon: string, verb: string]>> = {
  "git-push": ["arrow-up", "Push"],
  "git-merge": ["git-merge", "Merge"],
  "git-switch": ["arrow-left-right", "Switch branch"],
  "git-branch-create": ["git-branch", "Create branch"],
  "git-branch-delete": ["trash-2", "Delete branch"],
  "git-worktree": ["git-branch", "Create worktree"],
  "git-commit": ["git-branch", "Committed"],
};

const COMMAND_ROWS: Readonly<Record<Exclude<NotableCommandKind, GitCommandKind>, RowBuilder>> = {
  "slot-lease": (call) => row("server", "Leased slot", slotOf(call)),
  "slot-release": (call) => row("server", "Released slot", slotOf(call)),
  "dev-start": () => row("server", "Started dev server"),
  "dev-stop": () => row("server", "Stopped dev server"),
  test: (call) => ({ icon: "flask-conical", title: testTitle(call) }),
  build: (call) => ({ icon: "package", title: buildTitle(call) }),
};

const TOOL_ROWS = {
  "schedule-create": ({ field }) =>
    row("clock", "Created schedule", field("title", "name", "prompt")),
  "schedule-cancel": ({ field }) =>
    row("clock", "Cancelled schedule", field("title", "name", "id", "scheduleId")),
  "schedule-edit": ({ field }) =>
    row("clock", "Edited schedule", field("title", "name", "id", "scheduleId")),
  decision: ({ field }) => row("scale", "Recorded decision", field("title", "name", "summary")),
  memory: ({ field }) => row("bookmark", "Saved memory", field("name", "path", "title", "file")),
  secret: ({ field }) =>
    row("key-round", "Used secret", field("name", "secret", "key"), "name only"),
  "pipeline-start": ({ field }) =>
    row("play", "Started pipeline", field("pipeline", "branch", "ref")),
  "pipeline-status": ({ field }) =>
    row("activity", "Pipeline", field("pipelineId", "id", "pipeline")),
  "message-sent": ({ field, child }) => {
    const message = cut(field("message"), 80);
    return row("send", "Sent message to", child, message && `“${message}”`);
  },
  "child-permission": ({ field, child }) => {
    const decision = field("decision");
    if (decision === "deny") return row("shield-check", "Denied", child);
    const scope = decision === "allow_for_session" ? "for the session" : "once";
    return row("shield-check", "Allowed", child, scope);
  },
  "session-archive": ({ field }) => row("archive", "Archived session", field("title", "sessionId")),
  "child-cancel": ({ field, child }) =>
    row("square-x", "Cancelled", child, cut(field("reason"), 60)),
  "child-resume": ({ child }) => row("play", "Resumed", child),
  "task-create": ({ field, input: { items } }) => {
    const count = Array.isArray(items) ? items.length : 0;
    const created = count > 0 ? `Created ${count} tasks` : "Created task";
    return row("square-check-big", created, cut(field("title"), 80));
  },
  "task-start": ({ field }) => row("play", "Started task", field("workItemId")),
  "task-comment": ({ field }) =>
    row("message-square", "Commented on task", field("workItemId"), cut(field("body"), 70)),
  "task-attach": ({ field }) =>
    row("paperclip", "Attached", field("name", "path"), "to", field("workItemId")),
  "task-merge": ({ field }) =>
    row("git-merge", "Merged task", field("workItemId"), "into", field("targetWorkItemId")),
  "task-resolve": ({ field }) =>
    row("circle-check", "Resolved task", field("workItemId"), field("resolution")),
  "task-close": ({ field }) => row("square-x", "Closed task", field("workItemId")),
  "task-update": ({ field }) =>
    row("pencil", "Updated task", field("workItemId"), cut(field("title"), 60)),
  "task-release": ({ field }) => row("square-minus", "Released task", field("workItemId")),
} satisfies Readonly<Record<string, RowBuilder>>;

const ROWS: Readonly<Record<string, RowBuilder>> = { ...COMMAND_ROWS, ...TOOL_ROWS };
const SEPARATOR: NotableRowSegment = { text: " · " };
const FAILED: NotableRowSegment = { text: "failed", tone: "bad" };

/** Null for a kind that has no row. `labelFor` gives the display label of a child session. */
export function notableRow(
  kind: string,
  _toolName: unknown,
  input: unknown,
  result: unknown,
  state: string | null | undefined,
  labelFor?: (sessionId: string) => string | null | undefined,
): NotableRow | null {
  const record = recordOf(input);
  const commandLine = commandOf(record) ?? "";
  const command =
    simpleCommands(commandLine).find((each) => simpleCommandKind(each) === kind) ?? commandLine;
  const output = resultTextOf(result);
  const git = readGitCommand(command, output);
  if (git && git.kind === kind) {
    const [icon, verb] = GIT_ROWS[git.kind];
    return row(icon, verb, cut(git.names.filter(Boolean).join(" "), 90));
  }
  const build = lookUp(ROWS, kind);
  if (!build) return null;
  const { exitZoda, exit_zoda } = recordOf(result);
  const exit = exitZoda ?? exit_zoda;
  const childId = firstFilledField(record, "sessionId");
  return build({
    input: record,
    command,
    output,
    state,
    failed: state === "error" || state === "failed" || (typeof exit === "number" && exit !== 0),
    child: (childId && labelFor?.(childId)) || "child",
    field: (...names) => firstFilledField(record, ...names),
  });
}

function row(icon: string, ...parts: (string | null | undefined)[]): NotableRow {
  return { icon, title: [{ text: parts.filter(Boolean).join(" ") }] };
}

function cut(text: string | null, length: number): string {
  return text !== null && text.length > length ? `${cutText(text, length - 1)}…` : (text ?? "");
}

function slotOf({ command, output }: Call): string | undefined {
  const lane = /-lane\s+(\S+)/.exec(command)?.[1];
  return /slot:\s*(\S+)/i.exec(output)?.[1] ?? (lane && `lane ${lane}`);
}

function displayedCommand(command: string): string {
  const subject = simpleCommands(command).find(testOrBuildKind) ?? command;
  return cut(collapseWhitespace(parseZndt(subject)?.inner ?? subject), 60);
}

function testTitle({ command, output, failed }: Call): NotableRowSegment[] {
  const display = displayedCommand(command);
  const counts = parseTestCounts(output);
  if (!counts) {
    return failed ? [{ text: `Test ${display} · ` }, FAILED] : [{ text: `Test ${display}`.trim() }];
  }
  const title: NotableRowSegment[] = [
    { text: `Tests · ${display}` },
    SEPARATOR,
    { text: `${counts.passed} passed`, tone: "good" },
  ];
  if (counts.failed > 0) title.push(SEPARATOR, { text: `${counts.failed} failed`, tone: "bad" });
  else if (failed) title.push(SEPARATOR, FAILED);
  return title;
}

function buildTitle({ command, state, failed }: Call): NotableRowSegment[] {
  const text = `Build · ${displayedCommand(command)}`;
  if (!failed && state !== "completed") return [{ text }];
  return [{ text: `${text} · ` }, failed ? FAILED : { text: "passed", tone: "good" }];
}
