/** Tells which rows of a transcript must be read together, and so where it can be cut. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { asRecord } from "@zanvo/zoda/lib/records";
import type { TurnRules } from "../settledTurns";
import { nonEmptyString } from "./fieldReaders";

export const ROW_TURNS: TurnRules<DecryptedSessionMessage> = {
  isUserInput,
  turnOf: (row) => (isUserInput(row) ? null : (turnsOf(row)[0] ?? null)),
  tiesOf: (row) => [`row ${row.id}`, ...turnsOf(row).map((turn) => `turn ${turn}`)],
};

function isUserInput({ content }: DecryptedSessionMessage): boolean {
  return asRecord(content).role === "user";
}

/** Looks wherever a reader of rows might find a turn, whether or not the row is well formed. */
function turnsOf({ content }: DecryptedSessionMessage): string[] {
  const record = asRecord(content);
  const inner = asRecord(record.content);
  return [inner, asRecord(inner.data), record]
    .map(({ turn }) => nonEmptyString(turn)?.trim())
    .filter((turn) => turn !== undefined);
}
