/** Decides what a transcript shows of the turn in flight, whose news arrive in no fixed order. */
import type { AgentChatSession } from "@zanvo/zoda/agentChat/runtime/chatTypes";
import {
  stripHiddenContent,
  visibleStreamingText,
} from "@zanvo/zoda/projection/messages/hiddenContent";
import type { Session } from "@zanvo/zoda/records/session";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type { SessionMessagesEntry, StreamingTextEntry } from "@zanvo/zoda/records/storeSnapshot";

export interface TurnOnScreen {
  readonly session: AgentChatSession | undefined;
  readonly streaming: StreamingTextEntry | null;
  /** A text that the agent had begun when its turn ended. It stays until the next turn. */
  readonly unfinished: StreamingTextEntry | null;
}

type Watch = (
  session: Session | undefined,
  transcript: SessionMessagesEntry | undefined,
  streamed: StreamingTextEntry | undefined,
) => TurnOnScreen;

/** Call it once for each change of what it takes. */
export function watchTurn(): Watch {
  let restedAt: string | null = null;
  let wasWorking = false;
  let lastText: StreamingTextEntry | null = null;

  return (session, transcript, streamed) => {
    const messages = transcript?.messages ?? [];
    const end = `${messages.at(-1)?.id} ${transcript?.conversationMessagePositions?.at(-1)?.id}`;
    const isInFlight = Boolean(session?.thinking || session?.turnInFlight);
    if (!isInFlight) restedAt = end;
    // A turn can be announced before the message that it answers. Shown at once, it would make the
    // previous turn look unfinished, and its text would stand under the previous answer.
    const isEarly = isInFlight && restedAt === end && messages.at(-1)?.kind !== "user-text";
    const isWorking = isInFlight && !isEarly;
    if (isWorking && !wasWorking) lastText = null;
    wasWorking = isWorking;
    if (streamed && !isEarly) lastText = streamed.thinking ? null : streamed;

    const isGone = !isWorking && (isEarly || !streamed);
    return {
      session: isEarly ? { ...session, thinking: false, turnInFlight: false } : session,
      streaming: streamed && !isEarly && !isStored(streamed, messages) ? streamed : null,
      unfinished: isGone && lastText && !isStored(lastText, messages) ? lastText : null,
    };
  };
}

/** Whether a text of the turn begins with the streamed one, which stays in the store for a while. */
function isStored(streamed: StreamingTextEntry, messages: readonly StoreMessage[]): boolean {
  const text = stripHiddenContent(streamed.text).trim();
  const turn = streamed.turn ?? messages.findLast((message) => message.turn)?.turn;
  for (let index = messages.length - 1; index >= 0; index -= 1) {
    const message = messages[index];
    if (message?.turn && message.turn !== turn) return false;
    if (message?.kind === "agent-text" && message.text?.trim().startsWith(text)) return true;
  }
  return false;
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
  const previous = messages[place];
  const base = {
    seq: null,
    createdAt: unfinished.updatedAt,
    turn: unfinished.turn ?? previous?.turn,
  };
  return [
    ...messages.slice(0, place + 1),
    {
      ...base,
      id: "unfinished text",
      kind: "agent-text",
      agent: previous?.agent,
      text: visibleStreamingText(unfinished.text),
      isStreaming: true,
    },
    { ...base, id: "end of the unfinished text", kind: "system", text: "Unfinished answer" },
    ...messages.slice(place + 1),
  ];
}
