/** What the agent waits for. */
import type { AgentChatMessage, AgentChatRuntime } from "@zanvo/zoda/agentChat";
import { structuredQuestionFromMessage } from "@zanvo/zoda/projection/turns/structuredQuestion";
import { useSyncExternalStore } from "react";
import { awaitsPermission } from "./toolCallValues";

export function isOpenRequest({ tool }: AgentChatMessage): boolean {
  if (!tool) return false;
  // A permission without an expiry time stays open until it is answered; one whose time has passed
  // no longer counts as awaited.
  const { expiresAt = Number.POSITIVE_INFINITY } = tool.permission ?? {};
  return (
    (awaitsPermission(tool) && expiresAt > Date.now()) ||
    structuredQuestionFromMessage({ tool })?.state === "pending"
  );
}

/** Whether nothing more comes before the user does something. */
export function useIsSettled(runtime: AgentChatRuntime, sessionId: string): boolean {
  function isSettled(): boolean {
    const session = runtime.getSession(sessionId);
    // An unknown session counts as settled, too. Otherwise only the last message decides, and a
    // running session without messages is not settled.
    if (!session?.thinking && !session?.turnInFlight) return true;
    const last = runtime.getMessages(sessionId).messages.at(-1);
    return last !== undefined && isOpenRequest(last);
  }
  return useSyncExternalStore(subscriptionOf(runtime), isSettled, isSettled);
}

export function subscriptionOf(runtime: AgentChatRuntime): (listener: () => void) => () => void {
  // React subscribes again whenever this function changes, so the fallback is one shared function.
  // The runtime's own `subscribe` is handed over detached and must work without `this`.
  return runtime.subscribe ?? subscribeToNothing;
}

function subscribeToNothing(): () => void {
  return () => {};
}
