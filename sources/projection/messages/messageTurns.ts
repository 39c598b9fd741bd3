/** Tells which messages of a transcript must be read together, and so where it can be cut. */
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { REFERS_TO_ANYTHING, type TurnRules } from "../settledTurns";
import { PERMISSION_GATE_TOOL } from "./sessionEnvelope";
import { trimmedTurn } from "./turnRoutes";

export const MESSAGE_TURNS: TurnRules<StoreMessage> = {
  isUserInput,
  turnOf: (message) => (isUserInput(message) ? null : trimmedTurn(message)),
  tiesOf(message) {
    const { id, kind, tool } = message;
    const turn = trimmedTurn(message);
    // Without a turn, a gate may guard a call of any turn.
    if (turn === null && tool?.name === PERMISSION_GATE_TOOL) return REFERS_TO_ANYTHING;
    const ties = [`message ${id}`];
    if (tool?.id) ties.push(`call ${tool.id}`);
    // An agent's messages without a turn count as those of one turn.
    if (turn !== null) ties.push(`turn ${turn}`);
    else if (kind === "agent-text" || kind === "tool-call") ties.push("no turn");
    return ties;
  },
};

function isUserInput({ kind }: StoreMessage): boolean {
  return kind === "user-text";
}
