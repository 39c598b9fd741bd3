/*
 * Checks how messages turn into display items, first in single grouping passes, then in whole
 * builds, and which render state the items get. Nested results are written as short strings by
 * `show`, so a table row can state the expected grouping on one line. The message fixtures are
 * shared between tests, and the rebuild tests depend on their object identity.
 */
import { buildStoreMessages } from "@zanvo/zoda/projection/messages/storeMessages";
import { growingTranscript } from "@zanvo/zoda/projection/testing/growingTranscript";
import { readTranscript } from "@zanvo/zoda/projection/turns/readTranscript";
import { describe, expect, test, vi } from "vitest";
import type { AgentChatMessage } from "../runtime/chatTypes";
import { agentText, toolCall, userText } from "../testing/testChat";
import {
  type BuildAgentDisplayItemsInput,
  buildAgentDisplayItems,
  shareUnchangedDisplayItems,
} from "./buildDisplayItems";
import { type AgentDisplayItem, isDisplayGroup } from "./displayItemTypes";
import { groupAllToolBursts, groupConsecutiveTools, groupReasoningSteps } from "./grouping";
import { type AgentDisplayItemRenderStateInput, getAgentDisplayItemRenderState } from "./itemState";

/**
 * Writes a message as its id and a group as a word with its contents in brackets, as in
 * "work(step(say a))". The tick marks turn work that has an `answer`, so it tells work placed
 * behind its answer from work that kept its place.
 */
function show(item: AgentDisplayItem): string {
  if (!isDisplayGroup(item)) return item.id;
  const list = (items: readonly AgentDisplayItem[]) => items.map(show).join(" ");
  if (item.kind === "grouped-tools") return `run(${list(item.tools)})`;
  if (item.kind === "mixed-tools") return `burst(${list(item.items)})`;
  if (item.kind === "turn-work") return `work${item.answer ? "✓" : ""}(${list(item.items)})`;
  // Both kinds of step look alike here; the text that leads the step is printed first, before its
  // tools.
  return `step(${list(["thinking" in item ? item.thinking : item.message, ...item.tools])})`;
}

/**
 * Shows thinking unless the options say otherwise, as they are spread last.
 */
const build = (messages: AgentChatMessage[], options: Partial<BuildAgentDisplayItemsInput> = {}) =>
  buildAgentDisplayItems({ messages, showThinking: true, ...options });
const thought = (id: string) => agentText(id, { isThinking: true });
/**
 * A text of a single space counts as unfilled, which makes this the hidden item of the tests.
 */
const blank = agentText("blank", { text: " " });
const [a, b, c] = [toolCall("a"), toolCall("b"), toolCall("c")];
const answer = agentText("answer");
/**
 * Without a turn, only the distance between the `completedAt` values can tell whether such calls
 * belong together.
 */
const keyless = (id: string, completedAt: number) => toolCall(id, { completedAt }, { turn: null });

// Runs need three calls, so two of one turn and one of another stay single. The limit for keyless
// calls is inclusive: 0 and 1000 join, 0 and 1001 do not. In the row with the longer gap `d`
// completes at 900, before `c` at 1500, and still joins the run.
test.each<[string, AgentChatMessage[], string]>([
  ["errors join", [a, toolCall("b", { state: "error" }), c], "run(a b c)"],
  ["running calls do not", [a, toolCall("b", { state: "running" }), c], "a b c"],
  [
    "keyless calls join within a second",
    [keyless("a", 0), keyless("b", 1000), keyless("c", 2000)],
    "run(a b c)",
  ],
  [
    "a longer gap splits them",
    [keyless("a", 0), keyless("b", 1001), keyless("c", 1500), keyless("d", 900)],
    "a run(b c d)",
  ],
  ["turns stay apart", [a, b, toolCall("c", {}, { turn: "t2" })], "a b c"],
  ["loop rounds stay apart", [a, b, toolCall("c", {}, { workflowRound: 2 })], "a b c"],
])("runs of one tool: %s", (_, messages, expected) => {
  expect(groupConsecutiveTools(messages).map(show).join(" ")).toBe(expected);
});

// The first `blank` neither ends the burst nor stays in it. The second disappears although
// `other`, the call before it, forms no burst.
test("a burst drops hidden items, also after a lone call, and ends at another agent", () => {
  const other = toolCall("other", {}, { agent: "agent_reviewer" });
  const items = groupAllToolBursts([a, blank, b, other, blank], (item) => item === blank);
  expect(items.map(show)).toEqual(["burst(a b)", "other"]);
});

