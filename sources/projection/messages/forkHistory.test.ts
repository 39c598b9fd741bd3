import { createHash } from "node:crypto";
import { describe, expect, it } from "vitest";
import {
  agentText,
  event,
  gateAnswer,
  gateStart,
  toolEnd,
  toolStart,
  transcript,
  userText,
} from "../testing/transcriptRows";
import { prepareForkMetadata } from "./forkMetadata";
import { validateForkHistory } from "./forkValidation";

function validate(records: unknown[]): void {
  validateForkHistory(
    transcript(...records).map(({ content }) => content),
    new Set(["known"]),
  );
}

describe("prepareForkMetadata", () => {
  it("copies the settings and leaves the run state behind", () => {
    const { metadata } = prepareForkMetadata({
      title: " ",
      path: "/p",
      commandRuntime: {},
      modelIdentity: { model: "m", effort: "low" },
      zodaConfig: { reasoningEffort: "high", piGrant: "secret" },
    });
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

  it.each<[string, unknown[]]>([
    ["ends during a tool action", [gate]],
    ["ends during a tool action", [toolStart("q", "znv_ask")]],
    ["incomplete tool action", [start, agentText("a"), end]],
    ["incomplete tool action", [gate, userText("a")]],
    ["conflicting tool results", [start, end, toolEnd("c", "other")]],
    ["unsupported tool sequence", [start, start]],
    ["incomplete tool sequence", [end]],
    ["could not be verified", [event({ t: "file", ref: "other" })]],
    ["format cannot be forked", [agentText("a", { subagent: "s" })]],
    ["format cannot be forked", [event({ t: "later" })]],
  ])("refuses with %j (%#)", (sentence, records) => {
    expect(() => validate(records)).toThrow(sentence);
  });

  it("accepts a question's second end only as the exact repeat that a restart writes", () => {
    const choices = ["a", "b"].map((id) => ({ id, label: id, description: id }));
    const ask = toolStart("q", "znv_ask", {
      header: "H",
      question: "Q",
      choices,
      recommended_choice_id: "a",
      allow_custom_input: false,
    });
    const answer = { requestId: "q", state: "answered", choiceId: "b", text: null };
    const continuationTurnId = `structured-input-${createHash("sha256").update("q").digest("hex").slice(0, 32)}`;
    const resumed = JSON.stringify({ ...answer, resumedAfterRestart: true, continuationTurnId });
    const journal = (second: string) => () =>
      validate([ask, toolEnd("q", JSON.stringify(answer)), toolEnd("q", second)]);

    expect(journal(resumed)).not.toThrow();
    for (const forged of [
      resumed.replace('"b"', '"a"'),
      resumed.replace("structured-input-", "structured-input-0"),
      resumed.replace('"choiceId"', '"choiceId":"a","choiceId"'),
    ]) {
      expect(journal(forged)).toThrow("conflicting tool results");
    }
  });
});
