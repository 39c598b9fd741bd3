import { count } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";

const outcomesSchema = v.pipe(
  v.object({
    primaryTurns: count,
    terminalOutcomes: v.object({
      completed: count,
      failed: count,
      cancelled: count,
      exhausted: count,
      blocked: count,
      outcomeUnknown: count,
      unreported: count,
    }),
  }),
  v.check(
    ({ primaryTurns, terminalOutcomes }) =>
      Object.values(terminalOutcomes).reduce((sum, turns) => sum + turns, 0) === primaryTurns,
  ),
);

export type PrimaryTurnOutcomes = v.InferOutput<typeof outcomesSchema>;

/** How many primary agent turns there were and how they ended; null unless the counts add up. */
export function readPrimaryTurnOutcomes(totals: unknown): PrimaryTurnOutcomes | null {
  const outcomes = v.safeParse(outcomesSchema, totals);
  return outcomes.success ? outcomes.output : null;
}
