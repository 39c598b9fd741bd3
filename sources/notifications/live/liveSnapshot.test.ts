/*
 * Runs plain session, run and event fixtures through the snapshot builder and checks either the
 * snapshot itself or the JSON made from it. The notification JSON carries a second, reduced copy
 * under `publicVersion`, and the privacy tests compare the two. The other tests pin down the
 * helpers that the builder relies on: approval summaries, fingerprints, short labels and text
 * cleaning. Only the test of recorded events depends on module state, so it opens a fresh account
 * before recording and another one afterwards.
 */
import { expect, test } from "vitest";
import { openFreshAccount, SECRET } from "../testing/freshNotifications";
import { approvalRequestFingerprint, summarizeApprovalRequest } from "./approvalRequests";
import { costTextOf, projectMark, zanvoLiveEtaText, zanvoLiveSummaryText } from "./liveLabels";
import { serializeZanvoLiveNotification, serializeZanvoLiveSnapshot } from "./livePrivacy";
import { buildZanvoLiveSnapshot } from "./liveSnapshot";
import { getRecordedZanvoLiveActivity, recordZanvoLiveActivity } from "./liveSources";
import { cleanText } from "./liveText";
import type { ZanvoLiveRun, ZanvoLiveSession, ZanvoLiveSnapshotInput } from "./liveTypes";

const build = (input: Partial<ZanvoLiveSnapshotInput>) =>
  buildZanvoLiveSnapshot({ now: 1, sessions: [], ...input });
/**
 * Active by default: the builder takes a run only while its `at` is null and its status is
 * "running" or "needs-you", so a test overrides one field to have it rejected.
 */
const run = (id: string, fields?: Partial<ZanvoLiveRun>): ZanvoLiveRun => ({
  id,
  kind: "job",
  label: id,
  status: "running",
  at: null,
  ...fields,
});
const request = { tool: "Bash", arguments: { command: "ls" } };
/**
 * The keys of `requests` become the request ids, so the default offers one approval with the id
 * "r1".
 */
const waiting = (id: string, requests: object = { r1: request }): ZanvoLiveSession => ({
  id,
  attention: "awaiting",
  metadata: { title: "Fix login" },
  agentState: { requests },
});

test("rows are counted and sorted before the cap", () => {
  // Nine running sessions and one waiting session compete for eight places.
  const running = Array.from({ length: 9 }, (_, n) => ({
    id: `s${n}`,
    thinking: true,
    updatedAt: n,
  }));
  // Each entry is spread over a session that waits for the user, so a rule that failed to exclude
  // it would raise `needsYou`. The id "a b" is refused because of its space.
  const left = [
    { archived: true },
    { kind: "imported" },
    { kind: "workflow-run" },
    { id: "a b" },
    { metadata: { zodaConfig: { hiddenFromSidebar: true } } },
  ];
  // The three runs fail for different reasons: one has an end time, one is only queued and one is
  // of kind "session".
  const { counts, tasks } = build({
    sessions: [...running, waiting("w"), ...left.map((fields) => ({ ...waiting("x"), ...fields }))],
    runs: [
      run("ended", { at: 5 }),
      run("queued", { status: "queued" }),
      run("mirror", { kind: "session" }),
    ],
  });
  expect(counts).toEqual({ running: 9, needsYou: 1 });
  // The waiting session comes first although it has no time at all. The running ones follow from
  // the newest, so s1 and s0 are cut while the count stays at nine.
  expect(tasks.map(({ id }) => id)).toEqual(["w", "s8", "s7", "s6", "s5", "s4", "s3", "s2"]);
});

test("a run of a listed session adds its figures to that row", () => {
  // 61,000 ms is just over one minute and is rounded up to two, hence the 120 seconds below.
  const figures = { progress: { done: 3, total: 10 }, estimate: { etaMs: 61_000, costUsd: 2.5 } };
  const { tasks } = build({
    sessions: [
      { id: "a", thinking: true, workItemId: "item" },
      { id: "b", thinking: true, todos: [{ status: "completed" }, { parentId: "p" }] },
    ],
    runs: [
      run("r1", { workItemId: "item", ...figures }),
      run("r2", { sessionId: "b", ...figures }),
    ],
  });
  expect(tasks).toMatchObject([
    { done: 3, total: 10, etaSeconds: 120, costText: "~$2.50" },
    { done: 1, total: 1 },
  ]);
});

