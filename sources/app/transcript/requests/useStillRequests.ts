import type { AgentChatRuntime } from "@zanvo/zoda/agentChat";
import { isUserMessage } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import { useMemo } from "react";
import { isOpenRequest } from "./openRequests";

/**
 * Keeps the transcript still while a request is in sight: each new row would move the buttons, and a
 * press on one would meet the next. Another request, an answer or the user's message moves it again, and
 * so does `letFollow`, for what a failed answer adds below the buttons.
 */
export function useStillRequests(runtime: AgentChatRuntime, sessionId: string, width: number) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another width moves the buttons anyway, perhaps below the view
  return useMemo(() => {
    /** The requests in sight at the last check, and those that were also in sight at the check before. */
    let seen = "";
    let settled = "";
    const readOpen = (): string => {
      const { messages } = runtime.getMessages(sessionId);
      const open = messages.filter(isOpenRequest);
      if (open.length === 0) return "";
      return [...open, messages.findLast(isUserMessage)].map((message) => message?.id).join();
    };
    const letFollow = (): void => {
      seen = "";
      settled = "";
    };
    return {
      letFollow,
      keepsStill: () => settled !== "" && settled === readOpen(),
      onCheck(isInSight: boolean): void {
        const open = isInSight ? readOpen() : "";
        settled = open === seen ? open : "";
        seen = open;
      },
    };
  }, [runtime, sessionId, width]);
}
