/** Presents the account's store as the chat runtime, whose getters must return stable values. */
import type {
  AgentChatMessages,
  AgentChatRuntime,
  AgentChatSettings,
  AgentStreamingText,
} from "@zanvo/zoda/agentChat";
import { continueList } from "@zanvo/zoda/lib/continuedLists";
import { asRecord, isFilledText, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { visibleStreamingText } from "@zanvo/zoda/projection/messages/hiddenContent";
import { MESSAGE_TURNS } from "@zanvo/zoda/projection/messages/messageTurns";
import { applyWorkflowRailPresentation } from "@zanvo/zoda/projection/messages/workflowRailPresentation";
import { keepSettledTurns } from "@zanvo/zoda/projection/settledTurns";
import { TOOL_STOPPED_RESULT } from "@zanvo/zoda/projection/turns/invocations";
import { readTranscript } from "@zanvo/zoda/projection/turns/readTranscript";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type { StreamingTextEntry, ZanvoZodaStore } from "@zanvo/zoda/records/storeSnapshot";
import { questionOf } from "./requests/openRequests";
import { awaitsPermission } from "./requests/requestedCall";
import { gatherSubagentWork } from "./subagentWork";
import { type TurnOnScreen, watchTurn, withAwaitedTexts, withUnfinishedText } from "./turnOnScreen";

const NO_MESSAGES: readonly StoreMessage[] = [];

/** Records of other kinds reach the store unchecked, and one could pose as a group of messages. */
const SHOWN_KINDS: ReadonlySet<unknown> = new Set([
  "user-text",
  "agent-text",
  "tool-call",
  "agent-event",
  "agent-error",
  "system",
]);

/** Caches one session at a time: use one runtime per transcript. */
export function createChatRuntime(store: ZanvoZodaStore): AgentChatRuntime {
  const messagesOf = memoizeLast(
    (
      messages: readonly StoreMessage[],
      isLoaded: boolean,
      commandRuntime: unknown,
      awaited: readonly StreamingTextEntry[],
      unfinished: StreamingTextEntry | null,
      isWorking: boolean,
    ): AgentChatMessages => ({
      messages: withUnfinishedText(
        withAwaitedTexts(
          applyWorkflowRailPresentation(
            isWorking ? shownRows(messages) : withoutRunningCalls(shownRows(messages)),
            commandRuntime,
          ),
          awaited,
        ),
        unfinished,
      ),
      isLoaded,
    }),
  );
  const streamingOf = memoizeLast((entry: StreamingTextEntry | null): AgentStreamingText | null =>
    entry ? { text: visibleStreamingText(entry.text), thinking: entry.thinking } : null,
  );
  // No screen sets how reasoning is shown, and without a value it would be hidden.
  const settingsOf = memoizeLast(
    (settings: UnknownRecord): AgentChatSettings => ({
      zodaThinkingDisplay: "titles",
      ...settings,
    }),
  );

  const readTurn = memoizeLast(watchTurn());
  const turnOf = (sessionId: string): TurnOnScreen => {
    const { sessions, sessionMessages, streamingText } = store.getSnapshot();
    return readTurn(
      sessions.get(sessionId),
      sessionMessages.get(sessionId),
      streamingText.get(sessionId),
    );
  };

  return {
    subscribe: (listener) => store.subscribe(listener),
    getSession: (sessionId) => turnOf(sessionId).session,
    getMessages(sessionId) {
      const { sessions, sessionMessages } = store.getSnapshot();
      const { messages = NO_MESSAGES, isLoaded = false } = sessionMessages.get(sessionId) ?? {};
      const { commandRuntime } = asRecord(sessions.get(sessionId)?.metadata);
      const { session, awaited, unfinished } = turnOf(sessionId);
      const isWorking = !session || hasOpenTurn(session);
      return messagesOf(messages, isLoaded, commandRuntime, awaited, unfinished, isWorking);
    },
    getStreamingText: (sessionId) => streamingOf(turnOf(sessionId).streaming),
    getLocalSettings: () => settingsOf(store.getSnapshot().localSettings),
  };
}

/** The store keeps the start, the end and the gate of a call apart; the transcript shows one row. */
function shownRows(messages: readonly StoreMessage[]): readonly StoreMessage[] {
  const transcript = readTranscript(messages);
  const rows = withUniqueIds(transcript.invocations, undefined);
  return transcript.unattachedGates().reduce(withGate, rows);
}

/** A request without a call stays where the agent made it, so that later rows do not move its buttons. */
function withGate(rows: readonly StoreMessage[], gate: StoreMessage): readonly StoreMessage[] {
  const madeAt = gate.seq ?? Number.POSITIVE_INFINITY;
  const place = rows.findLastIndex(({ seq }) => seq !== null && seq <= madeAt) + 1;
  return [...rows.slice(0, place), gate, ...rows.slice(place)];
}

/** An agent that crashed has left its calls without an end, and some turns end before all their calls. */
function withoutRunningCalls(rows: readonly StoreMessage[]): readonly StoreMessage[] {
  if (!rows.some(isLeftRunning)) return rows;
  return rows.map((row) =>
    row.tool && isLeftRunning(row)
      ? { ...row, tool: { ...row.tool, state: "stopped", result: TOOL_STOPPED_RESULT } }
      : row,
  );
}

/** A question and a request for permission may still be open. */
function isLeftRunning({ tool }: StoreMessage): boolean {
  return tool?.state === "running" && !awaitsPermission(tool) && !questionOf(tool);
}

/** The agent chooses the ids, and React repeats or reorders rows that share a key. */
const withUniqueIds = keepSettledTurns<StoreMessage, readonly StoreMessage[], undefined>({
  rules: MESSAGE_TURNS,
  nothing: [],
  extend(before, messages, _context, isSettled) {
    const taken = new Set<string>();
    // Settled messages share no id with later ones, but one of them may have a made-up id.
    const isTaken = (id: string): boolean =>
      taken.has(id) || (id.includes("#") && before.some((message) => message.id === id));
    const rows = messages.filter(isShown).map((message, index) => {
      let { id } = message;
      while (isTaken(id)) id = `${id}#${before.length + index}`;
      taken.add(id);
      return id === message.id ? message : { ...message, id };
    });
    return continueList(before, isSettled ? gatherSubagentWork(rows) : rows);
  },
});

/** A blank text renders nothing, so a run of them would fill the list's window with an empty page. */
function isShown({ kind, text }: StoreMessage): boolean {
  return SHOWN_KINDS.has(kind) && (kind !== "agent-text" || isFilledText(text));
}

function memoizeLast<Arguments extends readonly unknown[], Result>(
  compute: (...args: Arguments) => Result,
): (...args: Arguments) => Result {
  let last: { readonly args: Arguments; readonly result: Result } | undefined;
  return (...args) => {
    if (!last?.args.every((value, index) => value === args[index])) {
      last = { args, result: compute(...args) };
    }
    return last.result;
  };
}
