/** How long to wait before redialling a lost device. */
export interface ReconnectPolicy {
  readonly initialDelayMs: number;
  readonly maxDelayMs: number;
  /** A connection that lasts this long resets the failure count. */
  readonly healthyResetMs: number;
  readonly circuitFailureThreshold: number;
  readonly circuitOpenMs: number;
  /** The fraction of each delay that is randomized, so that devices do not all dial at once. */
  readonly jitterRatio: number;
}

export interface ReconnectDecision {
  readonly delayMs: number;
  /** True once so many attempts have failed that each further one waits `circuitOpenMs`. */
  readonly circuitOpen: boolean;
}

export const P2P_RECONNECT_POLICY: ReconnectPolicy = Object.freeze({
  initialDelayMs: 2000,
  maxDelayMs: 300_000,
  healthyResetMs: 60_000,
  circuitFailureThreshold: 8,
  circuitOpenMs: 900_000,
  jitterRatio: 0.5,
});

/** `attempt` counts consecutive failures from 1; `random` is in [0, 1). */
export function computeReconnectDecision(
  attempt: number,
  random: number = Math.random(),
  policy: ReconnectPolicy = P2P_RECONNECT_POLICY,
): ReconnectDecision {
  const failures = Math.max(1, Math.floor(attempt));
  if (failures >= policy.circuitFailureThreshold) {
    return { delayMs: policy.circuitOpenMs, circuitOpen: true };
  }
  const longest = Math.min(
    policy.initialDelayMs * 2 ** Math.min(failures - 1, 30),
    policy.maxDelayMs,
  );
  const shortest = longest * (1 - policy.jitterRatio);
  const chance = Math.min(1, Math.max(0, random));
  return {
    delayMs: Math.round(shortest + (longest - shortest) * chance),
    circuitOpen: false,
  };
}
