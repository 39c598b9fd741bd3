/*
 * Checks what is read from a session's transcript: the state of its latest turn, the user input
 * that no turn took in, and the structured questions. Most cases are table rows that build a short
 * transcript from the event helpers and name only what differs from a shared baseline. The turn
 * state is computed both from the rows alone and with the store messages built from them, because
 * open gates are found by different code in each case and both must agree.
 */
import { describe, expect, it } from "vitest";
import { buildStoreMessages } from "../messages/storeMessages";
import {
  agentText,
  event,
  gateAnswer,
  gateStart,
  messagesOf,
  notice,
  toolStart,
  transcript,
  turnEnd,
  turnStart,
  userText,
} from "../testing/transcriptRows";
import { hasPendingStructuredQuestion, structuredQuestionFromMessage } from "./structuredQuestion";
import { computeTurnState, reconcileAuthoritativeSessionActivity } from "./turnState";
import { findUndeliveredMessages, sameUndelivered } from "./undeliveredMessages";

/**
 * The id serves as label and description too, so equal ids give wholly equal choices.
 */
const choices = (...ids: string[]) => ids.map((id) => ({ id, label: id, description: id }));
/**
 * A valid question. The cases below override single fields of it, so each outcome depends on the
 * fields that the case names.
 */
const question = {
  header: "H",
  question: "Q",
  choices: choices("a", "b"),
  recommended_choice_id: "a",
};
/**
 * The expected state of a session at rest. A case that expects `{}` must match it in all four
 * fields.
 */
const IDLE = { inFlight: false, attention: null, awaitingPermission: false, stopped: false };

describe("computeTurnState", () => {
  const start = turnStart();
  // This notice ends its turn, whereas the notice "x" with the same "error" presentation further
  // down leaves the turn in flight.
  const failure = notice("turn.failed", "error", "No");
  const degraded = event({ t: "provider-status", severity: "degraded" });
  const gate = gateStart("zoda:bash:1", "znv_bash");
  const awaiting = { inFlight: true, attention: "awaiting", awaitingPermission: true };

  // Each entry holds a name, the records in order, and the fields in which the state differs from
  // IDLE.
  it.each<[string, unknown[], object]>([
    ["input without a turn", [userText("a")], { inFlight: true }],
    ["a completed turn", [userText("a"), start, agentText("b"), turnEnd("completed")], {}],
    ["a failure without a turn end", [start, gate, failure], { attention: "error" }],
    ["input after that failure", [start, failure, userText("a")], { inFlight: true }],
    [
      "a stop notice",
      [start, notice("turn.stopped", "warning", "")],
      { attention: "warning", stopped: true },
    ],
    ["a cancelled turn", [start, turnEnd("Cancelled")], { stopped: true }],
    ["an exhausted turn", [start, turnEnd("exhausted")], { attention: "error" }],
    [
      "a warning inside the turn",
      [start, notice("x", "warning", ""), turnEnd("completed")],
      { attention: "warning" },
    ],
    ["a provider warning inside the turn", [start, degraded, turnEnd("completed")], {}],
    [
      "a provider warning after the turn",
      [start, turnEnd("completed"), degraded],
      { attention: "warning" },
    ],
    ["a failure of another turn", [turnStart({}, { turn: "t2" }), failure], { inFlight: true }],
    ["an error that does not end the turn", [start, notice("x", "error", "")], { inFlight: true }],
    ["a turn after a cancelled one", [start, turnEnd("cancelled"), start], { inFlight: true }],
    ["a turn after a failed one", [start, turnEnd("failed"), start], { inFlight: true }],
    ["a warning of an earlier turn", [notice("x", "warning", ""), start, turnEnd("completed")], {}],
    ["an open gate", [start, gate], awaiting],
    ["an open question", [start, toolStart("q", "znv_ask", question)], awaiting],
    ["a gate that its turn outlived", [start, gate, turnEnd("completed")], {}],
    [
      "an answered gate",
      [start, toolStart("zoda:plan:1", "zoda_plan_review"), gateAnswer("zoda:plan:1", {})],
      { inFlight: true },
    ],
  ])("reads %s alike with and without store messages", (_name, records, state) => {
    const rows = transcript(...records);
    expect(computeTurnState(rows)).toEqual({ ...IDLE, ...state });
    // With store messages, open gates come from the projected transcript instead of the scan over
    // the rows.
    expect(computeTurnState(rows, buildStoreMessages(rows).messages)).toEqual({
      ...IDLE,
      ...state,
    });
  });

  it("ignores copied history", () => {
    // The same two records without the fence are the "open gate" case above, which awaits an
    // answer.
    expect(computeTurnState(transcript(start, gate), messagesOf(start, gate), 2)).toEqual(IDLE);
    // Adds a text of the fork's own after the copied rows. An agent's text puts no turn in flight,
    // so the state stays idle.
    const forked = [start, gate, agentText("own")];
    expect(computeTurnState(transcript(...forked), messagesOf(...forked), 2)).toEqual(IDLE);
  });

  it("no longer waits for a question that the user wrote past", () => {
    // Only `awaitingPermission` is checked, because the turn has no end here and is still in
    // flight.
    const records = [start, toolStart("q", "znv_ask", question), userText("never mind")];
    expect(
      computeTurnState(transcript(...records), messagesOf(...records)).awaitingPermission,
    ).toBe(false);
  });

  it("clears the open turn of an inactive session only", () => {
    const active = { active: true, thinking: true };
    // An active session must come back as the same object, not as an equal copy.
    expect(reconcileAuthoritativeSessionActivity(active)).toBe(active);
    expect(reconcileAuthoritativeSessionActivity({ ...active, active: false })).toMatchObject({
      thinking: false,
      turnInFlight: false,
    });
  });
});