// The last column is the expected summary, and undefined stands for no approval at all. Session
// "b" has no request to offer, yet its waiting alone withdraws the approval of "a". An empty
// candidate list also wins over the requests in the session's agent state.
test.each<[string, Partial<ZanvoLiveSnapshotInput>, string | undefined]>([
  ["one request", { sessions: [waiting("a")] }, "Run command: ls"],
  ["two requests", { sessions: [waiting("a", { r1: request, r2: request })] }, undefined],
  ["a second waiting session", { sessions: [waiting("a"), waiting("b", {})] }, undefined],
  [
    "a waiting run",
    { sessions: [waiting("a")], runs: [run("r", { status: "needs-you" })] },
    undefined,
  ],
  ["an empty list of candidates", { sessions: [waiting("a")], approvalCandidates: [] }, undefined],
])("the approval with %s", (_name, input, summary) => {
  expect(build(input).approval?.summary).toBe(summary);
});

test.each([
  ["full", ["Fix login"]],
  ["progress", [null]],
  ["hidden", []],
])("the lock screen at privacy %s", (privacy, names) => {
  const snapshot = build({ privacy, sessions: [waiting("a")] });
  // The approval outside `publicVersion` keeps its summary at every privacy level. Only the public
  // copy and the plain snapshot must not contain the command.
  const { publicVersion, approval } = JSON.parse(serializeZanvoLiveNotification(snapshot));
  expect(publicVersion.tasks).toMatchObject(names.map((name) => ({ name })));
  expect(approval.summary).toBe("Run command: ls");
  expect(JSON.stringify(publicVersion) + serializeZanvoLiveSnapshot(snapshot)).not.toContain(
    "Run command",
  );
});

test("a lock screen that shows only progress shows no event's text", () => {
  // The kind is reduced along with the text, since "mail" would already tell something about the
  // event.
  const activity = [{ id: "e1", kind: "mail", text: "Offer letter", at: 1 }];
  const json = serializeZanvoLiveNotification(build({ privacy: "progress", activity }));
  expect(JSON.parse(json)).toMatchObject({
    activity: [{ kind: "mail", text: "Offer letter" }],
    publicVersion: { activity: [{ kind: "other", text: null }] },
  });
});

// "Merger" is private by two routes: the run names workspace "w", which the project list ties to
// project "p", while the event names "p" directly. The builder still puts a cost on the private
// run, so serializing has to remove it.
test("neither secrets nor the names of private projects leave the app", () => {
  const json = serializeZanvoLiveNotification(
    build({
      privacy: "full",
      sessions: [
        {
          ...waiting("a", { r1: { tool: "Bash", arguments: SECRET } }),
          metadata: { title: SECRET },
        },
      ],
      runs: [
        run("r1", { label: SECRET }),
        run("r2", { label: "Merger", scope: { workspaceId: "w" }, estimate: { costUsd: 7 } }),
      ],
      activity: [
        { id: "e1", kind: "x", text: SECRET, at: 1 },
        { id: "e2", kind: "mail", text: "Merger", at: 1, projectId: "p" },
      ],
      projects: [{ id: "w", projectId: "p" }],
      privateProjectIds: new Set(["p"]),
    }),
  );
  for (const text of [SECRET, "Merger", "$7"]) expect(json).not.toContain(text);
});

test("fingerprints follow content, not the order of keys", () => {
  const of = (args: unknown) => approvalRequestFingerprint({ tool: "Bash", arguments: args });
  // A fixed value, so that a change to the fingerprint format shows up here. The suffix 21 is the
  // length of "Bash", a line break and the 16 characters of {"command":"ls"}.
  expect(approvalRequestFingerprint(request)).toBe("fc9c87cf367b679e:21");
  expect(of({ a: { x: 1, y: 2 }, b: 1 })).toBe(of({ b: 1, a: { y: 2, x: 1 } }));
  expect(of([1, 2])).not.toBe(of([2, 1]));
  // The keys are already in sorted order, so plain JSON.stringify gives the text whose length is
  // expected after the colon.
  const nested = { a: [1, [], { b: null, c: "d" }], e: {} };
  expect(of(nested).split(":")[1]).toBe(String(`Bash\n${JSON.stringify(nested)}`.length));
});

