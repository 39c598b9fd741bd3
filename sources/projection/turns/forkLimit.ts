/** Tells how far into a conversation a fork can begin, before the user tries it. */
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { findUnforkable } from "../messages/forkValidation";
import { MESSAGE_TURNS } from "../messages/messageTurns";
import { keepSettledTurns } from "../settledTurns";

const readLimit = keepSettledTurns<StoreMessage, number, undefined>({
  rules: MESSAGE_TURNS,
  nothing: Number.POSITIVE_INFINITY,
  extend(before, messages) {
    if (before !== Number.POSITIVE_INFINITY) return before;
    const stored = messages.filter(({ seq }) => (seq ?? 0) > 0);
    return stored[findUnforkable(stored.map(recordOf))]?.seq ?? before;
  },
});

/** The `seq` of the first message that no fork can copy; infinite if there is none. */
export function forkLimit(messages: readonly StoreMessage[]): number {
  return readLimit(messages, undefined);
}

/** The record from which the message was made, as far as forks look at it. */
function recordOf({ kind, content, sessionEnvelope }: StoreMessage): object {
  if (sessionEnvelope) return { role: "session", content: sessionEnvelope };
  return kind === "user-text" ? { role: "user", content } : {};
}
