/*
 * Exercises the steps of forking a conversation: preparing the new session's metadata, validating
 * the history, making the copied messages inert and finding how far a fork can begin. Validation
 * is fed the raw contents of transcript rows, while the last two steps get the messages projected
 * from such rows. Refusals are matched by a fragment of the error's sentence, so rewording a
 * sentence in the code can break cases here.
 */
import { createHash } from "node:crypto";
import { describe, expect, it } from "vitest";
import {
  agentText,
  event,
  gateAnswer,
  gateStart,
  messagesOf,
  toolEnd,
  toolStart,
  transcript,
  userText,
} from "../testing/transcriptRows";
import { forkLimit } from "../turns/forkLimit";
import { buildInvocations } from "../turns/invocations";
import { makeForkHistoryInert } from "./forkInertHistory";
import { prepareForkMetadata } from "./forkMetadata";
import { validateForkHistory } from "./forkValidation";

/**
 * "known" is the one file reference that counts as verified, so a file event with any other
 * reference must be refused.
 */
function validate(records: unknown[]): void {
  validateForkHistory(
    transcript(...records).map(({ content }) => content),
    new Set(["known"]),
  );
}

describe("prepareForkMetadata", () => {
  // The blank title falls back to "Conversation". The identity fills the missing modelMode with
  // "m", but its effort "low" loses to the configured "high".
  it("copies the settings and leaves the run state behind", () => {
    const { metadata } = prepareForkMetadata({
      title: " ",
      path: "/p",
      commandRuntime: {},
      modelIdentity: { model: "m", effort: "low" },
      zodaConfig: { reasoningEffort: "high", piGrant: "secret" },
    });
    // An extra key with a value fails toEqual, which is how this also proves that commandRuntime
    // and piGrant are left behind.
    expect(metadata).toEqual({
      path: "/p",
      title: "Conversation (fork)",
      titleSource: "manual",
      zodaConfig: {
        modelMode: "m",
        reasoningEffort: "high",
        runtimeMode: "none",
        orchestrator: "none",
        piParticipation: false,
      },
    });
  });

  // A null account is kept only when a model was chosen with it. Without a model, or with the
  // account missing, the account of the last turn is filled in.
  it.each([
    [{ modelMode: "auto", integrationAccountId: null }, null],
    [{ modelMode: null, integrationAccountId: null }, "plan"],
    [{ modelMode: "m" }, "plan"],
  ])("%j is forked with the account %j", (zodaConfig, expected) => {
    const modelIdentity = { model: "m", accountId: "plan" };
    const { metadata } = prepareForkMetadata({ modelIdentity, zodaConfig });
    expect(metadata.zodaConfig).toMatchObject({ integrationAccountId: expected });
  });

  it.each([
    [null, "settings are unavailable"],
    [{ zodaConfig: { orchestrator: "magentic" } }, "team conversations"],
    [{ zodaConfig: { runtimeMode: "team" } }, "team conversations"],
  ])("refuses %j", (metadata, sentence) => {
    expect(() => prepareForkMetadata(metadata)).toThrow(sentence);
  });
});

