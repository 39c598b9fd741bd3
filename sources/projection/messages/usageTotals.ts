/** Folds model calls into a session's totals, with one bucket for each provider and model. */
import type {
  ProviderModelUsageBucket,
  UsageSums,
  ZodaUsageSnapshot,
  ZodaUsageTotals,
} from "@zanvo/zoda/records/usage";
import { countOrNull, type Draft, nonBlankString, setIfPresent } from "./fieldReaders";
import { isKnownAmount } from "./usageSnapshot";

/**
 * The counts start at 0, not null, because a null sum can never become known again.
 */
const NO_CALLS: UsageSums = {
  modelCalls: 0,
  promptTokens: 0,
  completionTokens: 0,
  totalTokens: 0,
  reasoningTokens: 0,
  cachedPromptTokens: 0,
  cacheWriteTokens: 0,
  estimatedCalls: 0,
};

/**
 * Unknown is contagious: 100 plus null is null, and adding 50 to that is null again. A total is
 * thus a number only if every call reported one.
 */
export function addKnownUsageCounts(left: unknown, right: unknown): number | null {
  return isKnownAmount(left) && isKnownAmount(right) ? left + right : null;
}

export function accumulateZodaUsageCall(
  previous: ZodaUsageTotals | null,
  call: ZodaUsageSnapshot,
): ZodaUsageTotals {
  // `addCall` returns a new object, so `Object.assign` never writes into `previous`.
  const totals: Draft<ZodaUsageTotals> = Object.assign(addCall(previous ?? NO_CALLS, call), {
    providerModelBuckets: addToBuckets(previous ? bucketsOf(previous) : [], call),
  });
  setIfPresent(totals, "lastContextCall", call.contextWindow ? call : previous?.lastContextCall);
  return totals;
}

/** Totals from before buckets existed become one bucket without provider and model. */
function bucketsOf(totals: ZodaUsageTotals): readonly ProviderModelUsageBucket[] {
  if (totals.providerModelBuckets.length > 0 || totals.modelCalls <= 0) {
    return totals.providerModelBuckets;
  }
  // Drops the two fields that are not sums; what remains has the shape of a bucket. Later calls
  // with neither provider nor model are added to this same bucket.
  const { providerModelBuckets: _buckets, lastContextCall: _call, ...sums } = totals;
  return [{ ...sums, providerId: null, model: null }];
}

function addToBuckets(
  buckets: readonly ProviderModelUsageBucket[],
  call: ZodaUsageSnapshot,
): ProviderModelUsageBucket[] {
  const providerId = nonBlankString(call.providerId);
  const model = nonBlankString(call.model);
  // Both sides are normalized, so a blank provider or model falls into the same bucket as a null
  // one.
  const earlier = buckets.find(
    (each) =>
      nonBlankString(each.providerId) === providerId && nonBlankString(each.model) === model,
  );
  const bucket: Draft<ProviderModelUsageBucket> = Object.assign(
    addCall(earlier ?? NO_CALLS, call),
    { providerId, model },
  );
  // Earlier costs of 1200 over 2 calls plus a call of 300 give 1500 over 3. A call without a cost,
  // or a sum beyond the safe integer range, leaves 1200 over 2, while `modelCalls` still grows.
  const costMicros = call.cost && (earlier?.costMicros ?? 0) + call.cost.totalMicros;
  if (Number.isSafeInteger(costMicros)) {
    bucket.costMicros = costMicros;
    bucket.knownCostCalls = (earlier?.knownCostCalls ?? 0) + 1;
  } else {
    // The bucket was built afresh from the sums alone, so the earlier cost must be carried over or
    // it would be lost.
    setIfPresent(bucket, "costMicros", earlier?.costMicros);
    setIfPresent(bucket, "knownCostCalls", earlier?.knownCostCalls);
  }
  // An updated bucket keeps its place in the list; a new one goes to the end.
  return earlier ? buckets.map((each) => (each === earlier ? bucket : each)) : [...buckets, bucket];
}

function addCall(sums: UsageSums, call: ZodaUsageSnapshot): UsageSums {
  return {
    modelCalls: sums.modelCalls + 1,
    promptTokens: addKnownUsageCounts(sums.promptTokens, call.promptTokens),
    completionTokens: addKnownUsageCounts(sums.completionTokens, call.completionTokens),
    totalTokens: addKnownUsageCounts(sums.totalTokens, call.totalTokens),
    reasoningTokens: addKnownUsageCounts(sums.reasoningTokens, call.reasoningTokens),
    cachedPromptTokens: addKnownUsageCounts(sums.cachedPromptTokens, call.cachedPromptTokens),
    cacheWriteTokens: countOrNull(
      addKnownUsageCounts(countOrNull(sums.cacheWriteTokens), countOrNull(call.cacheWriteTokens)),
    ),
    estimatedCalls: sums.estimatedCalls + (call.isEstimated ? 1 : 0),
  };
}
