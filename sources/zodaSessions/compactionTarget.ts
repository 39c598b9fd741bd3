/** The number of context tokens at which a session summarises its older turns. */
export const COMPACTION_TARGET_MIN = 20_000;
export const COMPACTION_TARGET_MAX = 2_000_000;
/**
 * The texts below spell out this default as "250k", the limits as "20,000 to 2,000,000" and the
 * percentage as "85%", so changing a number means changing them too.
 */
export const COMPACTION_TARGET_DEFAULT = 250_000;
const CONTEXT_WINDOW_PERCENT = 85;

export type CompactionTargetParseResult =
  | { readonly ok: true; readonly tokens: number }
  | { readonly ok: false; readonly reason: "empty" | "not_a_number" | "out_of_range" };

/**
 * The kind tells which rule gave the number: the fixed default or the share of the window.
 */
export type CompactionTargetDefault =
  | { readonly kind: "unknown"; readonly tokens: null }
  | { readonly kind: "fixed" | "share"; readonly tokens: number };

export function parseCompactionTarget(input: string): CompactionTargetParseResult {
  const text = input.trim();
  if (!text) return { ok: false, reason: "empty" };
  // Commas are accepted only as thousands separators: "2,000,000" passes and "25,0000" doesn't.
  // Signs, decimals and exponents such as "1e5" fail as well.
  if (!/^(?:\d+|\d{1,3}(?:,\d{3})+)$/.test(text)) return { ok: false, reason: "not_a_number" };
  // A very long run of digits becomes Infinity, which the upper limit turns into "out_of_range".
  const tokens = Number(text.replaceAll(",", ""));
  return tokens >= COMPACTION_TARGET_MIN && tokens <= COMPACTION_TARGET_MAX
    ? { ok: true, tokens }
    : { ok: false, reason: "out_of_range" };
}

/** Throws the user's sentence for a target that is present, null included, and not valid. */
export function assertCompactionTarget(tokens: number | null | undefined): void {
  if (tokens === undefined) return;
  // Going through text applies the same rules as for typed input: null becomes "null" and 20000.5
  // keeps its point, so both fail as "not_a_number".
  const parsed = parseCompactionTarget(String(tokens));
  if (!parsed.ok) throw new Error(compactionTargetErrorText(parsed.reason));
}

/**
 * The locale is fixed, so whole numbers get commas that parseCompactionTarget can read back.
 */
export function formatCompactionTarget(tokens: number): string {
  return tokens.toLocaleString("en-US");
}

/**
 * The outer Number drops a trailing zero: 1,000,000 gives "1.0", then "1M".
 */
export function formatCompactionTargetShort(tokens: number): string {
  return tokens >= 1_000_000
    ? `${Number((tokens / 1_000_000).toFixed(1))}M`
    : `${Math.round(tokens / 1000)}k`;
}

export function compactionTargetDefault(contextWindow?: number | null): CompactionTargetDefault {
  // The first test covers undefined, null, zero and NaN; the others cover Infinity and negative
  // numbers.
  if (!contextWindow || !Number.isFinite(contextWindow) || contextWindow < 0) {
    return { kind: "unknown", tokens: null };
  }
  // Takes the percentage and rounds down to whole thousands in one step: 200,000 × 85 / 100,000 is
  // 170, so the share is 170,000.
  const share = Math.floor((contextWindow * CONTEXT_WINDOW_PERCENT) / 100_000) * 1000;
  // A small share is raised to the minimum, so the default is itself a valid target.
  return share >= COMPACTION_TARGET_DEFAULT
    ? { kind: "fixed", tokens: COMPACTION_TARGET_DEFAULT }
    : { kind: "share", tokens: Math.max(share, COMPACTION_TARGET_MIN) };
}

/** Explains the default. The scope "session" means a running session, any other one before a start. */
export function compactionTargetDefaultParts(
  contextWindow: number | null | undefined,
  scope?: string,
): { readonly lead: string; readonly rest: string } {
  const { kind } = compactionTargetDefault(contextWindow);
  // Zero only gives the formatter a number; the texts for an unknown window don't use this phrase.
  const window = `${formatCompactionTargetShort(contextWindow ?? 0)}-token context window`;
  const running = {
    fixed: ["New sessions start at 250k", `when the model has a ${window}`],
    unknown: [
      "New sessions start at 250k",
      "or at 85% of the model's context window when that is smaller",
    ],
    share: ["New sessions start at 85%", `of the window, because this model has a ${window}`],
  } as const;
  const beforeStart = {
    fixed: ["250k is the default", `for models with a ${window}`],
    unknown: ["250k is the default", "or 85% of the model's context window when that is smaller"],
    share: ["85% of the window is the default", `for a model with a ${window}`],
  } as const;
  const [lead, rest] = (scope === "session" ? running : beforeStart)[kind];
  const suffix =
    scope === "session"
      ? "Changing this setting only affects this session."
      : "You can change it before starting.";
  return { lead, rest: `${rest}. ${suffix}` };
}

export function compactionTargetDefaultNote(
  contextWindow: number | null | undefined,
  scope?: string,
): string {
  const { lead, rest } = compactionTargetDefaultParts(contextWindow, scope);
  return `${lead} ${rest}`;
}

/** The sentence for a parse failure's reason or a server's error code. */
export function compactionTargetErrorText(reason: string): string {
  if (
    ["empty", "not_a_number", "out_of_range"].includes(reason) ||
    reason.startsWith("compaction_target_tokens_")
  ) {
    return "Enter a whole number from 20,000 to 2,000,000 tokens.";
  }
  // A busy runner may be reported as a code or as a sentence, so the sentence is matched by its
  // words, in upper or lower case.
  if (
    reason === "session_turn_limits_require_idle_resume" ||
    /session runner is still active/i.test(reason)
  ) {
    return "The agent is working right now. Change the compaction target when it has finished its turn.";
  }
  if (reason === "runtime_capability_unsupported") {
    return "This session's runtime does not support a compaction target.";
  }
  return "Couldn't save the compaction target. Try again.";
}
