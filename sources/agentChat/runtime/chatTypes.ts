/** What a host hands to the chat package, which itself knows no store, server or account. */
import type { Session } from "@zanvo/zoda/records/session";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type { ReactNode } from "react";

export type AgentChatMessage = StoreMessage;

export type AgentChatMetadata = Session["metadata"];

/** The fields of the host's session record that the chat reads. */
export interface AgentChatSession {
  readonly thinking?: boolean;
  readonly turnInFlight?: boolean;
  readonly metadata?: AgentChatMetadata;
  readonly agentState?: { readonly controlledByUser?: unknown } | null;
}

export interface AgentStreamingText {
  /** The part of the reply streamed so far. */
  readonly text: string;
  /** True while the text is reasoning rather than the answer. */
  readonly thinking?: boolean;
}

export type AgentChatSettings = Readonly<Record<string, unknown>>;

export interface AgentChatMessages {
  readonly messages: readonly AgentChatMessage[];
  readonly isLoaded: boolean;
}

export interface AgentMessageActionArgs {
  readonly message: AgentChatMessage;
  readonly metadata?: AgentChatMetadata;
  readonly sessionId?: string;
}

export type AgentMessageActionsRenderer = (args: AgentMessageActionArgs) => ReactNode;

/**
 * The chat detects change by identity alone: every getter must return the same value until the data
 * behind it changes.
 */
export interface AgentChatRuntime {
  subscribe?(listener: () => void): () => void;
  getSession(sessionId: string): AgentChatSession | null | undefined;
  getMessages(sessionId: string): AgentChatMessages;
  getStreamingText(sessionId: string): AgentStreamingText | null;
  getLocalSettings(): AgentChatSettings;
  readonly renderMessageActions?: AgentMessageActionsRenderer;
}

/** What the transcript read from the runtime for one session. */
export interface AgentTranscriptSource extends AgentChatMessages {
  readonly sessionId: string;
  readonly session: AgentChatSession | null;
  readonly settings: AgentChatSettings;
  readonly streaming: AgentStreamingText | null;
}

/** The same, with the list items made from it. */
export interface AgentTranscriptSnapshot<Item> extends AgentTranscriptSource {
  readonly items: readonly Item[];
}