describe("findUndeliveredMessages", () => {
  const accepted = turnStart({ acceptedMessageId: "m1" });

  // Each entry holds a name, the records before the new input, the seq up to which rows are copied
  // history, and the expected kind. A finished turn that names an accepted message leads to
  // "resume", one without it to "resend", and so does input sent while a turn is still open.
  it.each<[string, unknown[], number, string | undefined]>([
    ["after an accepted turn", [userText("old"), accepted, turnEnd("completed")], 0, "resume"],
    ["after a turn without an accepted message", [turnStart(), turnEnd("completed")], 0, "resend"],
    ["during a turn", [accepted], 0, "resend"],
    [
      "during a later turn",
      [accepted, turnEnd("completed"), userText("old"), accepted],
      0,
      "resend",
    ],
    ["but not what a turn took in", [accepted, userText("old"), turnEnd("completed")], 0, "resume"],
    ["after copied history", [userText("old"), agentText("old")], 2, "resume"],
  ])("finds input %s", (_name, records, inertPrefixSeq, kind) => {
    // Adds the same three rows to each case: a text with its model, a blank text, and an agent row
    // whose role is "user".
    const rows = transcript(
      ...records,
      userText("a", { model: "m" }),
      userText(" "),
      agentText("b", { role: "user" }),
    );
    // An array inside `toMatchObject` must match in length, so this also proves that the blank
    // text and any "old" input are left out. The agent row with the user's role counts as input.
    expect(findUndeliveredMessages(rows, { inertPrefixSeq })).toMatchObject({
      kind,
      messages: [
        { text: "a", meta: { model: "m" } },
        { text: "b", meta: null },
      ],
    });
  });

  it("compares two findings by their messages", () => {
    const find = (...records: unknown[]) => findUndeliveredMessages(transcript(...records));
    // Each `find` works on rows of its own, so the findings must be compared by content and not by
    // identity.
    expect(sameUndelivered(find(userText("a")), find(userText("a")))).toBe(true);
    expect(sameUndelivered(find(userText("a")), find(accepted, userText("b")))).toBe(false);
  });

  it("skips what the daemon wrote in the user's name", () => {
    expect(
      findUndeliveredMessages(
        transcript(userText("a")).map((row) => ({ ...row, localId: "daemon:1" })),
      ),
    ).toBeNull();
  });
});

describe("structured questions", () => {
  // `input` is merged over the valid question. `tool` is merged last, so a case can replace the
  // state or add a result.
  const call = (input: object, tool: object = {}) => ({
    tool: { id: "q", name: "znv_ask", state: "running", input: { ...question, ...input }, ...tool },
  });

  // Choices may arrive as JSON text. Four of them, or none, are accepted only with
  // `native_runtime`, and none also needs `allow_custom_input`. Repeated ids and a recommendation
  // outside the choices are refused.
  it.each<[object, boolean]>([
    [{ choices: JSON.stringify(choices("a", "b", "c")) }, true],
    [{ choices: choices("a", "b", "c", "d") }, false],
    [{ choices: choices("a", "b", "c", "d"), native_runtime: true }, true],
    [
      { choices: [], native_runtime: true, allow_custom_input: true, recommended_choice_id: "" },
      true,
    ],
    [{ choices: [], native_runtime: true, recommended_choice_id: "" }, false],
    [{ choices: choices("a", "a") }, false],
    [{ recommended_choice_id: "z" }, false],
  ])("takes the input %j: %s", (input, valid) => {
    expect(structuredQuestionFromMessage(call(input)) !== null).toBe(valid);
  });

  // The answer's id is trimmed, and a result given as JSON text is parsed. A timeout or a failed
  // call makes the question stale, while a stopped call still leaves it pending.
  it.each<[object, object]>([
    [
      { result: { state: "answered", choice_id: " b " } },
      { state: "answered", selectedChoiceId: "b" },
    ],
    [{ result: '{"state":"timeout"}' }, { state: "stale" }],
    [{ state: "error" }, { state: "stale" }],
    [{ state: "stopped" }, { state: "pending" }],
  ])("reads the state of %j", (tool, expected) => {
    expect(structuredQuestionFromMessage(call({}, tool))).toMatchObject(expected);
  });

  it("finds a pending question inside groups, but not in copied history", () => {
    // The question lies two groups deep, so the search must descend through nested `tools`.
    expect(hasPendingStructuredQuestion([{ tools: [{ tools: [call({})] }] }])).toBe(true);
    expect(
      hasPendingStructuredQuestion([
        { ...call({}, { outcomeUnrecorded: true }), historicalFork: true },
      ]),
    ).toBe(false);
  });
});
