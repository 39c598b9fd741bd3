/*
 * Builds short transcripts from row helpers, runs them through the whole projection, and compares
 * the store messages and state that come out. Most cases go through buildStoreMessages, so they
 * also cover the ledger, the usage totals and the turn routes behind it; the workflow rail and the
 * realtime notification are also called directly. The order of the records matters throughout,
 * because running counts, turn ends and loop rounds depend on what came before. Many expectations
 * use toMatchObject, which ignores extra properties but still requires arrays to have the stated
 * length.
 */
import { describe, expect, it } from "vitest";
import {
  agentText,
  event,
  gateStart,
  messagesOf,
  notice,
  toolStart,
  transcript,
  turnEnd,
  turnStart,
  userText,
} from "../testing/transcriptRows";
import { normalizeSseNotification } from "./notificationRecords";
import { buildStoreMessages } from "./storeMessages";
import { projectSessionTurnUsage } from "./turnUsage";
import {
  workflowCompletionFromCommandRuntime,
  workflowCompletionText,
  workflowStartFromCommandRuntime,
  workflowStartFromUserMessage,
  workflowStartText,
} from "./workflowRail";
import { applyWorkflowRailPresentation } from "./workflowRailPresentation";

/**
 * The second argument overrides envelope fields such as turn and time, which the cases below use
 * to move a call to another turn or date.
 */
const usage = (fields: object, envelope = {}) => event({ t: "usage", ...fields }, envelope);
const runtime = (fields: object) => event({ t: "command-runtime", ...fields });
const build = (...records: unknown[]) => buildStoreMessages(transcript(...records));

describe("buildStoreMessages", () => {
  // The leading null gets no position, while the notification and the runtime row each get one
  // although neither becomes a message. Positions therefore cannot be matched to messages by
  // index.
  it("keeps a position for rows that yield no message, and none for absent rows", () => {
    const rows = transcript(
      event({ t: "notification", category: "c", title: "T", body: "" }),
      runtime({ btwActive: true }),
    );
    expect(buildStoreMessages([null, ...rows])).toEqual({
      messages: [],
      conversationMessagePositions: [
        { id: "m1", seq: 1 },
        { id: "m2", seq: 2 },
      ],
      latestUsage: null,
      commandRuntime: { btwActive: true },
      notifications: [{ id: "e1", seq: 1, createdAt: 1000, category: "c", title: "T", body: "" }],
    });
  });

  // The sum runs 100, then 150, and turns unknown at the empty call, so "d" carries nothing. The
  // user message "e" starts a new sum, which lets "f" show 7 instead of staying unknown.
  it("counts a turn's completion tokens until a call does not report them", () => {
    const messages = messagesOf(
      userText("a"),
      usage({ completionTokens: 100 }),
      agentText("b"),
      usage({ completionTokens: 50 }),
      toolStart("c", "x"),
      usage({}),
      agentText("d"),
      userText("e"),
      usage({ completionTokens: 7 }),
      agentText("f"),
    );
    expect(messages.map(({ turnTokens }) => turnTokens)).toEqual([
      undefined,
      100,
      150,
      undefined,
      undefined,
      7,
    ]);
  });

  it("stamps a user message with its turn's route, unless the turn had two", () => {
    // A plain object used as a map would find an inherited member under this turn name, so it
    // checks that turns are looked up among real entries.
    const turn = { turn: "constructor" };
    const [user] = messagesOf(
      userText("a"),
      agentText("b", turn),
      usage({ model: "m1", reasoningEffort: "low" }, turn),
      usage({ model: "m2", reasoningEffort: "low" }, turn),
      usage({ model: "m1" }, turn),
    );
    // The effort was "low" twice and missing once, and a missing value is no conflict. The model
    // changed from m1 to m2, and the later return to m1 does not settle it again.
    expect(user?.turnReasoningEffort).toBe("low");
    expect(user).not.toHaveProperty("turnModel");
  });

  // Most rows pair a notice with the turn's end that reports the same outcome, in that order. The
  // end must add no second message, though it may change the one already there, as when
  // "cancelled" turns a lost outcome into the user's stop.
  it.each<[string, unknown[], object[]]>([
    [
      "a user's stop",
      [notice("turn.stopped", "error", "Stopped"), turnEnd("outcome-unknown")],
      [{ kind: "agent-event", userStopped: true, closesTurn: true }],
    ],
    [
      "an error",
      [notice("turn.failed", "error", "Disk full"), turnEnd("failed")],
      [{ text: "Disk full", closesTurn: true }],
    ],
    [
      "exhaustion",
      [notice("turn.exhausted", "warning", "Out"), turnEnd("exhausted")],
      [{ text: "Out" }],
    ],
    [
      "a stop that only the turn's end reports",
      [notice("turn.outcome-unknown", "error", "Lost"), turnEnd("cancelled")],
      [{ kind: "agent-event", userStopped: true }],
    ],
    [
      "an unknown outcome that nobody asked for",
      [turnEnd("outcome-unknown")],
      [{ kind: "agent-error" }],
    ],
    [
      "each of two errors",
      [notice("a", "error", "First"), notice("b", "error", "Second")],
      [{ text: "First" }, { text: "Second" }],
    ],
  ])("shows %s once", (_name, records, expected) => {
    // The length of the expected array is what proves "once": a duplicate message would fail here
    // even if its fields matched.
    expect(messagesOf(...records)).toMatchObject(expected);
  });

  // Both gates are in the transcript when it is read, but only g1 lies before the end. A gate
  // opened later must not be closed by an end that is already past.
  it("marks only the gates that their turn's end followed", () => {
    const messages = messagesOf(gateStart("g1", "x"), turnEnd("completed"), gateStart("g2", "x"));
    expect(messages.map(({ turnTerminal }) => turnTerminal)).toEqual([true, undefined]);
  });

  it("shows copied history as inert and counts nothing of it", () => {
    // The rows get the sequence numbers 1 to 8, so a fence of 7 leaves just "own" outside the
    // copied part.
    const rows = transcript(
      userText("a"),
      turnStart({ acceptedMessageId: "msg_source" }),
      toolStart("c", "x"),
      gateStart("g", "x"),
      usage({}),
      runtime({ btwActive: true }),
      event({ t: "notification", category: "c", title: "T" }),
      userText("own"),
    );
    const { messages, conversationMessagePositions, ...state } = buildStoreMessages(rows, 7, {
      msg_source: "m1",
    });
    // The copied part held usage, a runtime state and a notification. None of them may show up in
    // the fork's own state, so a lone null latestUsage is left.
    expect(state).toEqual({ latestUsage: null });
    // The copied rows keep their positions, including the four that yield no message.
    expect(conversationMessagePositions).toHaveLength(8);
    expect(messages).toMatchObject([
      { historicalFork: true },
      {
        retrySourceMessageId: "m1",
        tool: { state: "outcome-unrecorded", outcomeUnrecorded: true },
      },
      { turnTerminal: true, tool: { permission: { status: "cancelled" } } },
      expect.not.objectContaining({ historicalFork: true }),
    ]);
  });
});

