/** Token usage of model calls. A count is known exactly or null; a sum with an unknown term is null. */

export interface UsageCounts {
  readonly promptTokens: number | null;
  readonly completionTokens: number | null;
  readonly totalTokens: number | null;
  readonly reasoningTokens: number | null;
  readonly cachedPromptTokens: number | null;
  readonly cacheWriteTokens: number | null;
}

/**
 * `totalMicros` is required, while the split into `parts` may be absent, so a reader cannot rely
 * on the parts to show a cost.
 */
export interface UsageCost {
  readonly totalMicros: number;
  readonly basis?: string;
  readonly parts?: {
    readonly uncachedInput: number;
    readonly cacheRead: number;
    readonly cacheWrite: number;
    readonly output: number;
  };
}

/**
 * Each figure can be null by itself. A reader has to check `free` or `usedPercent` even when
 * `used` and `window` are known.
 */
export interface UsageContextWindow {
  readonly used: number | null;
  readonly window: number | null;
  readonly free: number | null;
  readonly maxOutput: number | null;
  readonly compactionThreshold: number | null;
  readonly usedPercent: number | null;
  readonly thresholdPercent: number | null;
}

/** One model call, as the agent reported it. */
export interface ZodaUsageSnapshot extends UsageCounts {
  readonly model: string | null;
  readonly providerId: string | null;
  readonly providerCallId: string | null;
  /**
   * Absent means that no cost was reported, which is different from a cost of 0.
   */
  readonly cost?: UsageCost;
  readonly contextWindow?: UsageContextWindow;
  /**
   * The optional counts are left out when unknown, unlike the inherited ones, which are then null.
   * Code that handles both needs a check such as `== null`.
   */
  readonly uncachedInputTokens?: number;
  readonly freshInputTokens?: number;
  readonly contextInputTokens?: number;
  readonly callPurpose?: string;
  readonly reasoningEffort: string | null;
  readonly historyMessageCount: number | null;
  readonly historyEstimatedTokens: number | null;
  readonly systemTokens?: number;
  readonly toolsTokens?: number;
  readonly historyTokens?: number;
  readonly userTokens?: number;
  readonly toolResultTokens?: number;
  readonly isEstimated: boolean;
  /**
   * Has three values, so a plain falsy test would merge null with a definite false.
   */
  readonly isProviderReported: boolean | null;
  readonly observedPromptTokens: number | null;
  readonly observedCompletionTokens: number | null;
  readonly observedTotalTokens: number | null;
  readonly projectIntelligencePromptTokens?: number;
  readonly projectIntelligenceContextRevision?: number;
  readonly projectIntelligenceWorkItemRevision?: number;
}

/**
 * The inherited counts become null as soon as one call lacks them: prompt counts of 100 and null
 * give null, while `modelCalls` still says 2.
 */
export interface UsageSums extends UsageCounts {
  readonly modelCalls: number;
  readonly estimatedCalls: number;
}

export interface ProviderModelUsageBucket extends UsageSums {
  readonly providerId: string | null;
  readonly model: string | null;
  /** The sum over the `knownCostCalls` calls that reported a cost. */
  readonly costMicros?: number;
  /**
   * Compare it with `modelCalls` to see whether the cost is complete. Calls that cost 500, 700 and
   * an unreported amount give `costMicros` 1200, `knownCostCalls` 2 and `modelCalls` 3.
   */
  readonly knownCostCalls?: number;
}

export interface ZodaUsageTotals extends UsageSums {
  readonly providerModelBuckets: readonly ProviderModelUsageBucket[];
  /** The newest call that reported its context window. */
  readonly lastContextCall?: ZodaUsageSnapshot;
}

export interface SessionZodaUsage {
  /**
   * The timestamp is added here because a snapshot has none of its own.
   */
  readonly last: ZodaUsageSnapshot & { readonly timestamp: number };
  readonly session: ZodaUsageTotals;
}

export interface LatestUsage {
  readonly inputTokens: number | null;
  readonly outputTokens: number | null;
  readonly cacheCreation: number | null;
  readonly cacheRead: number | null;
  readonly timestamp: number;
}

export interface UsageObservation {
  readonly sourceMessageId: string;
  readonly seq: number;
  /**
   * An observation whose turn id is null has no key into the `turns` map of `SessionTurnUsage`.
   */
  readonly turnId: string | null;
  readonly agentId: string | null;
  readonly timestamp: number | null;
  readonly usage: ZodaUsageSnapshot;
}

export interface TurnUsageEntry {
  readonly turnId: string;
  readonly acceptedMessageId?: string;
  readonly startedAt: number | null;
  readonly completedAt: number | null;
  readonly elapsedMs: number | null;
  /**
   * A plain string, not limited to `TURN_EXECUTION_OUTCOMES`, so a reader needs a branch for
   * values it does not know.
   */
  readonly outcome: string | null;
  readonly retryNotices: number;
}

export interface SessionTurnUsage {
  readonly observations: readonly UsageObservation[];
  /** A Map, because turn ids come from outside and may be "constructor". */
  readonly turns: ReadonlyMap<string, TurnUsageEntry>;
}

/** The usage part of a transcript's reducer state. */
export interface TranscriptUsageState {
  /**
   * Each of the three parts may be missing independently of the others.
   */
  readonly zodaUsage?: SessionZodaUsage;
  readonly latestUsage?: LatestUsage;
  readonly zodaTurnUsage?: SessionTurnUsage;
}
