/** A page with one long transcript, which the browser test and the streaming benchmark drive. */
import "@zanvo/zoda/ui/theme/styleRuntimeSetup";
import {
  type AgentChatSession,
  AgentTranscript,
  MultiTextInput,
  type TranscriptScrollRequest,
} from "@zanvo/zoda/agentChat";
import {
  agentText,
  createTestChat,
  toolCall,
  userText,
} from "@zanvo/zoda/agentChat/testing/testChat";
import { TranscriptView } from "@zanvo/zoda/app/transcript/transcriptView";
import { type ReactElement, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { Text, View } from "react-native";

/**
 * While this is true, approving and denying a permission both reject, since they share one
 * function. `open` sets it back to false.
 */
let isAnswerLost = false;
async function answer(): Promise<void> {
  if (isAnswerLost) throw new Error("The connection was lost.");
}
const fork = { isBusy: false, limit: Infinity, pendingSeq: null, start: () => {} };
const permissions = { approvePermission: answer, denyPermission: answer };
/**
 * `open` replaces this chat, and the functions below change whichever one is current. Call `open`
 * first, or they change a chat that no transcript shows.
 */
let chat = createTestChat();
let messageCount = 0;
let root: Root | undefined;

function render(content: ReactElement): void {
  root?.unmount();
  const fresh = createRoot(document.body.appendChild(document.createElement("div")));
  root = fresh;
  // `flushSync` commits before it returns, so the caller can measure or press at once instead of
  // waiting for React.
  flushSync(() => fresh.render(<View style={{ height: 600 }}>{content}</View>));
}

function nextMessages(count: number) {
  return Array.from({ length: count }, () => {
    // Odd numbers become user messages and even ones the agent's, two to a turn. From zero, a
    // count of 3 gives user 1 and agent 2 in turn-1, then user 3 in turn-2.
    messageCount += 1;
    const make = messageCount % 2 ? userText : agentText;
    return make(`Message ${messageCount}`, { turn: `turn-${Math.ceil(messageCount / 2)}` });
  });
}

export function open(count: number): void {
  // Must come before `nextMessages`, so that each opened transcript starts at "Message 1".
  messageCount = 0;
  isAnswerLost = false;
  chat = createTestChat({ messages: nextMessages(count) });
  render(
    <>
      <TranscriptView runtime={chat} sessionId="long" permissions={permissions} fork={fork} />
      <MessageField />
    </>,
  );
}

function MessageField(): ReactElement {
  const [text, setText] = useState("");
  return <MultiTextInput value={text} onChangeText={setText} />;
}

export function append(count: number): void {
  // The numbering goes on: after `open(3)`, one more message is the agent's "Message 4", still in
  // turn-2.
  flushSync(() => chat.append(...nextMessages(count)));
}

export function appendCommand(command: string, stdout: string): void {
  flushSync(() =>
    chat.append(toolCall(command, { name: "Bash", input: { command }, result: { stdout } })),
  );
}

export function appendRequest(id: string, name: string, input: object): void {
  const permission = { id, status: "pending" } as const;
  const tool = { name, state: "running", input, permission } as const;
  flushSync(() => chat.append(toolCall(id, tool)));
}

export function loseAnswers(): void {
  isAnswerLost = true;
}

export function changeSession(session: AgentChatSession): void {
  flushSync(() => chat.change({ session }));
}

export function stream(text: string): void {
  // Takes the whole answer so far, not the new piece alone, so callers pass a text that grows.
  flushSync(() => chat.change({ streaming: { text } }));
}

export function storeStreamed(text: string): void {
  // Both changes share one `flushSync`, so that React can show them together, without a frame in
  // which the answer is missing.
  flushSync(() => {
    chat.change({ streaming: null });
    chat.append(agentText(text));
  });
}

/** A plain list of numbered rows, which can open with a scroll request. */
export function openAt(count: number, request?: TranscriptScrollRequest): void {
  render(
    <AgentTranscript
      items={Array.from({ length: count }, (_, index) => `Row ${index}`)}
      keyExtractor={String}
      renderItem={({ item }) => <Text style={{ height: 40 }}>{item}</Text>}
      scrollToItemRequest={request}
    />,
  );
}

/** The clock is too coarse for a single piece. */
const TIMED_PIECES = 5;

/** The milliseconds that one more piece of this answer takes, layout included: the best of many. */
export function timeStreamedPiece(answer: string, rounds: number): number {
  let text = answer;
  // The costly first rendering of the whole answer happens before the clock starts, so the rounds
  // time additions alone.
  stream(text);
  const times = Array.from({ length: rounds }, (_, round) => {
    const start = performance.now();
    for (let piece = 0; piece < TIMED_PIECES; piece += 1) {
      text += `piece ${round} `;
      stream(text);
      // Reading a rectangle forces the pending layout, which would otherwise fall outside the
      // measured time.
      document.body.getBoundingClientRect();
    }
    return (performance.now() - start) / TIMED_PIECES;
  });
  // Guards against timing a page that renders nothing: after 20 rounds the text must contain
  // "piece 19".
  if (!document.body.textContent?.includes(`piece ${rounds - 1}`))
    throw new Error("The stream is not shown.");
  // Other work on the machine can only slow a round down, so the smallest average is the least
  // disturbed.
  return Math.min(...times);
}