/**
 * Stands first in its row of the next table and is expected behind the answer, but still before
 * the next user text.
 */
const event = agentText("event", { kind: "agent-event", serviceDetails: [{}] });

// In the first row `t`, `t2` and `a` form one step and `say` and `b` another, and the work holding
// both moves behind the answer. With `turnInFlight` only the latest turn keeps its order: the work
// of the turn before it still moves. An expected "work(" without a tick means that something, such
// as a running call or a streaming text, kept the work from being placed behind an answer.
test.each<[string, AgentChatMessage[], Partial<BuildAgentDisplayItemsInput>, string]>([
  [
    "finished work moves behind its answer",
    [userText("u"), thought("t"), thought("t2"), a, agentText("say"), b, answer],
    {},
    "u answer work✓(step(t t2 a) step(say b))",
  ],
  [
    "newest first is turned round",
    [answer, a, userText("u")],
    { order: "newest-first" },
    "u answer work✓(a)",
  ],
  [
    "the turn in flight is not reordered",
    [
      a,
      answer,
      userText("u", { turn: "t2" }),
      toolCall("b", {}, { turn: "t2" }),
      agentText("x", { turn: "t2" }),
    ],
    { turnInFlight: true },
    "answer work✓(a) u work(b) x",
  ],
  ["nor is anything without a user text", [a, answer], { turnInFlight: true }, "work(a) answer"],
  [
    "running work keeps its place",
    [toolCall("a", { state: "running" }), answer],
    {},
    "work(a) answer",
  ],
  ["a streaming text is no answer", [a, agentText("x", { isStreaming: true })], {}, "work(a) x"],
  [
    "nor is one that more output follows",
    [a, answer, agentText("more")],
    {},
    "work(a) answer more",
  ],
  [
    "a workflow rail is not folded",
    [toolCall("a", {}, { workflowRail: true }), answer],
    {},
    "work(a) answer",
  ],
  [
    "a call with a permission stands alone",
    [a, toolCall("gated", { permission: { id: "g", status: "approved" } }), b],
    {},
    "work(a) gated work(b)",
  ],
  [
    "so does a forked call without an outcome",
    [toolCall("lost", { outcomeUnrecorded: true }, { historicalFork: true }), a],
    {},
    "lost work(a)",
  ],
  [
    "a request is not part of the step before it",
    [agentText("say"), toolCall("gated", { permission: { id: "g", status: "pending" } })],
    {},
    "say gated",
  ],
  ["another agent's text is no answer", [a, agentText("x", { agent: "b" })], {}, "work(a) x"],
  ["a hidden text ends a reasoning step", [thought("t"), blank, a], {}, "work(t a)"],
  ["but not a tool step", [agentText("say"), blank, a], {}, "work(step(say a))"],
  [
    "hidden reasoning still leads its work",
    [thought("t"), a],
    { showThinking: false },
    "work(t a)",
  ],
  [
    "an event with details follows its turn's last text",
    [event, agentText("x"), answer, userText("u")],
    {},
    "x answer event u",
  ],
])("%s", (_, messages, options, expected) => {
  expect(build(messages, options).map(show).join(" ")).toBe(expected);
});

// Starting a new scan at each thought would take 100 + 99 + ... + 1 = 5050 visibility checks
// instead of 100. With no tool to lead to, the thoughts come back ungrouped.
test("a long run of thoughts without a tool is scanned once", () => {
  const thoughts = Array.from({ length: 100 }, (_, id) => agentText(`${id}`, { isThinking: true }));
  const isVisible = vi.fn(() => true);
  expect(groupReasoningSteps(thoughts, isVisible)).toEqual(thoughts);
  expect(isVisible).toHaveBeenCalledTimes(thoughts.length);
});

// The three calls of one tool become a group, the other tool makes it a burst, and the turn wraps
// both. Each layer puts its prefix before the id of its first entry. Rebuilds match old items with
// new ones by these ids.
test("group ids nest", () => {
  expect(build([a, b, c, toolCall("d", { name: "Bash" })])[0]?.id).toBe("turn-work:mixed:group:a");
});

test("a rebuild keeps the list when nothing changed, and otherwise every untouched item", () => {
  const [gap, d] = [userText("u"), toolCall("d")];
  const previous = build([a, b, gap, d]);
  expect(shareUnchangedDisplayItems(previous, build([a, b, gap, d]))).toBe(previous);
  // The copy of `d` has equal content but is another object. Messages are compared by identity, so
  // the item that holds it counts as changed while the two before it are reused.
  const next = shareUnchangedDisplayItems(previous, build([a, b, gap, { ...d }]));
  expect(next.map((item, index) => item === previous[index])).toEqual([true, true, false]);
});

