/** Decides what a transcript shows of the turn in flight, whose updates arrive in no fixed order. */
import type { AgentChatSession } from "@zanvo/zoda/agentChat/runtime/chatTypes";
import {
  stripHiddenContent,
  visibleStreamingText,
} from "@zanvo/zoda/projection/messages/hiddenContent";
import { latestTurn, turnOfOwnMessage } from "@zanvo/zoda/projection/turns/latestTurn";
import { findTerminalTurns } from "@zanvo/zoda/projection/turns/toolCallGroups";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session } from "@zanvo/zoda/records/session";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type { SessionMessagesEntry, StreamingTextEntry } from "@zanvo/zoda/records/storeSnapshot";

export interface TurnOnScreen {
  readonly session: AgentChatSession | undefined;
  readonly streaming: StreamingTextEntry | null;
  /** Texts that the agent has finished, but whose messages are not loaded yet. */
  readonly awaited: readonly StreamingTextEntry[];
  /** A text that the agent had begun when its turn ended. It stays until the next turn. */
  readonly unfinished: StreamingTextEntry | null;
}

type Watch = (
  session: Session | undefined,
  transcript: SessionMessagesEntry | undefined,
  streamed: StreamingTextEntry | undefined,
) => TurnOnScreen;

const NONE: readonly StreamingTextEntry[] = [];

/** Call the returned function once for each change of its arguments. */
export function watchTurn(): Watch {
  let restedAt: string | null = null;
  let latest: StreamingTextEntry | null = null;
  /** The user's last message when the latest text was written, and whether the agent has rested since. */
  let answered: StoreMessage["id"] | undefined;
  let hasRested = false;
  let awaited = NONE;
  let awaitedAfter: StoreMessage["id"] | undefined;

  return (session, transcript, newest) => {
    const messages = transcript?.messages ?? [];
    // While the connection was lost, the next turn may have begun unseen.
    const streamed = newest && !isPast(newest.turn, messages) ? newest : undefined;
    const end = `${messages.at(-1)?.id} ${transcript?.conversationMessagePositions?.at(-1)?.id}`;
    const isInFlight = hasOpenTurn(session);
    if (!isInFlight) restedAt = end;
    // A turn can be announced before the message that it answers. Shown at once, it would make the
    // previous turn look unfinished, and its text would stand under the previous answer.
    const isEarly =
      isInFlight && restedAt === end && !leadsOn(messages.at(-1)) && !goesOn(newest, messages);
    const isWorking = isInFlight && !isEarly;
    const asked = messages.findLast(({ kind }) => kind === "user-text")?.id;
    hasRested ||= !isWorking;
    // An agent that only seemed to rest, since its computer was away, goes on with the same turn.
    const isSameTurn = asked === answered && (!newest || newest.turn === latest?.turn);
    if (isWorking && hasRested && !isSameTurn) latest = null;
    if (latest && isPast(latest.turn, messages)) latest = null;
    // Messages are loaded in order, so the agent's next ones bring the awaited texts, if they were kept.
    const lastOutput = messages.findLast(
      ({ kind }) => kind === "agent-text" || kind === "tool-call",
    );
    if (lastOutput?.id !== awaitedAfter) awaited = NONE;
    // Another turn's text that goes on. One of the same turn may only begin alike.
    const isBeside = (text: StreamingTextEntry) =>
      streamed && text.turn !== latest?.turn && continues(streamed, text);
    if (streamed && awaited.some(isBeside)) {
      // An answer on the side can be written at the same time as the agent's own text.
      awaited = awaited.map((text) => (isBeside(text) ? { ...streamed, seq: text.seq } : text));
    } else if (streamed && !isEarly) {
      if (latest && !continues(streamed, latest) && !isStored(latest, messages)) {
        awaited = [...awaited, latest];
        awaitedAfter = lastOutput?.id;
      }
      latest = streamed;
      answered = asked;
      hasRested = false;
    }

    const isGone = !isWorking && (isEarly || !streamed);
    const current = streamed || (isWorking && isSteered(latest, messages)) ? latest : null;
    return {
      session: isEarly ? { ...session, thinking: false, turnInFlight: false } : session,
      streaming: current && !isEarly && !isStored(current, messages) ? current : null,
      awaited,
      unfinished:
        isGone && latest && !latest.thinking && !isStored(latest, messages) ? latest : null,
    };
  };
}

