/*
 * Checks how a flat list of transcript rows becomes one message per tool call, and which
 * permission requests still wait for the user. Cases build rows with the transcriptRows helpers,
 * turn them into store messages with messagesOf, and hand that list to buildInvocations and to the
 * readers of pending and resolved gates. The order of rows carries the meaning, as a call is
 * judged by what comes before and after it. Expected times follow from position too: the first row
 * is stamped 1000, the second 2000, the third 3000.
 */
import { describe, expect, it } from "vitest";
import { applyWorkflowRailPresentation } from "../messages/workflowRailPresentation";
import {
  agentText,
  event,
  gateAnswer,
  gateStart,
  messagesOf,
  notice,
  toolEnd,
  toolStart,
  turnEnd,
  turnStart,
  userText,
} from "../testing/transcriptRows";
import { buildInvocations } from "./invocations";
import { pendingPermissionGates, resolvedPermissionGateIds } from "./permissionGates";
import { readTranscript } from "./readTranscript";

const invocationsOf = (...records: unknown[]) => buildInvocations(messagesOf(...records));
const bash = (call: string, command: string) => toolStart(call, "znv_bash", { command });
const gate = (number: number, command: string, fields = {}) =>
  gateStart(`zoda:bash:${number}`, "znv_bash", { command }, fields);
/**
 * Settles the id zoda:bash:1 whatever the command was, so a case has to open its request with the
 * number 1.
 */
const answer = (permissions: Record<string, unknown>) => gateAnswer("zoda:bash:1", permissions);
const plan = toolStart("zoda:plan:1", "zoda_plan_review");

describe("pairing", () => {
  // A call that was left without an end closes at its own start time, 1000, not at the time of the
  // row that gave it up.
  const left = { state: "error", result: "Tool stopped before finishing.", completedAt: 1000 };

  // The rows of each case follow a call stamped 1000 in the default turn. A second end replaces
  // the first, except the marker of a restart, which leaves the result "one" in place. A new turn
  // of the session's own agent gives the call up, but a helper's turn does not, nor does an answer
  // within the same turn. A failed turn closes the call at the notice's time, 2000.
  it.each<[string, unknown[], object]>([
    ["nothing but user input", [userText("a")], { state: "running", completedAt: null }],
    [
      "its end",
      [toolEnd("c", "out")],
      {
        name: "znv_bash",
        input: { command: "grep x" },
        state: "completed",
        result: "out",
        createdAt: 1000,
        completedAt: 2000,
      },
    ],
    ["two ends", [toolEnd("c", "one"), toolEnd("c", "two")], { result: "two" }],
    [
      "a resumed end",
      [toolEnd("c", "one"), toolEnd("c", '{"resumedAfterRestart":true}')],
      { result: "one" },
    ],
    [
      "a benign exit",
      [toolEnd("c", { exitZoda: 1 })],
      { state: "completed", exitNote: "no match" },
    ],
    ["a later turn", [agentText("a", { turn: "t2" })], left],
    ["a message that steers its turn", [userText("a"), agentText("b")], { state: "running" }],
    ["a helper's turn", [agentText("a", { agent: "helper", turn: "h1" })], { state: "running" }],
    [
      "a failed turn",
      [notice("turn.failed", "error", "No")],
      { state: "error", result: "Tool stopped because the turn failed.", completedAt: 2000 },
    ],
    ["a passing error", [notice("provider.retry", "error", "No")], { state: "running" }],
    [
      "the user's stop",
      [notice("turn.stopped", "warning", "Turn stopped before finishing.")],
      { state: "stopped" },
    ],
  ])("a call followed by %s", (_name, records, tool) => {
    expect(invocationsOf(bash("c", "grep x"), ...records)[0]?.tool).toMatchObject(tool);
  });

  it("gives up a call without a turn once newer input was answered", () => {
    // Without a turn there is nothing to compare with a later turn, so the order of user input
    // decides. The message "a" at index 1 counts once a row that is no user message follows it;
    // then 1 is greater than the call's index 0, and the call is closed.
    const unbound = event({ t: "tool-call-start", call: "c", name: "znv_bash" }, { turn: null });
    expect(invocationsOf(unbound, userText("a"))[0]?.tool?.state).toBe("running");
    expect(invocationsOf(unbound, userText("a"), agentText("b"))[0]?.tool).toMatchObject(left);
  });

  it.each([
    ["answered", "completed"],
    ["cancelled", "stopped"],
    ["superseded", "stopped"],
  ])("shows a question that was %s as %s", (state, shown) => {
    const [question] = invocationsOf(toolStart("q", "znv_ask"), toolEnd("q", { state }));
    expect(question?.tool?.state).toBe(shown);
  });

  it("leaves a call running when its turn's error came before it", () => {
    // The notice is stamped 1000 and the call 2000, so that failure cannot have ended the call. It
    // also keeps runnerGone from closing it, which would happen if the turn had no recorded end.
    const messages = messagesOf(notice("turn.failed", "error", "No"), bash("c", "ls"));
    expect(buildInvocations(messages, { runnerGone: true })[1]?.tool?.state).toBe("running");
  });
});

