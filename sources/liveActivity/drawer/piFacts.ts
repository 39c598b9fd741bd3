/** What the drawer shows about project intelligence (PI) tasks beyond their queue rows. */
import type { ProjectIntelligenceEstimate } from "@zanvo/zoda/sync/apiProjectIntelligence";
import { projectedRemaining, projectedSteps } from "@zanvo/zoda/sync/executionProjection";
import { useMemo, useState } from "react";
import { NEEDS_APPROVAL_LABEL, piRowId } from "../pipeline/liveQueue";
import { type SuiteTaskQueueItem, useSuiteTaskQueue } from "../tasks/suiteTaskHooks";
import type { StepProgress } from "./runSteps";

export interface TaskEstimate {
  readonly etaMs: number | null;
  readonly costUsd: number | null;
}

export interface ShiftDrawerPiFact {
  readonly title: string;
  readonly attentionLabel: typeof NEEDS_APPROVAL_LABEL | null;
  readonly progress: StepProgress | null;
  readonly estimate: TaskEstimate;
}

/** By live queue row id. */
export type ShiftDrawerPiFacts = ReadonlyMap<string, ShiftDrawerPiFact>;

const NO_FACTS: ShiftDrawerPiFacts = new Map();

/** Covers only projects that something else has loaded. The map keeps its identity while its content does. */
export function useShiftDrawerPiFacts(): ShiftDrawerPiFacts {
  const { items } = useSuiteTaskQueue(null, false, { observeOnly: true });
  const derived = useMemo(() => {
    const facts = new Map(items.map((item) => [piRowId(item), factOf(item)]));
    return { facts: facts.size ? facts : NO_FACTS, json: JSON.stringify([...facts]) };
  }, [items]);
  const [kept, keep] = useState(derived);
  if (kept.json === derived.json) return kept.facts;
  keep(derived);
  return derived.facts;
}

/** Null for a stale or unknown estimate. */
export function recordedEstimate(
  estimate: ProjectIntelligenceEstimate | null | undefined,
): TaskEstimate | null {
  if (estimate?.status !== "recorded") return null;
  const { remainingDurationMilliseconds: etaMs, remainingCostUsd: costUsd } = estimate;
  return etaMs === null && costUsd === null ? null : { etaMs, costUsd };
}

function factOf(item: SuiteTaskQueueItem): ShiftDrawerPiFact {
  return {
    title: item.title,
    attentionLabel: item.approvalSessionId ? NEEDS_APPROVAL_LABEL : null,
    progress: projectedSteps(item.projection),
    estimate: {
      etaMs: projectedRemaining(item.projection),
      costUsd: recordedEstimate(item.estimate)?.costUsd ?? null,
    },
  };
}