/** Whether the message belongs to a turn that is only now announced, as when it is loaded first. */
function leadsOn(message: StoreMessage | undefined): boolean {
  return message?.kind === "user-text" || message?.tool?.state === "running";
}

/**
 * Sending a message clears the streamed text, though the agent may still be writing it. That of a turn which
 * was stopped or has failed stays above the message.
 */
function isSteered(text: StreamingTextEntry | null, messages: readonly StoreMessage[]): boolean {
  // Many thoughts are never stored, and a finished one must not come back.
  if (text?.thinking || messages.at(-1)?.kind !== "user-text") return false;
  return !findTerminalTurns(messages).has(text?.turn);
}

/** Whether the text belongs to the latest turn, which only seemed to rest while its computer was away. */
function goesOn(text: StreamingTextEntry | undefined, messages: readonly StoreMessage[]): boolean {
  const turn = text?.turn;
  return Boolean(turn) && turn === latestTurn(messages, turnOfOwnMessage);
}

/** Whether a later turn has written messages. Those of an earlier one can still arrive. */
function isPast(turn: string | null, messages: readonly StoreMessage[]): boolean {
  const latest = latestTurn(messages, turnOfOwnMessage);
  if (turn === null || latest === null || latest === turn) return false;
  const first = messages.find((message) => message.turn === turn || message.turn === latest);
  return first?.turn === turn;
}

function continues(next: StreamingTextEntry, previous: StreamingTextEntry): boolean {
  return next.thinking === previous.thinking && next.text.startsWith(previous.text);
}

/** Whether a text of the turn begins with the streamed one, which stays in the store for a while. */
function isStored(streamed: StreamingTextEntry, messages: readonly StoreMessage[]): boolean {
  const text = stripHiddenContent(streamed.text).trim();
  const turn = streamed.turn ?? latestTurn(messages, turnOfOwnMessage);
  const isOfTurn = (message: StoreMessage) => !message.turn || message.turn === turn;
  return messages.some(
    (message) =>
      message.kind === "agent-text" && isOfTurn(message) && message.text?.trim().startsWith(text),
  );
}

/** Shows awaited texts where their messages will stand. */
export function withAwaitedTexts(
  messages: readonly StoreMessage[],
  awaited: readonly StreamingTextEntry[],
): readonly StoreMessage[] {
  if (awaited.length === 0) return messages;
  const previous = messages.at(-1);
  return [...messages, ...awaited.map((text) => messageOf(text, previous))];
}

/** Puts an unfinished text where the agent wrote it: before the notices that closed its turn. */
export function withUnfinishedText(
  messages: readonly StoreMessage[],
  unfinished: StreamingTextEntry | null,
): readonly StoreMessage[] {
  if (!unfinished) return messages;
  const place = messages.findLastIndex(
    ({ kind }) => kind !== "agent-error" && kind !== "agent-event",
  );
  const message = messageOf(unfinished, messages[place]);
  const shown = [...messages.slice(0, place + 1), { ...message, isStreaming: true }];
  const notices = messages.slice(place + 1);
  // A turn can end before its last messages are loaded, and the text may be a whole answer then.
  if (notices.length === 0) return shown;
  const { seq, createdAt, turn } = message;
  return [
    ...shown,
    {
      ...{ seq, createdAt, turn },
      id: "end of the unfinished text",
      kind: "system",
      text: "Unfinished answer",
    },
    ...notices,
  ];
}

function messageOf(
  { text, thinking, turn, seq, updatedAt }: StreamingTextEntry,
  previous: StoreMessage | undefined,
): StoreMessage {
  return {
    id: `streamed text ${seq}`,
    seq: null,
    createdAt: updatedAt,
    turn: turn ?? previous?.turn,
    kind: "agent-text",
    agent: previous?.agent,
    text: visibleStreamingText(text),
    isThinking: thinking,
  };
}
