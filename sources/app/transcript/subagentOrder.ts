/** Sub-agents that work at the same time write their rows alternately, which nobody could follow. */
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";

/** Moves all that a sub-agent did in a turn to the place where it began. */
export function withSubagentsTogether(messages: readonly StoreMessage[]): readonly StoreMessage[] {
  const leaders = new Map<string, string>();
  const rowsOfSubagents = new Map<string, StoreMessage[]>();
  const ordered: (StoreMessage | StoreMessage[])[] = [];
  for (const message of messages) {
    const { kind, turn, agent } = message;
    const isWork = kind === "agent-text" || kind === "tool-call";
    if (!isWork || !turn || !agent) {
      ordered.push(message);
      continue;
    }
    // The agent that was asked is the first to do something.
    const leader = leaders.get(turn) ?? agent;
    leaders.set(turn, leader);
    if (agent === leader) {
      ordered.push(message);
      continue;
    }
    const key = JSON.stringify([turn, agent]);
    const rows = rowsOfSubagents.get(key);
    if (rows) rows.push(message);
    else {
      const first = [message];
      rowsOfSubagents.set(key, first);
      ordered.push(first);
    }
  }
  return rowsOfSubagents.size > 0 ? ordered.flat() : messages;
}