describe("usage", () => {
  // Three calls, each with one flaw: a percentage over 100, a prompt count that is no number, and
  // a blank provider. A flaw costs only its own field, so the completion tokens still add up to 3.
  it("sums by provider and model, and a sum stays known only while every term is", () => {
    const call = { providerId: "p", model: "m", promptTokens: 10, completionTokens: 1 };
    const { reducerState, latestUsage } = build(
      usage(
        {
          ...call,
          cost: { totalMicros: 0 },
          contextWindow: { usedPercent: 101, thresholdPercent: 12.5 },
        },
        { time: 9000 },
      ),
      usage({ ...call, promptTokens: "many", isEstimated: true }, { time: 9000 }),
      usage({ ...call, providerId: " ", callPurpose: "\u0085" }),
    );
    const totals = reducerState?.zodaUsage?.session;
    // The unreadable prompt count makes the session sum null. Costs follow another rule: the
    // reported cost of 0 is kept as known, and knownCostCalls tells that it covers one of the two
    // calls.
    expect(totals).toMatchObject({
      modelCalls: 3,
      promptTokens: null,
      completionTokens: 3,
      estimatedCalls: 1,
      lastContextCall: { contextWindow: { usedPercent: null, thresholdPercent: 12.5 } },
      providerModelBuckets: [
        { providerId: "p", modelCalls: 2, costMicros: 0, knownCostCalls: 1 },
        { providerId: null, promptTokens: 10 },
      ],
    });
    // No call in this bucket reported a cost, and leaving the field out keeps that apart from a
    // cost of 0.
    expect(totals?.providerModelBuckets[1]).not.toHaveProperty("costMicros");
    // The purpose holds just the control character U+0085, which trim() does not remove, so
    // trimming alone would let it through as a value.
    expect(reducerState?.zodaUsage?.last).not.toHaveProperty("callPurpose");
    // The first two calls share the time 9000. Seeing 10 here, and not null, shows that a tie
    // keeps the earlier call.
    expect(latestUsage).toMatchObject({ inputTokens: 10, timestamp: 9000 });
  });

  it("adds up the costs of each model, and observes a repeated row once", () => {
    const call = (model: string, totalMicros: number) => usage({ model, cost: { totalMicros } });
    const rows = transcript(call("a", 1), call("b", 2), call("a", 4));
    expect(
      buildStoreMessages(rows).reducerState?.zodaUsage?.session.providerModelBuckets,
    ).toMatchObject([
      { model: "a", costMicros: 5 },
      { model: "b", costMicros: 2 },
    ]);
    // Six rows go in, but the second three are the same rows again. Counting them twice would
    // double the cost of a turn.
    expect(projectSessionTurnUsage([...rows, ...rows]).observations).toHaveLength(3);
  });

  // Subtracting would give -8 ms. The turn stays in the result and just its duration is unknown.
  it("gives no duration to a turn that ends before it starts", () => {
    const rows = transcript(turnStart({}, { time: 9 }), turnEnd("completed", { time: 1 }));
    expect(projectSessionTurnUsage(rows).turns.get("t1")?.elapsedMs).toBeNull();
  });

  it("times a turn only when it has exactly one start and one end", () => {
    // As a key of a plain object this name would set the prototype instead of adding an entry, so
    // the turn would vanish from the result.
    const twice = { turn: "__proto__", time: 1 };
    const turnUsage = build(
      turnStart({ acceptedMessageId: "a" }, { time: 100 }),
      notice("provider.retry", "detail", ""),
      turnEnd("completed", { time: 350 }),
      turnStart({ acceptedMessageId: "b" }, twice),
      turnStart({}, twice),
      turnStart({}, twice),
      usage({ callPurpose: "cache-keepalive" }, { turn: "idle" }),
    ).reducerState?.zodaTurnUsage;
    // The first turn has one start and one end, so 350 - 100 gives 250. The second has three
    // starts and no end, which leaves its times unknown and also drops the message id that one of
    // the starts named.
    expect([...(turnUsage?.turns.values() ?? [])]).toEqual([
      {
        turnId: "t1",
        acceptedMessageId: "a",
        startedAt: 100,
        completedAt: 350,
        elapsedMs: 250,
        outcome: "completed",
        retryNotices: 1,
      },
      {
        turnId: "__proto__",
        startedAt: null,
        completedAt: null,
        elapsedMs: null,
        outcome: null,
        retryNotices: 0,
      },
    ]);
    // The keepalive call is still observed, but it belongs to no turn, and "idle" does not appear
    // among the turns above.
    expect(turnUsage?.observations).toMatchObject([{ turnId: null, timestamp: 7000 }]);
  });
});

