/*
 * Checks how raw runs, tasks, sessions, machines and providers turn into the queue, the activity
 * feed, the attention list and the journal. Small builders fill in the required fields, so each
 * case spells out only what it depends on, and times are tiny integers that make the expected
 * order easy to follow. The functions get plain data and the expectations look at what they
 * return, with no mocks and no state shared between cases.
 */
import { describe, expect, test } from "vitest";
import { activityEvents } from "./activityEvents";
import { type AttentionInput, attentionActionLabel, attentionItems } from "./attentionItems";
import {
  type ActivityLiveRow,
  type ActivityTask,
  type ActivityWorkflowRun,
  runStatus,
} from "./feedSources";
import { journalChanges } from "./journalChanges";
import { projectForScope, queueRows, unseenBeyond } from "./queueRows";

/**
 * The label defaults to the id, so titles in the expectations can be traced back to their row.
 */
function live(
  id: string,
  sourceLabel: string,
  bucket: ActivityLiveRow["bucket"],
  fields: Partial<ActivityLiveRow> = {},
): ActivityLiveRow {
  return { id, label: id, sourceLabel, bucket, ...fields };
}

/**
 * Counts as unfinished despite the state "done", because the default has no `finishedAt`. A case
 * adds one to make the run ended.
 */
function run(runId: string, fields: Partial<ActivityWorkflowRun> = {}): ActivityWorkflowRun {
  return { runId, name: runId, state: "done", createdAt: 1, ...fields };
}

function task(id: string, fields: Partial<ActivityTask> = {}): ActivityTask {
  return { id, kind: "import", title: id, state: "succeeded", createdAt: 1, ...fields };
}

const ids = (items: readonly { id: string }[]) => items.map(({ id }) => id);

// The first row fixes the precedence: "timeout" alone would mean failed, but "Cancelled" in the
// state wins. The others cover a match inside a word regardless of case, a null outcome that
// leaves the decision to the state, and an unknown word that counts as success.
test.each([
  ["timeout", "Cancelled", "cancelled"],
  ["TimedOut", "done", "failed"],
  [null, "interrupted", "failed"],
  [null, "anything", "succeeded"],
])("outcome %s with state %s is %s", (outcome, state, status) => {
  expect(runStatus({ outcome, state })).toBe(status);
});

describe("the queue", () => {
  test("lists active rows by urgency, then finished rows newest first", () => {
    // One job has ended and one is running, which gives the running CI row its progress of 1 out
    // of 2.
    const jobs = [{ status: "skipped" }, { status: "running" }];
    const rows = queueRows({
      live: [
        live("next", "Zoda job", "Next"),
        live("session", "Zoda session", "Running"),
        live("planned", "Workflow", "Planned"),
        live("nextTask", "PI task", "Next"),
        live("running", "constructor", "Running"),
        live("asks", "PI task", "Needs you"),
      ],
      runs: [run("active"), run("ended", { finishedAt: 5 })],
      tasks: [
        task("ended", { finishedAt: 9 }),
        task("mirror", { kind: "workflow.run", finishedAt: 9 }),
      ],
      ci: [
        { id: "undated", name: "", status: "skipped", completedAt: "never", jobs },
        { id: "running", name: "", status: "running", jobs },
        { id: "asks", name: "", status: "waiting", jobs },
      ],
    });
    // Five entries are missing on purpose: the running Zoda session, the planned workflow, the PI
    // task in "Next", the unfinished run and the task that mirrors a workflow run.
    expect(ids(rows)).toEqual([
      "live:asks",
      "ci:asks",
      "live:running",
      "ci:running",
      "live:next",
      "task:ended",
      "run:ended",
      "ci:undated",
    ]);
    // This row has the source label "constructor", a name that every plain object inherits. It has
    // to fall back to "job" and not pick up the inherited function.
    expect(rows[2]).toMatchObject({ kind: "job", scope: { projectId: null }, progress: null });
    expect(rows[3]?.progress).toEqual({ done: 1, total: 2 });
    // The completion date "never" cannot be parsed, so the row gets time 0 and sorts behind the
    // dated ones.
    expect(rows.at(-1)).toMatchObject({ status: "cancelled", at: 0, progress: null });
  });

  test("takes progress from the run, the task or the fact", () => {
    const fact = { title: "Plain", progress: { done: 9, total: 9 } };
    const source = { kind: "workflow-run", runId: "r", scope: { projectId: "p" } };
    const rows = queueRows({
      live: [
        live("flow", "Workflow", "Running", { source }),
        live("job", "Zoda job", "Running", { source: { jobId: "counted" } }),
        live("empty", "Zoda job", "Running", { source: { jobId: "uncounted" } }),
        live("pi", "PI task", "Running", { source }),
      ],
      runs: [],
      tasks: [task("counted", { progressTotal: 4 }), task("uncounted", { progressTotal: 0 })],
      steps: new Map([["r", { done: 1, total: 3 }]]),
      facts: new Map(["flow", "empty", "pi"].map((id) => [id, fact])),
    });
    // The workflow takes 3 from the steps of its run, and the job takes 4 from its task. A task
    // total of 0 counts as no progress, so the third row falls back to the fact's 9. The PI task
    // also uses its fact, although its source names the same run as the first row.
    expect(rows.map(({ progress }) => progress?.total)).toEqual([3, 4, 9, 9]);
    expect(rows[0]).toMatchObject({ plainLabel: "Plain", scope: { projectId: "p" } });
  });

  test("keeps the 50 newest finished rows", () => {
    const runs = Array.from({ length: 51 }, (_, n) => run(`r${n}`, { finishedAt: n }));
    const rows = queueRows({ live: [], runs, tasks: [] });
    // The finish times run from 0 to 50, so the cut to 50 drops `r0` and leaves `r1` last.
    expect([rows.length, rows.at(-1)?.id]).toEqual([50, "run:r1"]);
    // Past the first three rows (50, 49, 48), only 47 and 46 are later than 45.
    expect(unseenBeyond(rows, 3, 45)).toBe(2);
  });

  test("finds a row's workspace by its id before its project", () => {
    const workspaces = [
      { id: "w0", projectId: null },
      { id: "w1", projectId: "p" },
      { id: "w2", projectId: "p" },
    ];
    // The first scope must find "w2" although "w1" has the same project and comes earlier. With
    // the project alone, the first match wins. A null project must not match "w0", whose project
    // is null too.
    const scopes = [{ workspaceId: "w2", projectId: "p" }, { projectId: "p" }, { projectId: null }];
    expect(scopes.map((scope) => projectForScope(scope, workspaces)?.id)).toEqual([
      "w2",
      "w1",
      undefined,
    ]);
  });
});