describe("validateForkHistory", () => {
  const start = toolStart("c", "znv_bash");
  const end = toolEnd("c", "ok");
  const gate = gateStart("g", "znv_bash");

  // In the guarded call, the end with a null result is mere progress, and the doubled `end` passes
  // as an exact repeat. The call without an outcome never counts as open, so the texts after it
  // are allowed.
  it.each<[string, unknown[]]>([
    [
      "a guarded call",
      [
        userText("a"),
        start,
        gate,
        gateAnswer("g", { result: "approved" }),
        toolEnd("c", null),
        end,
        end,
      ],
    ],
    ["reasoning inside a call", [start, event({ t: "text", text: "hm", thinking: true }), end]],
    ["a call whose outcome never came", [start, agentText("a"), userText("b")]],
    ["a verified file", [event({ t: "file", ref: "known" })]],
  ])("accepts %s", (_name, records) => {
    expect(() => validate(records)).not.toThrow();
  });

  // Compare the first "incomplete tool action" row with the accepted call that has no outcome:
  // here the end does arrive, so the call is open while the text appears. A question without an
  // answer gets no such tolerance. Sentences repeat, hence the row index in the title.
  it.each<[string, unknown[]]>([
    ["ends during a tool action", [gate]],
    ["ends during a tool action", [toolStart("q", "znv_ask")]],
    ["incomplete tool action", [start, agentText("a"), end]],
    ["incomplete tool action", [gate, userText("a")]],
    ["conflicting tool results", [start, end, toolEnd("c", "other")]],
    [
      "conflicting tool results",
      [gate, gateAnswer("g", { result: "approved" }), gateAnswer("g", { result: "denied" })],
    ],
    ["incomplete tool action", [{ role: "user", content: { type: "image", text: "a" } }]],
    ["incomplete tool sequence", [toolEnd("c", null)]],
    ["unsupported tool sequence", [start, start]],
    ["incomplete tool sequence", [end]],
    ["could not be verified", [event({ t: "file", ref: "other" })]],
    ["format cannot be forked", [agentText("a", { subagent: "s" })]],
    ["format cannot be forked", [event({ t: "later" })]],
  ])("refuses with %j (%#)", (sentence, records) => {
    expect(() => validate(records)).toThrow(sentence);
  });

  // The baseline is one genuine pair of ends, the answer and its resumed form. Each case below
  // spoils a single aspect of it.
  it("accepts a question's second end only as the exact repeat that a restart writes", () => {
    const choices = ["a", "b"].map((id) => ({ id, label: id, description: id }));
    const args = {
      header: "H",
      question: "Q",
      choices,
      recommended_choice_id: "a",
      allow_custom_input: false,
    };
    const ask = toolStart("q", "znv_ask", args);
    const answer = { requestId: "q", state: "answered", choiceId: "b", text: null };
    const continuationTurnId = `structured-input-${createHash("sha256").update("q").digest("hex").slice(0, 32)}`;
    const resumed = JSON.stringify({ ...answer, resumedAfterRestart: true, continuationTurnId });
    const journal = (second: string) => () =>
      validate([ask, toolEnd("q", JSON.stringify(answer)), toolEnd("q", second)]);

    expect(journal(resumed)).not.toThrow();
    // The last forgery repeats a key. JSON.parse keeps the later "b", so the parsed value equals
    // the genuine one and only the text gives it away.
    for (const forged of [
      resumed.replace('"b"', '"a"'),
      resumed.replace("true", "false"),
      resumed.replace("structured-input-", "structured-input-0"),
      resumed.replace('"choiceId"', '"choiceId":"a","choiceId"'),
    ]) {
      expect(journal(forged)).toThrow("conflicting tool results");
    }

    const first = toolEnd("q", JSON.stringify(answer));
    const second = toolEnd("q", resumed);
    // Alters both ends alike, so they still agree with each other and the refusal must come from
    // the answer itself: a choice that was never offered, or a state other than "answered".
    const bothWith = (text: string, replacement: string) =>
      [JSON.stringify(answer), resumed].map((result) =>
        toolEnd("q", result.replace(text, replacement)),
      );
    // In turn: another tool, a recommended choice that is not on offer, an error flag, a different
    // turn, an unknown choice and a cancelled state.
    for (const records of [
      [toolStart("q", "znv_bash", args), first, second],
      [toolStart("q", "znv_ask", { ...args, recommended_choice_id: "z" }), first, second],
      [ask, first, toolEnd("q", resumed, { isError: true })],
      [ask, first, event({ t: "tool-call-end", call: "q", result: resumed }, { turn: "t2" })],
      [ask, ...bothWith('"b"', '"z"')],
      [ask, ...bothWith("answered", "cancelled")],
    ]) {
      expect(() => validate(records)).toThrow("conflicting tool results");
    }
  });
});

// The call has a result and the gate has an end, so neither may be marked as unrecorded, and the
// denial must still show in the text.
it("copied history keeps the outcomes and answers that were recorded", () => {
  const messages = messagesOf(
    toolStart("c", "znv_bash"),
    gateStart("g", "znv_bash"),
    gateAnswer("g", { result: "denied" }),
    toolEnd("c", "ok"),
  );
  const inert = makeForkHistoryInert(messages);
  expect(inert.some(({ tool }) => tool?.outcomeUnrecorded)).toBe(false);
  expect(buildInvocations(inert)).toMatchObject([
    { tool: { result: "ok" } },
    { text: "Denied Bash" },
  ]);
});

// The number is the expected limit; infinity means that nothing restricts the fork. The finite
// ones match the place in the list of the sub-agent's text and of the steering message. A user
// message during a call sets a limit only where the call's end follows.
it.each<[string, unknown[], number]>([
  ["a plain conversation", [userText("a"), agentText("b")], Number.POSITIVE_INFINITY],
  [
    "the work of a sub-agent",
    [userText("a"), agentText("b", { subagent: "s" }), agentText("c")],
    2,
  ],
  [
    "a message that steered a running call",
    [userText("a"), toolStart("c", "znv_bash"), userText("b"), toolEnd("c", "ok"), agentText("c")],
    3,
  ],
  ["a running call", [toolStart("c", "znv_bash"), userText("b")], Number.POSITIVE_INFINITY],
  ["a file", [event({ t: "file", ref: "any" })], Number.POSITIVE_INFINITY],
])("forks can begin in %s as far as it is sound", (_name, records, seq) => {
  expect(forkLimit(messagesOf(...records))).toBe(seq);
});