// Null means that no summary is offered because the request could not be shown faithfully. A
// numeric timeout may be left out, but one given as a string may not. Cyrillic passes as a word of
// its own and fails once it shares a word with Latin letters, as in the lookalike host name. The
// filler character and the no-break space are refused because the reader could not tell them from
// ordinary gaps.
test.each([
  [{ tool: "my_custom-tool" }, "my custom tool"],
  [{ tool: "Read", arguments: "README.md" }, "Read file: README.md"],
  [{ tool: "MultiEdit", arguments: { path: "a\tb" } }, "Change file: a b"],
  [{ tool: "Bash", arguments: { command: "ls", description: "x", timeout: 5 } }, "Run command: ls"],
  [{ tool: "Bash", arguments: { command: "ls", timeout: "5" } }, null],
  [{ tool: "create_issue", arguments: { description: "x" } }, null],
  [{ tool: "delete", arguments: { everything_in: "/home" } }, null],
  [
    { tool: "Bash", arguments: { command: "echo Grüße – Привет" } },
    "Run command: echo Grüße – Привет",
  ],
  [{ tool: "Bash", arguments: { command: "curl https://аррӏе.example" } }, null],
  [{ tool: "Bash", arguments: { command: "curl https://git.example\u2215x.evil" } }, null],
  [{ tool: "Bash", arguments: { command: "rm a\u3164b" } }, null],
  [{ tool: "Bash", arguments: { command: "echo “ a ; ls ; b ”" } }, null],
  [{ tool: "Bash", arguments: { command: "rm a\u00A0b" } }, null],
  [{ tool: "search_replace", arguments: { path: "a" } }, "search replace: a"],
  [{ tool: "Bash", arguments: { command: "ls ".repeat(40) } }, null],
  [{ tool: "Bash", arguments: { command: "PGPASSWORD=correct-horse psql" } }, null],
  [null, null],
])("summary of %j", (given, summary) => {
  expect(summarizeApprovalRequest(given)).toBe(summary);
});

test("short texts", () => {
  expect(["my-cool app", "Backend", "?!", "a𝒳"].map(projectMark)).toEqual(["MC", "BA", "Z", "A"]);
  // Half a minute still reads as one minute, and zero means that no estimate is known.
  expect([30, 3600, 5400, 0].map(zanvoLiveEtaText)).toEqual(["1m", "1h", "1h30m", null]);
  expect([0.004, 150.4, 0].map(costTextOf)).toEqual(["~<$0.01", "~$150", null]);
  expect(zanvoLiveSummaryText({ running: 2, needsYou: 1 })).toBe("2 running · 1 needs you");
  // Each emoji takes two UTF-16 units, so fifty make 100, over the limit of 80. The dots leave 77
  // units, which hold 38 whole emoji; the cut must not split the next one.
  expect(cleanText("😀".repeat(50), "")).toBe(`${"😀".repeat(38)}...`);
});

test("the newest 20 recorded events are kept, once each and only for their account", async () => {
  await openFreshAccount();
  const record = (at: number) =>
    recordZanvoLiveActivity({ id: `e${at}`, kind: "other", text: "Done", at });
  const newestFirst = Array.from({ length: 21 }, (_, index) => 21 - index);
  // Event 21 is recorded twice and must appear once. Event 1 arrives when twenty newer ones are
  // already held, so it is dropped.
  for (const at of [...newestFirst, 21]) record(at);
  expect(getRecordedZanvoLiveActivity().map(({ at }) => at)).toEqual(newestFirst.slice(0, 20));
  await openFreshAccount();
  expect(getRecordedZanvoLiveActivity()).toEqual([]);
});

test("another session's request is not offered under the waiting session's name", () => {
  // The request id equals that of the waiting session's own request, so only the comparison of
  // session ids can tell them apart.
  const approvalCandidates = [{ sessionId: "b", requestId: "r1", request }];
  expect(build({ sessions: [waiting("a")], approvalCandidates }).approval).toBeNull();
});

// The approval stays in the part meant for the unlocked phone, so hiding applies to the public
// copy alone.
test("a hidden summary offers no approval on the lock screen", () => {
  const json = serializeZanvoLiveNotification(
    build({ privacy: "hidden", sessions: [waiting("a")] }),
  );
  expect(JSON.parse(json)).toMatchObject({
    approval: { requestId: "r1" },
    publicVersion: { approval: null },
  });
});
