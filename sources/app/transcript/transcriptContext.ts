import type { AgentPermissionActionHandlers } from "@zanvo/zoda/agentChat";
import { createContext, useContext } from "react";
import type { View } from "react-native";
import type { ActionStops } from "./actionStops";
import type { ForkControl } from "./useFork";

/** The widest that a row of the transcript grows, side margins included. */
export const TRANSCRIPT_MAX_WIDTH = 800;

/** The rows on the page that wait for the user's answer. */
export type RequestViews = Set<View>;

/** What every row of one transcript shares. */
export interface TranscriptContextValue {
  readonly sessionId: string;
  readonly permissions: AgentPermissionActionHandlers;
  readonly fork?: ForkControl;
  /** The session's agent is not the built-in one, and lists the answers to its requests itself. */
  readonly runsNatively?: boolean;
  readonly requestViews: RequestViews;
  readonly actionStops: ActionStops;
  /** Call it when the answer to the request of this message could not be sent. */
  readonly onAnswerFailed: (messageId: string) => void;
  /** On a narrow screen the content is not indented under the avatar. */
  readonly isCompact: boolean;
}

export const TranscriptContext = createContext<TranscriptContextValue | null>(null);

export function useTranscriptContext(): TranscriptContextValue {
  const value = useContext(TranscriptContext);
  if (!value) throw new Error("Transcript rows must be rendered inside a TranscriptView.");
  return value;
}
