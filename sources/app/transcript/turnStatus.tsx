/** Tells a screen reader what changes about the agent's turn, which others see in the transcript. */
import type { AgentChatRuntime } from "@zanvo/zoda/agentChat";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import { type ReactElement, useState, useSyncExternalStore } from "react";
import { StyleSheet, Text } from "react-native";
import { subscriptionOf, useOpenRequests } from "./requests/openRequests";

export interface TurnStatusProps {
  readonly runtime: AgentChatRuntime;
  readonly sessionId: string;
}

export function TurnStatus({ runtime, sessionId }: TurnStatusProps): ReactElement {
  const isInFlight = (): boolean => hasOpenTurn(runtime.getSession(sessionId));
  const isWorking = useSyncExternalStore(subscriptionOf(runtime), isInFlight, isInFlight);
  // A turn that ended before the transcript was opened is no news.
  const [hasWorked, setHasWorked] = useState(isWorking);
  if (isWorking && !hasWorked) setHasWorked(true);
  const isWaiting = useOpenRequests(runtime, sessionId).length > 0;
  const work = isWaiting ? "The agent waits for you." : "The agent is working.";
  return (
    <Text role="status" aria-live="polite" style={styles.unseen}>
      {hasWorked && (isWorking ? work : "The agent's turn has ended.")}
    </Text>
  );
}

const styles = StyleSheet.create({
  unseen: { position: "absolute", width: 1, height: 1, overflow: "hidden", opacity: 0 },
});
