/** The outcome of the last model listing of each integration account. */
import { definedFields } from "@zanvo/zoda/lib/records";
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";

/**
 * The type of `kind` below is derived from this list, so a new failure kind is added here alone.
 */
export const MODEL_PROBE_FAILURE_KINDS = [
  "auth_rejected",
  "rate_limited",
  "upstream_error",
  "request_rejected",
  "probe_failed",
  "no_models",
] as const;

export interface ModelProbeOutcome {
  readonly ok: boolean;
  readonly error?: string;
  readonly detail?: string;
  readonly kind?: (typeof MODEL_PROBE_FAILURE_KINDS)[number];
  readonly upstreamStatus?: number;
}

export interface ModelProbeRecord extends ModelProbeOutcome {
  readonly modelCount: number;
  readonly checkedAt: number;
}

/**
 * The map inside the store is replaced and never changed in place, so a snapshot that a reader
 * already holds stays as it was.
 */
const probes = createStore<ReadonlyMap<string, ModelProbeRecord>>(new Map(), {
  throwListenerFailures: true,
});

export const subscribeModelProbes = probes.subscribe;

export function recordModelProbe(
  integrationAccountId: string,
  {
    ok,
    error,
    detail,
    kind,
    upstreamStatus,
    models,
  }: ModelProbeOutcome & { readonly models?: readonly string[] },
  checkedAt = Date.now(),
): void {
  // Only the number of models is kept. A missing list and an empty one both count as 0, so `ok`
  // and `kind` have to tell a failure from an empty result.
  const record = {
    ok,
    ...definedFields({ error, detail, kind, upstreamStatus }),
    modelCount: models?.length ?? 0,
    checkedAt,
  };
  // The whole record is replaced, not merged: after a failure and then a success, the old `error`
  // and `kind` are gone.
  probes.update((records) => new Map(records).set(integrationAccountId, record));
}

export function getModelProbeRecord(integrationAccountId: string): ModelProbeRecord | undefined {
  return probes.getSnapshot().get(integrationAccountId);
}

export function resetModelProbeRecords(): void {
  probes.set(new Map());
}

export function useModelProbeRecord(integrationAccountId: string): ModelProbeRecord | undefined {
  // The hook reads the whole map and then picks one entry. It gives undefined for an account with
  // no recorded probe.
  return useStore(probes).get(integrationAccountId);
}
