/** A place on a machine where sessions run: the host itself or a sandbox on it. */
export interface ExecutionEnvironment {
  readonly id: string;
  readonly name: string;
  /** "sandbox", "host", or a kind that this client does not know. */
  readonly kind: string;
  readonly isDefault?: boolean;
  /** "running" when the environment can be used. */
  readonly lifecycleState: string;
  /** "unhealthy" blocks its use. */
  readonly healthStatus?: string | null;
  readonly machineId?: string | null;
}
