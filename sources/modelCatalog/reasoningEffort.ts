export const REASONING_EFFORT_LEVELS = [
  "minimal",
  "low",
  "medium",
  "high",
  "xhigh",
  "max",
  "ultra",
] as const;

export type ReasoningEffortLevel = (typeof REASONING_EFFORT_LEVELS)[number];

/** What a picker offers: a level, or "auto" to let the model decide. */
export type ReasoningEffortChoice = ReasoningEffortLevel | "auto";

/** Offered for a model that does not declare its own levels. */
export const UNDECLARED_EFFORT_LEVELS = [
  "low",
  "medium",
  "high",
  "xhigh",
] as const satisfies readonly ReasoningEffortLevel[];

export function isReasoningEffortLevel(value: unknown): value is ReasoningEffortLevel {
  return REASONING_EFFORT_LEVELS.some((level) => level === value);
}

export function isReasoningEffortChoice(value: unknown): value is ReasoningEffortChoice {
  return value === "auto" || isReasoningEffortLevel(value);
}