describe("gates", () => {
  it("attaches a waiting gate to the newest earlier call with its input, and changes no input message", () => {
    // Calls a, b and d all run "ls", but d starts after the gate, so b is the newest one that can
    // have asked. The gate itself gets no row, which leaves four entries.
    const messages = messagesOf(
      bash("a", "ls"),
      bash("b", "ls"),
      bash("c", "rm"),
      gate(1, "ls", { description: "List" }),
      bash("d", "ls"),
    );
    // Rows that belong to no call are passed through as the same objects, and approvals are
    // attached to the output afterwards, so a change in place could reach the caller's list.
    const before = structuredClone(messages);
    expect(buildInvocations(messages).map(({ tool }) => tool?.permission)).toEqual([
      undefined,
      {
        id: "zoda:bash:1",
        status: "pending",
        tool: "znv_bash",
        arguments: { command: "ls" },
        description: "List",
      },
      undefined,
      undefined,
    ]);
    expect(messages).toEqual(before);
  });

  const start = (call: string, name: string, args: object, envelope?: Record<string, string>) =>
    event({ t: "tool-call-start", call, name, args, title: "znv_bash" }, envelope);
  const ls = { command: "ls" };

  // In the first four cases the command matches, so the turn, the agent or the turn's end keeps
  // the gate off. In the last one the coverage matches but the command differs, and coverage rules
  // out the fallback to another input.
  it.each<[string, unknown[]]>([
    ["another turn's call", [start("a", "znv_bash", ls, { turn: "t0" }), gate(1, "ls")]],
    ["another agent's call", [start("a", "znv_bash", ls, { agent: "helper" }), gate(1, "ls")]],
    ["a call whose turn completed", [bash("a", "ls"), gate(1, "ls"), turnEnd("completed")]],
    [
      "a call whose turn failed",
      [bash("a", "ls"), gate(1, "ls"), notice("turn.failed", "error", "No")],
    ],
    [
      "another command with the same coverage",
      [
        toolStart("a", "znv_bash", { ...ls, verificationCoverage: 1 }),
        gateStart("g", "znv_bash", { command: "rm", verificationCoverage: 1 }),
      ],
    ],
  ])("attaches no waiting gate to %s", (_name, records) => {
    expect(invocationsOf(...records).filter(({ tool }) => tool?.permission)).toEqual([]);
  });

  it("limits a sub-agent's lasting approval to its run", () => {
    const helper = { agent: "helper" };
    // The same decision gives the scope "session" when the session's own agent asked, as a later
    // table shows.
    const [call] = invocationsOf(
      start("a", "znv_bash", ls, helper),
      start("zoda:bash:1", "zoda_permission", ls, helper),
      answer({ result: "approved", decision: "approved_for_session" }),
    );
    expect(call?.tool?.permission?.scope).toBe("run");
  });

  it("tells calls apart that were made at the same time", () => {
    const targets = [{ target: "staging" }, { target: "production" }];
    // Both calls start before either request, so taking the newest call of the tool would give
    // staging's request to production; the arguments have to pair them.
    const calls = invocationsOf(
      ...targets.map((target, index) => toolStart(`c${index}`, "deploy", target)),
      ...targets.map((target, index) => gateStart(`zoda:deploy:${index}`, "deploy", target)),
    );
    expect(calls.map(({ tool }) => tool?.permission?.arguments)).toEqual(targets);
  });

  it("falls back to another input, but never with verification coverage", () => {
    expect(invocationsOf(bash("a", "ls"), gate(1, "rm"))[0]?.tool?.permission?.arguments).toEqual({
      command: "rm",
    });
    const covered = (files: string[]) => ({ command: "ls", verificationCoverage: { files } });
    const calls = [
      toolStart("a", "znv_bash", covered(["x"])),
      toolStart("b", "znv_bash", covered(["y"])),
      bash("c", "ls"),
    ];
    // Call c has no coverage and comes last, yet a gate that covers "z" does not fall back to it.
    // A gate that covers "x" finds a, past the newer b and c.
    const attached = (files: string[]) =>
      invocationsOf(...calls, gateStart("g", "znv_bash", covered(files)))
        .filter(({ tool }) => tool?.permission)
        .map(({ tool }) => tool?.id);
    expect(attached(["x"])).toEqual(["a"]);
    expect(attached(["z"])).toEqual([]);
  });

  it.each<[Record<string, unknown>, object]>([
    [
      { result: "approved", decision: "approved" },
      { status: "approved", scope: "once" },
    ],
    [{ result: "approved", decision: "approved_for_session" }, { scope: "session" }],
    [
      { result: "denied", reason: "Approval request EXPIRED" },
      { status: "expired", expiredAt: 3000 },
    ],
  ])("attaches the answer %j", (permissions, permission) => {
    // An array pattern also fixes the length, so this shows that a gate whose answer sits on the
    // call leaves no row of its own, even if it expired.
    expect(invocationsOf(bash("a", "ls"), gate(1, "ls"), answer(permissions))).toMatchObject([
      { tool: { permission } },
    ]);
  });

  // A reason is put on one line and cut to 160 characters, 157 and three dots. The emoji takes two
  // UTF-16 units, the 157th and 158th, so a plain cut would keep half of it; it is dropped whole
  // and 156 remain. An end without a start still gets its line, with the tool's name read from the
  // id.
  it.each<[unknown[], string]>([
    [[gate(1, "ls"), answer({ result: "denied", reason: " not\n now " })], "Denied Bash: not now"],
    [[gate(1, "ls"), answer({ result: "denied", decision: "abort" })], "Stopped Bash"],
    [
      [gate(1, "ls"), answer({ result: "denied", reason: "x".repeat(200) })],
      `Denied Bash: ${"x".repeat(157)}...`,
    ],
    [
      [gate(1, "ls"), answer({ result: "denied", reason: `${"x".repeat(156)}😀 please` })],
      `Denied Bash: ${"x".repeat(156)}...`,
    ],
    [[toolEnd("zoda:memory_write:1", null, { name: "zoda_permission" })], "Denied Memory Write"],
    [
      [plan, gateAnswer("zoda:plan:1", { result: "approved", mode: "acceptEdits" })],
      "Plan approved with edits enabled",
    ],
    [[plan, gateAnswer("zoda:plan:1", { result: "denied" })], "Plan rejected"],
  ])("replaces a settled gate by one line (%#)", (records, text) => {
    const [line] = invocationsOf(...records);
    expect(line).toMatchObject({ kind: "system", text });
    expect(line).not.toHaveProperty("tool");
  });

  it("does not run a plan review again that the store marked as dismissed", () => {
    // Changes the state of the start without adding an end, so that state has to survive the
    // merge; an untouched plan review without an end is running.
    const dismissed = messagesOf(plan).map((message) => ({
      ...message,
      tool: message.tool && { ...message.tool, state: "completed" },
    }));
    expect(invocationsOf(plan)[0]?.tool?.state).toBe("running");
    expect(buildInvocations(dismissed)[0]?.tool?.state).toBe("completed");
    expect(pendingPermissionGates(dismissed)).toEqual([]);
  });

  it("lists each waiting request once, named by its latest gate", () => {
    // Gates 7 and 3 ask for the same command and count as one request, named by the higher number
    // although 3 comes later in the list. An id without a readable tool name, "odd", falls back to
    // "tool". The last gate expires at 50 and the list is read at 50, so the limit itself already
    // counts as expired.
    const messages = messagesOf(
      gate(7, "ls"),
      gate(3, "ls"),
      gate(5, "rm"),
      gateStart("CODE:znv_edit:/a:1", "x"),
      plan,
      gateStart("odd", "x"),
      gateStart("zoda:fetch:1", "x", {}, { expiresAt: 50 }),
    );
    expect(pendingPermissionGates(messages, 50)).toMatchObject([
      {
        id: "zoda:bash:7",
        toolName: "znv_bash",
        toolInput: { command: "ls" },
        agentId: "agent_root",
      },
      { id: "zoda:bash:5", toolInput: { command: "rm" } },
      { toolName: "znv_edit" },
      { toolName: "zoda_plan_review" },
      { toolName: "tool" },
    ]);
    expect(resolvedPermissionGateIds(messages)).toEqual([]);
  });

  const later = { turn: "t2" };
  const helper = { agent: "helper", turn: "h1" };

  // A request is over when the agent answers a newer message in a new turn. A message that starts
  // with "/btw" is answered on the side, and the turn that answers it does not count. In the case
  // behind another message, turnStart ties t2 to "/btw why?" before "b" arrives, so the text in t2
  // is no answer to "b".
  it.each<[string, unknown[], "waits" | "is over"]>([
    ["was answered in another turn", [userText("a"), agentText("b", later)], "is over"],
    ["waits for the turn", [userText("a")], "waits"],
    ["steered the turn", [userText("a"), agentText("b")], "waits"],
    [
      "was answered on the side, as was the next",
      [userText("/btw"), userText("/btw"), agentText("b", later), agentText("c", { turn: "t3" })],
      "waits",
    ],
    [
      "waits while another is answered on the side",
      [userText("a"), userText("/btw why?"), agentText("b", later)],
      "waits",
    ],
    [
      "is answered on the side behind another message",
      [userText("/btw why?"), turnStart({}, later), userText("b"), agentText("c", later)],
      "waits",
    ],
    [
      "was answered before one on the side",
      [userText("a"), agentText("b", later), userText("/btw"), agentText("c", { turn: "t3" })],
      "is over",
    ],
    [
      "led to a turn that failed at once",
      [userText("a"), event({ t: "service", text: "No" }, later)],
      "waits",
    ],
    ["came before a sub-agent's report", [userText("a"), agentText("b", helper)], "waits"],
    ["came before a late row", [userText("a"), agentText("b", { turn: "t0" })], "waits"],
    [
      "was answered before the turn went on",
      [userText("a"), agentText("b", later), agentText("c")],
      "waits",
    ],
    [
      "led to the same request",
      [userText("a"), start("zoda:bash:1", "zoda_permission", ls, later)],
      "waits",
    ],
  ])("after a message that %s, an earlier request %s", (_name, records, state) => {
    // The early text makes t0 a turn that was seen before, so the case of a late row tests a
    // return to an old turn and not the start of a new one.
    const before = [agentText("early", { turn: "t0" }), userText("go")];
    const messages = messagesOf(...before, gate(1, "ls"), ...records);
    const count = state === "waits" ? 1 : 0;
    expect(pendingPermissionGates(messages)).toHaveLength(count);
    expect(readTranscript(messages).pendingGates()).toHaveLength(count);
  });

  it.each<[string, unknown]>([
    ["was allowed", answer({ result: "approved", decision: "approved" })],
    ["was denied", answer({ result: "denied" })],
    ["ended with its turn", turnEnd("failed")],
    ["was forgotten", userText("Hello?")],
  ])("a restarted agent can give the id of a request that %s to its next one", (_name, outcome) => {
    const rm = { command: "rm" };
    // The id zoda:bash:1 is used for "ls" in the default turn and again for "rm" in t2. What
    // became of the first must not settle the second, or the user would not be asked about "rm".
    const messages = messagesOf(
      bash("a", "ls"),
      gate(1, "ls"),
      outcome,
      userText("Go on"),
      start("b", "znv_bash", rm, later),
      start("zoda:bash:1", "zoda_permission", rm, later),
    );
    expect(pendingPermissionGates(messages)).toMatchObject([{ toolInput: rm }]);
    expect(resolvedPermissionGateIds(messages)).toEqual([]);
    const { permission } =
      buildInvocations(messages).find(({ tool }) => tool?.id === "b")?.tool ?? {};
    expect(permission).toMatchObject({ id: "zoda:bash:1", status: "pending", arguments: rm });
  });

  it("ends a request that was made on the side with the next turn", () => {
    // The request belongs to t2, beside the main work in the default turn. Text "b" in the default
    // turn just carries that work on, so the request waits; text in t3 begins new work and ends
    // it.
    const ask = start("zoda:bash:1", "zoda_permission", ls, later);
    const asked = [agentText("a"), userText("/btw publish it"), ask, userText("Go on")];
    expect(pendingPermissionGates(messagesOf(...asked, agentText("b")))).toHaveLength(1);
    expect(pendingPermissionGates(messagesOf(...asked, agentText("b", { turn: "t3" })))).toEqual(
      [],
    );
  });

  it("ends a sub-agent's request with the turn of the agent that it works for, but not with others", () => {
    // The given turn replaces h1. With t1, the turn of the text "a", the request ends when t2
    // begins; with h1 it is in a turn of the helper's own, which t2 does not end.
    const ask = (turn: string) => start("zoda:bash:1", "zoda_permission", ls, { ...helper, turn });
    const waits = (turn: string) =>
      pendingPermissionGates(
        messagesOf(agentText("a"), ask(turn), userText("b"), agentText("c", later)),
      ).length > 0;
    expect([waits("t1"), waits("h1")]).toEqual([false, true]);
  });

  it.each([
    answer({ result: "denied" }),
    turnEnd("completed"),
    notice("turn.failed", "error", "No"),
  ])("settles a gate by its answer or its turn's end (%#)", (closer) => {
    const messages = messagesOf(gate(1, "ls"), closer);
    expect(pendingPermissionGates(messages)).toEqual([]);
    expect(resolvedPermissionGateIds(messages)).toEqual(["zoda:bash:1"]);
  });
});

it.each(["turn", "text"])("reads the field %s as absent if it is no text", (field) => {
  const messages = messagesOf(
    bash("a", "ls"),
    gate(1, "ls"),
    bash("b", "rm"),
    notice("turn.failed", "error", "No"),
    userText("Go on"),
    agentText("c", { turn: "t2" }),
    gate(2, "rm"),
    answer({ result: "denied" }),
  );
  const read = (value: unknown) => {
    // The first call stays unchanged, so one row keeps a real turn beside the changed ones.
    const changed = messages.map((message, index) =>
      index === 0 ? message : { ...message, [field]: value },
    );
    const results = [
      buildInvocations(changed),
      pendingPermissionGates(changed),
      applyWorkflowRailPresentation(changed, { loopActive: true }),
    ];
    // Drops the inserted value wherever it was merely copied into a result. What is left must be
    // the same for 0.5 and for undefined, so a difference means that the number was used as text
    // or as a turn.
    return JSON.stringify(results, (_key, each) => (each === value ? undefined : each));
  };
  expect(read(0.5)).toBe(read(undefined));
});
