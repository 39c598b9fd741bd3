/** The server's projection of a project's goals, work items, steps and features. */
import { count, nonEmptyText, positiveCount, textList, wholeNumber } from "@zanvo/zoda/lib/schemas";
import { projectIntelligencePath } from "@zanvo/zoda/server/apiPaths";
import { requestJson } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { estimateSchema } from "./estimate";
import { productIdsSchema, scopeSchema } from "./scope";
import {
  dateTime,
  identifier,
  nullableCount,
  nullableText,
  nullishText,
  priority,
} from "./valueSchemas";

/**
 * Fetches a project's progress in one request and returns it only when the whole shape fits and
 * the project matches. The schemas nest: activities sit in items, work references in features, and
 * all of them in the snapshot. The check is all or nothing, so one bad entry refuses the entire
 * snapshot. What comes back is the server's own object, not a converted copy.
 */
const lastActivitySchema = v.object({
  activityId: nonEmptyText,
  kind: nonEmptyText,
  actorId: v.string(),
  sessionId: nullableText,
  occurredAtUtc: dateTime,
  revision: positiveCount,
  href: v.string(),
});

/**
 * One shape serves goals, milestones, work items and active work. Statuses and kinds are plain
 * strings, so an unfamiliar value does not refuse the snapshot. Absence has three forms:
 * `estimate` must be present but may be null, `tags` may be null or missing, and `archived` may be
 * missing but not null.
 */
const itemSchema = v.object({
  id: v.string(),
  title: v.string(),
  kind: v.string(),
  executionStatus: v.string(),
  verificationStatus: v.string(),
  updatedAtUtc: v.string(),
  revision: wholeNumber,
  verifiedCriteria: wholeNumber,
  totalCriteria: wholeNumber,
  parentId: nullableText,
  ownerId: nullableText,
  blocker: nullableText,
  decisionNeeded: nullableText,
  currentCheckpointStepId: nullableText,
  displayOrder: nullableCount,
  artifactLinks: textList,
  dependsOnWorkItemIds: textList,
  dependentWorkItemIds: textList,
  blockingWorkItemIds: textList,
  estimate: v.nullable(estimateSchema),
  dependenciesSatisfied: v.boolean(),
  completedSteps: count,
  totalSteps: count,
  archived: v.optional(v.boolean()),
  displayZoda: nullishText,
  priority: v.nullish(priority),
  tags: v.nullish(textList),
  productIds: v.nullish(productIdsSchema),
  areaId: v.nullish(identifier),
  lastActivity: v.nullable(lastActivitySchema),
});

/**
 * A feature refers to work by id and revision instead of embedding the item.
 */
const workReferenceSchema = v.object({
  workItemId: nonEmptyText,
  workItemRevision: positiveCount,
  relation: nonEmptyText,
  scope: scopeSchema,
});

const featureSchema = v.object({
  featureId: v.string(),
  revision: positiveCount,
  name: v.string(),
  lifecycle: v.string(),
  estimate: v.nullable(estimateSchema),
  workItems: v.array(workReferenceSchema),
});

/**
 * Steps form a flat list in the snapshot; `workItemId` ties each one to its work item.
 */
const stepSchema = v.object({
  stepId: v.string(),
  workItemId: v.string(),
  title: v.string(),
  executionStatus: v.string(),
  verificationStatus: v.string(),
  revision: wholeNumber,
  scope: scopeSchema,
});

/**
 * Lists may be empty but not missing. The two times are checked only as text here, so code that
 * needs an instant must parse them itself.
 */
const snapshotSchema = v.object({
  accountId: v.string(),
  projectId: v.string(),
  projectionRevision: wholeNumber,
  snapshotAtUtc: v.string(),
  lastSuccessfulUpdateUtc: nullableText,
  truncated: v.boolean(),
  goals: v.array(itemSchema),
  milestones: v.array(itemSchema),
  workItems: v.array(itemSchema),
  activeWork: v.array(itemSchema),
  currentSteps: v.array(stepSchema),
  unblockedWorkItemIds: textList,
  features: v.array(featureSchema),
});

/**
 * These types are inferred from the schemas above, so a member added to a schema is both typed and
 * checked at run time.
 */
export type ProgressLastActivity = v.InferOutput<typeof lastActivitySchema>;
export type ProjectProgressItem = v.InferOutput<typeof itemSchema>;
export type FeatureWorkReference = v.InferOutput<typeof workReferenceSchema>;
export type ProjectProgressFeature = v.InferOutput<typeof featureSchema>;
export type ProjectProgressStep = v.InferOutput<typeof stepSchema>;
export type ProjectProgressSnapshot = v.InferOutput<typeof snapshotSchema>;

/** Not bound to an account: a caller that needs one compares `accountId` itself. */
export async function fetchProjectProgressSnapshot(
  projectId: string,
  signal?: AbortSignal,
): Promise<ProjectProgressSnapshot> {
  const snapshot = await requestJson(projectIntelligencePath(projectId, "progress"), { signal });
  // The shape test comes first because it makes `projectId` readable. A valid snapshot of p2 in
  // answer to a request for p1 gives the same error as a malformed one.
  if (v.is(snapshotSchema, snapshot) && snapshot.projectId === projectId) return snapshot;
  throw new Error("The project progress projection was not valid.");
}
