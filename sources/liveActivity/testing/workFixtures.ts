/** Background tasks and project work for tests; each builder takes the fields that a test changes. */
import type {
  ProjectIntelligenceRecord,
  ProjectProgressItem,
  ProjectProgressSnapshot,
  ProjectProgressStep,
} from "@zanvo/zoda/sync/apiProjectIntelligence";
import {
  type BackgroundTask,
  normalizeBackgroundTask,
} from "@zanvo/zoda/sync/backgroundTaskRecord";
import { record, TIME } from "@zanvo/zoda/sync/projectIntelligence/testing/fixtures";

/**
 * Shared by the builders below, so that steps, snapshots, references and records agree on their
 * scope unless a test changes it.
 */
export const OWNER = { accountId: "account-1", projectId: "p1" };

export function backgroundTask(id: string, changes: Partial<BackgroundTask> = {}): BackgroundTask {
  const required = { id, title: id, kind: "job", state: "running", producerVersion: 1 };
  // Goes through the real normalizer, so a test gets a task in the form that the normalizer
  // produces. The changes come last and may override even the required fields.
  const task = normalizeBackgroundTask({ ...required, createdAt: 1, updatedAt: 1, ...changes });
  // Fails while the fixture is built, rather than later in the test on a missing task.
  if (!task) throw new Error(`The fixture "${id}" is not a background task.`);
  return task;
}

/**
 * The counts are plain defaults and are not derived: a test that sets `completedSteps` to 2 must
 * also set `totalSteps`.
 */
export function workItem(
  id: string,
  changes: Partial<ProjectProgressItem> = {},
): ProjectProgressItem {
  return {
    id,
    title: id,
    kind: "task",
    executionStatus: "ready",
    verificationStatus: "unverified",
    updatedAtUtc: TIME,
    revision: 1,
    verifiedCriteria: 0,
    totalCriteria: 0,
    parentId: null,
    ownerId: null,
    blocker: null,
    decisionNeeded: null,
    currentCheckpointStepId: null,
    displayOrder: null,
    artifactLinks: [],
    dependsOnWorkItemIds: [],
    dependentWorkItemIds: [],
    blockingWorkItemIds: [],
    estimate: null,
    dependenciesSatisfied: true,
    completedSteps: 0,
    totalSteps: 0,
    lastActivity: null,
    ...changes,
  };
}

export function workStep(
  workItemId: string,
  title: string,
  executionStatus: string,
): ProjectProgressStep {
  const verificationStatus = "unverified";
  // The title doubles as the step id, so steps of one work item need different titles to be told
  // apart.
  return {
    stepId: title,
    workItemId,
    title,
    executionStatus,
    verificationStatus,
    revision: 1,
    scope: OWNER,
  };
}

export function progressSnapshot(
  changes: Partial<ProjectProgressSnapshot> = {},
): ProjectProgressSnapshot {
  // The lists are independent. An item put in `workItems` does not appear in `activeWork` or
  // `unblockedWorkItemIds` by itself.
  return {
    ...OWNER,
    projectionRevision: 1,
    snapshotAtUtc: TIME,
    lastSuccessfulUpdateUtc: null,
    truncated: false,
    goals: [],
    milestones: [],
    workItems: [],
    activeWork: [],
    currentSteps: [],
    unblockedWorkItemIds: [],
    features: [],
    ...changes,
  };
}

export function workReference(workItemId: string, changes: object = {}): object {
  return { workItemId, workItemRevision: 1, relation: "implements", scope: OWNER, ...changes };
}

export function featureRecord(
  id: string,
  payload: ProjectIntelligenceRecord["payload"],
): ProjectIntelligenceRecord {
  // The owner is spread after the base record so that it replaces the record's own, and the
  // payload is taken whole, without defaults.
  return { ...record(id), ...OWNER, scope: OWNER, payload, interaction: null };
}
