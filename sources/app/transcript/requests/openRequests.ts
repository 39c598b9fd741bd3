/** What the agent waits for. */
import type { AgentChatMessage, AgentChatRuntime } from "@zanvo/zoda/agentChat";
import { subscribeToNothing } from "@zanvo/zoda/lib/useStore";
import {
  type StructuredQuestion,
  structuredQuestionFromMessage,
} from "@zanvo/zoda/projection/turns/structuredQuestion";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { useMemo, useSyncExternalStore } from "react";
import { awaitsPermission } from "./requestedCall";

/** Null also for the question of another conversation that a fork has copied. */
export function questionOf(tool: StoreToolCall): StructuredQuestion | null {
  return tool.outcomeUnrecorded ? null : structuredQuestionFromMessage({ tool });
}

/**
 * An expired permission request no longer counts as open, and neither does a question whose state
 * is anything but pending.
 */
export function isOpenRequest({ tool }: AgentChatMessage): boolean {
  if (!tool) return false;
  // Without an expiry the limit is infinity, so the clock never closes the request.
  const { expiresAt = Number.POSITIVE_INFINITY } = tool.permission ?? {};
  return (
    (awaitsPermission(tool) && expiresAt > Date.now()) || questionOf(tool)?.state === "pending"
  );
}

export function useOpenRequests(
  runtime: AgentChatRuntime,
  sessionId: string,
): readonly AgentChatMessage[] {
  // React compares snapshots by identity, so this returns the stored list as it is. Filtering
  // makes a new array each time, which as a snapshot would look like a change on every check; it
  // therefore happens in the memo below.
  const readMessages = () => runtime.getMessages(sessionId).messages;
  const messages = useSyncExternalStore(subscriptionOf(runtime), readMessages, readMessages);
  return useMemo(() => messages.filter(isOpenRequest), [messages]);
}

/** Whether nothing more comes before the user does something. */
export function useIsSettled(runtime: AgentChatRuntime, sessionId: string): boolean {
  function isSettled(): boolean {
    if (!hasOpenTurn(runtime.getSession(sessionId))) return true;
    const last = runtime.getMessages(sessionId).messages.at(-1);
    // Only the last message decides: an open request with more output after it leaves an open turn
    // unsettled, and so does an empty transcript.
    return last !== undefined && isOpenRequest(last);
  }
  return useSyncExternalStore(subscriptionOf(runtime), isSettled, isSettled);
}

/**
 * React subscribes anew when it is given a different function, so no new closure is made here on
 * each render.
 */
export function subscriptionOf(runtime: AgentChatRuntime): (listener: () => void) => () => void {
  return runtime.subscribe ?? subscribeToNothing;
}
