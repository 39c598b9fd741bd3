/** The context through which the screen that hosts the drawer supplies the account's workflow runs. */
import { createContext, useContext } from "react";
import type { WorkflowQueueItem } from "../pipeline/liveQueueTypes";

export interface ShiftDrawerRun {
  readonly runId: string;
  readonly name: string;
  /**
   * Free text that is matched by words: `toastState` looks for "human", "approval" or "waiting" in
   * it.
   */
  readonly state: string;
  readonly outcome?: string | null;
  readonly createdAt: number;
  /**
   * Any number, even 0, marks the run as finished. Null and undefined both mean that it still goes
   * on.
   */
  readonly finishedAt?: number | null;
  readonly startedByUser: boolean;
  readonly projectId?: string | null;
}

export interface ShiftRunNode {
  readonly id: string;
  readonly name?: string | null;
}

/**
 * A node may have several attempts, and the one with the highest `attemptNumber` decides its
 * step's status.
 */
export interface ShiftRunAttempt {
  readonly nodeId: string;
  readonly attemptNumber: number;
  readonly state: string;
  readonly outcome?: string | null;
}

export interface ShiftRunSteps {
  /** In display order. */
  readonly nodes: readonly ShiftRunNode[];
  readonly attempts: readonly ShiftRunAttempt[];
}

export interface ShiftDrawerFlow {
  readonly runs: readonly ShiftDrawerRun[];
  readonly queue: readonly WorkflowQueueItem[];
  /**
   * Optional: without it the drawer can still list runs, but `useShiftDrawerRunProgress` reports
   * no progress.
   */
  readonly runSteps?: (run: ShiftDrawerRun) => Promise<ShiftRunSteps>;
}

/**
 * Null outside a provider, so readers must allow for a missing flow.
 */
export const ShiftDrawerFlowContext = createContext<ShiftDrawerFlow | null>(null);

export function useShiftDrawerFlow(): ShiftDrawerFlow | null {
  return useContext(ShiftDrawerFlowContext);
}

export function isRunGoingOn(run: ShiftDrawerRun): boolean {
  return typeof run.finishedAt !== "number";
}
