/*
 * Builds transcripts from short message lists and checks which texts stay outside the folded work
 * after the last user message. One keeper sees each transcript grow message by message, so that
 * its reuse of settled turns is put to work, and its last result must equal that of a fresh keeper
 * given everything at once.
 */
import { expect, test } from "vitest";
import { buildAgentDisplayItems } from "../displayItems/buildDisplayItems";
import { isTurnWork } from "../displayItems/displayItemTypes";
import { turnWorkLeadMessage } from "../displayItems/itemTraits";
import type { AgentChatMessage } from "../runtime/chatTypes";
import { agentText, toolCall, userText } from "../testing/testChat";
import { createExplanationKeeper } from "./explanations";

const remark = agentText("remark");
const reply = agentText("reply");
const answer = agentText("answer");
const [a, b, c] = [toolCall("a"), toolCall("b"), toolCall("c")];
const explanation = (text: string) => agentText("explanation", { text });
const [go, also] = [userText("go"), userText("also")];
/**
 * Its own turn sets it apart from the turn under test, so the first text after the next message
 * does not pass for a reply.
 */
const previous = agentText("previous", { turn: "t0" });

// The text of 201 characters is one over the limit for a remark; the one of two lines stays for
// its line break alone.
test.each<[string, AgentChatMessage[], string]>([
  ["of several lines stays", [go, remark, a, explanation("1\n2"), b, answer], "explanation answer"],
  ["that is long stays", [go, explanation("x".repeat(201)), b, answer], "explanation answer"],
  ["that only remarks folds", [previous, go, remark, a, explanation("x"), b, answer], "answer"],
  [
    "that replies to a message sent meanwhile stays",
    [go, remark, a, also, b, reply, c, remark, a, answer],
    "reply answer",
  ],
  [
    "that replies stays if the agent was writing when the message came",
    [go, remark, a, also, explanation("x"), b, reply, c, remark, a, answer],
    "explanation reply answer",
  ],
  [
    "stays as a reply though a sub-agent writes first",
    [go, remark, a, also, agentText("other", { agent: "reader" }), reply, b, answer],
    "other reply answer",
  ],
  ["stays if the message came at once", [previous, go, also, reply, a, answer], "reply answer"],
])("a text %s", (_, messages, expected) => {
  const keepExplanations = createExplanationKeeper();
  const show = (count: number) =>
    keepExplanations(
      buildAgentDisplayItems({ messages: messages.slice(0, count), showThinking: true }),
    );
  // Counts start at 0, so the keeper also meets the empty transcript.
  for (const index of messages.keys()) show(index);
  const items = show(messages.length);
  expect(items).toEqual(
    createExplanationKeeper()(buildAgentDisplayItems({ messages, showThinking: true })),
  );
  // An explanation moved out of the work must not also remain its lead, or two items would share
  // an id here.
  const keys = items.map((item) => turnWorkLeadMessage(item)?.id);
  expect(new Set(keys).size).toBe(keys.length);
  const lastMessage = items.findLastIndex(({ kind }) => kind === "user-text");
  const texts = items.slice(lastMessage + 1).filter((item) => !isTurnWork(item));
  expect(texts.map(({ id }) => id).join(" ")).toBe(expected);
});