// A joined call leaves the first entry, `a`, in place, so the change shows in the group's content.
// After the removal every remaining item is an old one, and only the differing length keeps the
// previous list from being returned.
test.each([
  ["a call that joins a group", [a, b, c], [a, b, c, toolCall("d")]],
  ["the removal of the last message", [answer, userText("u")], [answer]],
])("a rebuild shows %s", (_, before, after) => {
  expect(shareUnchangedDisplayItems(build(before), build(after))).toEqual(build(after));
});

describe("render state", () => {
  // Computes the state of each item within the same list, because it depends on the neighbours.
  // `session` can override any input.
  const states = (
    items: readonly AgentDisplayItem[],
    session: Partial<AgentDisplayItemRenderStateInput> = {},
  ) =>
    items.map((_, index) =>
      getAgentDisplayItemRenderState({ items, index, showThinking: true, ...session }),
    );

  // A notice of the same turn lets the turn run on across it: the first text is no turn end and
  // the third continues it. A notice without a turn breaks both.
  test.each([
    ["t1", true],
    [null, false],
  ])("a notice of turn %s between two texts: continued is %s", (turn, continued) => {
    const [first, , third] = states([
      answer,
      agentText("notice", { kind: "system", turn }),
      agentText("x"),
    ]);
    expect([first?.isTurnEnd, third?.isContinuation]).toEqual([!continued, continued]);
  });

  // The first id differs from "openai" only in capitals and surrounding spaces, which must not
  // separate the texts.
  test.each([
    [" OpenAI ", true],
    ["other", false],
  ])(
    "streaming texts without an agent continue by provider: %j gives %s",
    (providerId, continued) => {
      const stream = { agent: null, isStreaming: true };
      const items = [
        agentText("a", { ...stream, providerId: "openai" }),
        agentText("b", { ...stream, providerId }),
      ];
      expect(states(items)[1]?.isContinuation).toBe(continued);
    },
  );

  // The build puts the work behind the answer, so the first state is the answer's and the second
  // the work's. The footer moves to the work, which now ends the turn.
  test("the work behind an answer carries the footer", () => {
    expect(states(build([thought("t"), a, answer]))).toMatchObject([
      { workOwnsFooter: true, isTurnEnd: false, messageShowFooter: false },
      { isContinuation: true, messageShowFooter: true, isLastInList: true },
    ]);
  });

  // `blank` comes later in the list but is hidden, so `answer` still counts as the last visible
  // item.
  test("the last visible item has no footer while the session works", () => {
    expect(states([answer, blank])[0]).toMatchObject({
      isLastVisible: true,
      messageShowFooter: true,
    });
    expect(states([answer, blank], { sessionIsThinking: true })[0]).toMatchObject({
      messageShowFooter: false,
      messageIsThinking: true,
    });
  });

  // `later` is appended after the build, so that it follows the work directly and cannot be
  // grouped into it. A hidden text and a placeholder leave the work live; a visible answer ends
  // it.
  test("work is live until something other than a placeholder follows", () => {
    const isLive = (later: AgentChatMessage) =>
      states([...build([a]), later], { sessionTurnInFlight: true })[0]?.workIsLive;
    expect([blank, agentText("p", { isActivityPlaceholder: true }), answer].map(isLive)).toEqual([
      true,
      true,
      false,
    ]);
  });
});

// Settled turns keep their earlier result while a transcript grows, so grouping piece by piece has
// to give the same items as grouping everything at once.
test("a transcript that grows is grouped as it is when it is grouped whole", () => {
  // A request without a turn may guard any call, so nothing around it counts as settled.
  const tool = { id: "gate", name: "zoda_permission", state: "running" };
  const unsettling = { ...userText("gate"), kind: "system", turn: null, tool };
  for (let seed = 1; seed <= 4; seed += 1) {
    for (const rows of growingTranscript(seed)) {
      const { invocations } = readTranscript(buildStoreMessages(rows).messages);
      for (const turnInFlight of [true, false]) {
        // The request comes first and yields an item of its own, which is dropped here before the
        // comparison.
        const [, ...whole] = build([unsettling, ...invocations], { turnInFlight });
        expect(build([...invocations], { turnInFlight })).toEqual(whole);
      }
    }
  }
});