test("the feed is newest first, and keeps the order of its sources on a tie", () => {
  const input = {
    runs: [run("Deploy"), run("Sync", { state: "cancelled", finishedAt: 3 })],
    tasks: [task("Import", { startedAt: 2 }), task("mirror", { kind: "workflow.run" })],
    sessions: [{ id: "s", title: "Chat", project: "App", createdAt: 1 }],
    integrations: [{ id: "i", app: "mail", text: "Mail", at: 1, needsAttention: true }],
    journal: [],
  };
  // Deploy, the session and the mail event all have time 1, so their order here comes from the
  // order of the sources. The mirror task does not appear.
  expect(activityEvents(input)).toMatchObject([
    { text: "Sync was cancelled", tone: "neutral" },
    { text: "Import started", at: 2 },
    { text: "Deploy started", tone: "running" },
    { detail: "Session started · App" },
    { kind: "mail", tone: "attention" },
  ]);
  expect(activityEvents(input, 2)).toHaveLength(2);
});

describe("attention items", () => {
  const nothing: AttentionInput = { queue: [], machines: [], providers: [], needsSetup: false };

  // The first two rows differ only in whether the machine list is known: an empty list is silent
  // while loading and blocking afterwards. The rest cover a lone machine, a full outage merged
  // into one item, and a partial outage.
  test.each([
    [[], false, []],
    [[], true, ["machines:none blocking"]],
    [["offline"], true, ["machine:0 blocking"]],
    [["offline", "offline"], true, ["machines:offline blocking"]],
    [["online", "offline"], true, ["machine:1 important"]],
  ])("machines %j, known: %s", (healths, machinesKnown, expected) => {
    const machines = healths.map((health, n) => ({ id: `${n}`, label: "PC", health }));
    const items = attentionItems({ ...nothing, machines, machinesKnown });
    expect(items.map(({ id, priority }) => `${id} ${priority}`)).toEqual(expected);
  });

  test("come most urgent first, each with its action", () => {
    const items = attentionItems({
      ...nothing,
      needsSetup: true,
      queue: [
        live("flow", "Workflow", "Needs you"),
        live("Task", "PI task", "Needs you", { state: "Needs you: approval" }),
        live("Job", "Zoda job", "Needs you"),
      ],
      providers: [
        { id: "a", label: "A", fiveHourRemainingPercent: 0 },
        { id: "b", label: "B" },
      ],
      apps: ["ok", "offline", "new"].map((state) => ({ id: state, label: "App", state })),
      updates: [{ id: "u", app: "mail", text: "Update", at: 1 }],
    });
    // The workflow row, provider B without usage figures and the app in state "ok" yield nothing.
    // Setup comes last because it alone has normal priority.
    expect(items.map((item) => `${item.title}: ${attentionActionLabel(item)}`)).toEqual([
      "Task: Open approval",
      "Job: Open in Zoda",
      "A is out of usage: Review",
      "App is offline: Review",
      "App needs setup: Review",
      "Update: Review",
      "Finish setup: Open in Zoda",
    ]);
  });
});

test("the journal reports changes only in the parts that both snapshots have", () => {
  const previous = {
    offlineMachines: { m1: "Old" },
    exhaustedProviders: { p: "LLM" },
    sessions: { gone: { title: "A", project: "App" }, filed: { title: "B" }, same: { title: "C" } },
  };
  const next = {
    offlineMachines: { constructor: "New" },
    sessions: { filed: { title: "B", archived: true }, same: { title: "C" } },
  };
  // The next snapshot has no `exhaustedProviders`, so provider `p` must not be reported as having
  // usage again. The machine id "constructor" checks that inherited names do not pass for known
  // ids, and the unchanged session "same" adds no event.
  expect(journalChanges(previous, next, 7)).toMatchObject([
    { id: "journal:7:machine-on:constructor", text: "New went offline", tone: "failed" },
    { id: "journal:7:machine-off:m1", text: "Old is back online", tone: "success" },
    { id: "journal:7:deleted:gone", detail: "Session deleted · App", target: null },
    { id: "journal:7:archived:filed", detail: "Session archived", target: { sessionId: "filed" } },
  ]);
});
