/** Tells on which turn the session's own agent works, or has worked last. */
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { isSubagent } from "../messages/subagents";
import { trimmedTurn } from "../messages/turnRoutes";

/** Null for what happens beside the agent's own work: that of sub-agents, and answers on the side. */
export function turnOfOwnMessage(message: StoreMessage): string | null {
  return isSubagent(message.agent) || message.isAside ? null : trimmedTurn(message);
}

/** Null for a notice, too: a turn can fail before the agent takes it up. */
export function turnOfOwnOutput(message: StoreMessage): string | null {
  return message.isAside ? null : turnOfOutput(message);
}

/** Like `turnOfOwnOutput`, but also tells the turn of an answer on the side. */
export function turnOfOutput(message: StoreMessage): string | null {
  const isOutput = message.kind === "agent-text" || message.kind === "tool-call";
  return isOutput && !isSubagent(message.agent) ? trimmedTurn(message) : null;
}

export function latestTurn(
  messages: readonly StoreMessage[],
  turnOf: (message: StoreMessage) => string | null,
): string | null {
  const latest = messages.findLast((message) => turnOf(message) !== null);
  return latest ? turnOf(latest) : null;
}
