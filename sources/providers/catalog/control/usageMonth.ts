/** The usage recorded for one provider account in the current UTC month. */
import { count } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";

const COVERAGE = "recorded-events-only";
const INVALID_USAGE = "Invalid recorded account usage.";

/**
 * Null is a valid count here, but the key itself must be present: `v.nullable` does not accept a
 * missing member.
 */
const tokenEntries = {
  promptTokens: v.nullable(count),
  completionTokens: v.nullable(count),
  totalTokens: v.nullable(count),
};

/**
 * The name is kept apart from the counts so that a bad name and a bad count fail with different
 * messages.
 */
const modelName = v.object({ model: v.nullable(v.string()) });
const modelCounts = v.object({ calls: count, ...tokenEntries });
const callTotals = v.object({ attributedCalls: count, recordedSessions: v.nullable(count) });
const tokenTotals = v.object({ ...tokenEntries, unallocatedUsageEvents: count });

export type RecordedModelUsage = v.InferOutput<typeof modelName> &
  v.InferOutput<typeof modelCounts>;

export interface ProviderAccountUsageMonth
  extends v.InferOutput<typeof callTotals>,
    v.InferOutput<typeof tokenTotals> {
  readonly integrationAccountId: string;
  /** YYYY-MM. */
  readonly monthUtc: string;
  readonly fromUnixMs: number;
  readonly toExclusiveUnixMs: number;
  readonly coverage: typeof COVERAGE;
  readonly models: readonly RecordedModelUsage[];
}

export function parseProviderAccountUsageMonth(
  response: unknown,
  integrationAccountId: string,
  now = Date.now(),
): ProviderAccountUsageMonth {
  // The header comes first, so a reply for another account or month is refused before its figures
  // are read. Its `models` stay unknown until the next step.
  const header = parse(
    headerSchema(integrationAccountId, now),
    response,
    "Recorded usage does not match this account and month.",
  );
  const models = header.models.map((entry) => ({
    ...parse(modelName, entry, "Invalid recorded model usage."),
    ...parse(modelCounts, entry, INVALID_USAGE),
  }));
  const calls = parse(callTotals, response, INVALID_USAGE);
  const modelCalls = models.reduce((sum, model) => sum + model.calls, 0);
  // The calls of the models must add up exactly: 3 and 4 need `attributedCalls` to be 7. Sessions
  // may not outnumber calls, and a null session count is treated as 0 and passes.
  if (
    modelCalls !== calls.attributedCalls ||
    (calls.recordedSessions ?? 0) > calls.attributedCalls
  ) {
    throw new Error("Invalid recorded account usage coverage.");
  }
  // `models` must come last, because `header` still carries the unchecked entries under the same
  // name.
  return { ...header, ...calls, ...parse(tokenTotals, response, INVALID_USAGE), models };
}

function headerSchema(integrationAccountId: string, now: number) {
  const today = new Date(now);
  // Date.UTC carries an overflowing month into the next year: in December the offset 1 gives month
  // index 12, which is 1 January. The end of the month needs no special case.
  const monthStart = (offset: number): number =>
    Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + offset);
  // The expected values are built into the schema as literals. For a `now` in March 2024 only
  // "2024-03" passes, with the first instants of March and of April as its bounds.
  return v.object({
    integrationAccountId: v.literal(integrationAccountId),
    coverage: v.literal(COVERAGE),
    monthUtc: v.literal(today.toISOString().slice(0, 7)),
    fromUnixMs: v.literal(monthStart(0)),
    toExclusiveUnixMs: v.literal(monthStart(1)),
    models: v.array(v.unknown()),
  });
}

/** Keeps only the schema's members. */
function parse<Schema extends v.GenericSchema>(
  schema: Schema,
  value: unknown,
  message: string,
): v.InferOutput<Schema> {
  const result = v.safeParse(schema, value);
  if (!result.success) throw new Error(message);
  return result.output;
}
