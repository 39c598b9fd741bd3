/** Message builders and a chat runtime that a test changes by hand. */
import { createStore } from "@zanvo/zoda/lib/store";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import type { AgentToolCallMessage } from "../displayItems/displayItemTypes";
import type {
  AgentChatMessage,
  AgentChatRuntime,
  AgentTranscriptSource,
} from "../runtime/chatTypes";

type Fields = Partial<AgentChatMessage>;

/**
 * Messages share their place and time unless a test sets them, so a test that depends on order
 * must pass its own values.
 */
const DEFAULTS = { seq: 1, createdAt: 1000, agent: "agent_root", turn: "t1" };

export function userText(id: string, fields: Fields = {}): AgentChatMessage {
  // The given fields come last and win over everything before them, even the id and the null
  // agent.
  return { ...DEFAULTS, id, kind: "user-text", text: id, agent: null, ...fields };
}

export function agentText(id: string, fields: Fields = {}): AgentChatMessage {
  return { ...DEFAULTS, id, kind: "agent-text", text: id, ...fields };
}

export function toolCall(
  id: string,
  tool: Partial<StoreToolCall> = {},
  fields: Fields = {},
): AgentToolCallMessage {
  // Here the kind and the tool come after the given fields, which therefore cannot replace them;
  // the tool is changed through its own argument. The call takes the message's id unless that
  // argument names another.
  return {
    ...DEFAULTS,
    id,
    ...fields,
    kind: "tool-call",
    tool: { id, name: "Read", state: "completed", ...tool },
  };
}

export type TestChatState = Omit<AgentTranscriptSource, "sessionId">;

export interface TestChat extends AgentChatRuntime {
  change(fields: Partial<TestChatState>): void;
  append(...messages: AgentChatMessage[]): void;
}

/** Returns the same data for every session id, with its messages oldest first. */
export function createTestChat(initial: Partial<TestChatState> = {}): TestChat {
  const store = createStore<TestChatState>({
    messages: [],
    isLoaded: true,
    session: null,
    settings: {},
    streaming: null,
    ...initial,
  });
  // The merge is shallow: a field that is not named keeps its identity, so a new streaming text
  // leaves the session and the settings the same objects for a chat that compares by identity.
  const change = (fields: Partial<TestChatState>) =>
    store.update((state) => ({ ...state, ...fields }));
  return {
    change,
    // A new array is needed, because a message pushed into the old one would leave its identity
    // unchanged. Reading the current state on each call lets several appends in a row add up.
    append: (...messages) => change({ messages: [...store.getSnapshot().messages, ...messages] }),
    subscribe: store.subscribe,
    getSession: () => store.getSnapshot().session,
    getMessages: store.getSnapshot,
    getStreamingText: () => store.getSnapshot().streaming,
    getLocalSettings: () => store.getSnapshot().settings,
  };
}