describe("workflow rails", () => {
  // The loop opens without naming a round, moves to round 2, thinks, and then reports itself done.
  // It holds no turn end, so each test decides how the turn finishes.
  const loop = [
    runtime({ loopActive: true, loopCount: 2 }),
    agentText("one"),
    runtime({ loopRound: 2 }),
    agentText("two"),
    event({ t: "text", text: "hm", thinking: true }),
    runtime({ loopActive: false, loopStatus: "done", loopRound: 2, loopCount: 2 }),
  ];

  // An open loop without a round counts as round 1. The completion goes to "two", although the
  // thinking after it is the last message of the loop.
  it("stamps a loop's rounds, and its completion on the last answer", () => {
    const { messages, commandRuntime } = build(...loop, turnEnd("completed"));
    expect(
      messages.map(({ workflowRound, workflowStart, workflowCompletion }) => [
        workflowRound,
        workflowStart && workflowStartText(workflowStart),
        workflowCompletion && workflowCompletionText(workflowCompletion),
      ]),
    ).toEqual([
      [1, "Loop started · ×2", undefined],
      [2, "Loop started · ×2", "Loop completed · 2/2"],
      [2, "Loop started · ×2", undefined],
    ]);
    // The final row still names round 2, yet the merged state has no loopRound once the loop is
    // over.
    expect(commandRuntime).toEqual({ loopActive: false, loopStatus: "done", loopCount: 2 });
  });

  it.each<[string, unknown[], object | null, boolean]>([
    ["has completed", [], null, true],
    ["reported an error", [notice("x", "error", "No")], null, false],
    ["runs another loop", [], { loopActive: true }, false],
  ])("shows a completion only when it holds: a turn that %s", (_name, more, state, isShown) => {
    // The opening message has the role of a user, so the loop belongs to a turn with a request
    // before it. The state passed next to it stands for what runs now, apart from the transcript.
    const messages = messagesOf(agentText("go", { role: "user" }), ...loop, ...more);
    const shown = applyWorkflowRailPresentation(messages, state);
    expect(shown.some(({ workflowCompletion }) => workflowCompletion)).toBe(isShown);
  });

  // The first loop ended as "done". Kept after a restart, that status would make the running loop
  // look finished.
  it("does not let a new loop inherit the status of the one before", () => {
    expect(build(...loop, runtime({ loopActive: true })).commandRuntime).not.toHaveProperty(
      "loopStatus",
    );
  });

  // The loop reported itself done before the turn was cancelled, and the cancellation outweighs
  // it: the rail ends on the last message and the completion is taken away.
  it("ends the rail of a turn that did not complete on its last message", () => {
    const shown = applyWorkflowRailPresentation(messagesOf(...loop, turnEnd("cancelled")), null);
    expect(shown.map(({ workflowRailEnd }) => workflowRailEnd)).toEqual([false, false, true]);
    expect(shown.some(({ workflowCompletion }) => workflowCompletion)).toBe(false);
  });

  it("puts streaming text on the running rail, with its round", () => {
    const base = { seq: null, createdAt: 0, kind: "agent-text" };
    const messages = [
      { ...base, id: "before" },
      {
        ...base,
        id: "user",
        kind: "user-text",
        turn: " t ",
        meta: { agentFlags: [{ command: "/loop", owner: "zanvo" }] },
      },
      { ...base, id: "live", isStreaming: true },
    ];
    const shown = applyWorkflowRailPresentation(messages, {
      loopActive: true,
      loopCount: 3,
      loopRound: 2,
    });
    // Messages off the rail come back as the same objects, not as copies, so comparing by identity
    // still finds them unchanged.
    expect(shown[0]).toBe(messages[0]);
    expect(shown[1]).toBe(messages[1]);
    // The live message holds no round or start of its own. Both come from the runtime state, and
    // the rail stays open because the loop is still active.
    expect(shown[2]).toMatchObject({
      workflowRailEnd: false,
      workflowRound: 2,
      workflowStart: { detail: "×3" },
    });
  });

  // The rows fix the precedence between commands: an active goal comes before a loop, whose count
  // then reads as its budget, while a paused goal gives way to the subagent. A schedule has a
  // start and a completion at once.
  it.each([
    [
      { goalActive: true, goalStatus: "running", loopActive: true, loopCount: 4 },
      "Goal started · budget ×4",
      null,
    ],
    [{ goalActive: true, goalStatus: "paused", subagentActive: true }, "Subagent started", null],
    [{ goalStatus: "complete" }, null, "Goal completed"],
    [{ scheduleActive: true, scheduleStatus: "scheduled" }, "Schedule started", "Schedule saved"],
  ])("labels the runtime state %j", (state, started, completed) => {
    const start = workflowStartFromCommandRuntime(state);
    const completion = workflowCompletionFromCommandRuntime(state);
    expect(start && workflowStartText(start)).toBe(started);
    expect(completion && workflowCompletionText(completion)).toBe(completed);
  });

  it("reads only the product's own flags of a user message", () => {
    // The second flag names no owner and is recognised by the prefix of its id. Case and
    // surrounding spaces do not matter in the command or the id.
    const agentFlags = [
      { command: "/goal", owner: "other" },
      { command: " /LOOP ", id: "Zanvo:loop", count: 2 },
    ];
    expect(workflowStartFromUserMessage({ agentFlags })).toEqual({
      command: "/loop",
      label: "Loop",
      detail: "×2",
    });
  });
});

it("reads a realtime notification, and drops an incomplete one", () => {
  const record = {
    id: "n",
    category: "c",
    title: "T",
    targetOs: [" ios ", "", "ios", 5],
    executionCommunication: {},
  };
  // A realtime record belongs to no row, hence seq 0. The list is trimmed, loses its blank,
  // repeated and non-string entries, and the empty executionCommunication is left out.
  expect(normalizeSseNotification(record)).toEqual({
    id: "n",
    seq: 0,
    category: "c",
    title: "T",
    targetOs: ["ios"],
  });
  expect(normalizeSseNotification({ ...record, title: "" })).toBeNull();
});
