/** Verifies the receipt of a work item that was created together with its checklist. */
import { filledTextUpTo, isDistinct, listUpTo, textUpTo } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { authoredSourceSchema } from "./projectIntelligenceSources";
import { type ReceivedRecord, recordSchema } from "./record";
import { hasOwner, isSameScope, type ProjectIntelligenceScope, scopeSchema } from "./scope";

/**
 * Shared by the receipt, the step records and the item's step list, which must have equal lengths
 * anyway.
 */
const MAXIMUM_STEPS = 128;

/**
 * Exactly 64 lowercase hex digits. The digests are checked for their form; nothing here compares
 * them with content.
 */
const hexDigest = v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/));

/**
 * Spread into the records and their payloads alike, so both must say that nothing came before.
 * Null has to be present; a missing predecessor fails.
 */
export const FIRST_REVISION = { revision: v.literal(1), predecessorRevision: v.null() };

/** The source that the server gives to everything an authored submission creates. */
export const firstAuthoredSource = v.pipe(
  authoredSourceSchema,
  v.check(({ authored }) => authored.revision === 1),
);

/**
 * Says what the submission created. The literals pin both schema versions and the first revisions;
 * the remaining fields are compared with the records by receiptMatchesItem and stepsMatchReceipt.
 */
const receiptSchema = v.object({
  schemaVersion: v.literal(1),
  submissionSchemaVersion: v.literal(2),
  accountId: v.string(),
  projectId: v.string(),
  workItemId: v.string(),
  operationId: v.string(),
  source: v.object({ sourceId: v.string(), revision: v.literal(1) }),
  sourceContentDigest: hexDigest,
  workPayloadDigest: hexDigest,
  workCreatedAtUtc: v.string(),
  workCreatedBy: v.string(),
  steps: listUpTo(
    v.object({
      stepId: v.pipe(textUpTo(128), v.nonEmpty()),
      revision: v.literal(1),
      payloadDigest: hexDigest,
      createdBy: v.string(),
      createdAtUtc: v.string(),
    }),
    MAXIMUM_STEPS,
  ),
});

/**
 * Entries after the spread narrow those of the general record. It accepts a step just as it was
 * created: ready, unverified and with exactly no evidence. A step that has moved on, or that
 * carries a checklist of its own, fails.
 */
const stepRecordSchema = v.object({
  ...recordSchema.entries,
  ...FIRST_REVISION,
  recordKind: v.literal("work_step"),
  scope: scopeSchema,
  authoredChecklist: v.optional(v.never()),
  payload: v.object({
    ...FIRST_REVISION,
    stepId: v.string(),
    workItemId: v.string(),
    scope: scopeSchema,
    executionStatus: v.literal("ready"),
    verificationStatus: v.literal("unverified"),
    evidence: v.strictTuple([]),
    operationId: v.string(),
    title: filledTextUpTo(300),
    source: firstAuthoredSource,
  }),
});

/**
 * The steps appear twice: as full records inside the checklist and as short references in the
 * payload. stepsMatchReceipt ties the two together.
 */
const workItemSchema = v.object({
  ...recordSchema.entries,
  ...FIRST_REVISION,
  recordKind: v.literal("work_item"),
  scope: scopeSchema,
  authoredChecklist: v.object({
    receipt: receiptSchema,
    steps: listUpTo(stepRecordSchema, MAXIMUM_STEPS),
  }),
  payload: v.object({
    ...FIRST_REVISION,
    workItemId: v.string(),
    scope: scopeSchema,
    source: firstAuthoredSource,
    steps: listUpTo(
      v.object({ stepId: v.string(), workItemId: v.string(), scope: scopeSchema }),
      MAXIMUM_STEPS,
    ),
  }),
});

const titlesSchema = v.array(v.object({ stepId: v.string(), title: v.string() }));

/**
 * The input type is used because that is what v.is narrows a value to.
 */
type WorkItem = v.InferInput<typeof workItemSchema>;
type StepRecord = v.InferInput<typeof stepRecordSchema>;

export type AuthoredChecklist = WorkItem["authoredChecklist"];
export type AuthoredChecklistReceipt = AuthoredChecklist["receipt"];
export type AuthoredChecklistTitle = Readonly<v.InferOutput<typeof titlesSchema>[number]>;

/** With `titles`, the stored steps must also be exactly the submitted ones. */
export function requireProjectIntelligenceAuthoredChecklist(
  record: ReceivedRecord,
  operationId: string,
  titles?: readonly AuthoredChecklistTitle[],
): AuthoredChecklist {
  // Widened to unknown so that v.is narrows it to the work item type alone, not to a mix with
  // ReceivedRecord.
  const item: unknown = record;
  // The order matters: the schema check must come first because the others read nested fields
  // without guards. Titles are compared last, against steps already matched to the receipt.
  if (
    v.is(workItemSchema, item) &&
    receiptMatchesItem(item, operationId) &&
    stepsMatchReceipt(item) &&
    (titles === undefined || titlesMatch(titles, item.authoredChecklist.steps))
  ) {
    return item.authoredChecklist;
  }
  throw new Error(
    "The exact atomic checklist receipt is unresolved. The atomic command may already have committed; keep the same submission identity.",
  );
}

/**
 * Ties three things together: the payload to its record, the receipt to that record, and the
 * receipt to the operation the caller asked about. Without the last one, the valid receipt of
 * another submission would pass.
 */
function receiptMatchesItem(item: WorkItem, operationId: string): boolean {
  const { receipt } = item.authoredChecklist;
  return (
    item.payload.workItemId === item.recordId &&
    isSameScope(item.payload.scope, item.scope) &&
    hasOwner(receipt, item) &&
    receipt.workItemId === item.recordId &&
    receipt.operationId === operationId &&
    receipt.source.sourceId === item.payload.source.authored.sourceId &&
    receipt.workCreatedAtUtc === item.createdAtUtc &&
    receipt.workCreatedBy === item.createdBy
  );
}

/** The receipt, the step records and the item's own step list must name the same steps in order. */
function stepsMatchReceipt(item: WorkItem): boolean {
  const { receipt, steps } = item.authoredChecklist;
  const references = item.payload.steps;
  // Needed because the loop below runs over the receipt alone. With 2 steps in the receipt and 3
  // records, it would never look at the third.
  if (steps.length !== receipt.steps.length || references.length !== receipt.steps.length)
    return false;
  // Checking the receipt's ids is enough, since the other two lists are compared with them
  // position by position.
  if (!isDistinct(receipt.steps.map(({ stepId }) => stepId))) return false;

  return receipt.steps.every(({ stepId, createdBy, createdAtUtc }, index) => {
    const step = steps[index];
    const reference = references[index];
    // The author must be the item's, while the time is compared with the step record's and not
    // with the item's. Once step?.recordId equals the id, step is known to exist, so the later
    // lines read it directly; the same holds for reference.
    return (
      createdBy === item.createdBy &&
      step?.recordId === stepId &&
      step.createdBy === createdBy &&
      step.createdAtUtc === createdAtUtc &&
      stepBelongsToItem(step, item) &&
      reference?.stepId === stepId &&
      reference.workItemId === item.recordId &&
      isSameScope(withoutClassification(reference.scope), withoutClassification(item.scope))
    );
  });
}

/**
 * Compares the full scope, products and area included, for both the step record and its payload.
 * The looser comparison applies to the item's step references alone.
 */
function stepBelongsToItem(step: StepRecord, item: WorkItem): boolean {
  const { payload } = step;
  return (
    hasOwner(step, item) &&
    isSameScope(step.scope, item.scope) &&
    isSameScope(payload.scope, item.scope) &&
    payload.stepId === step.recordId &&
    payload.workItemId === item.recordId &&
    payload.operationId === item.authoredChecklist.receipt.operationId &&
    payload.source.authored.sourceId === item.payload.source.authored.sourceId
  );
}

/** A step reference may differ from its work item in products and area. */
function withoutClassification(scope: ProjectIntelligenceScope): ProjectIntelligenceScope {
  // Applied to both sides, so the two fields are equal by construction and the rest of the scope
  // decides.
  return { ...scope, productIds: [], areaId: null };
}

/**
 * Compares by position, so the same titles in another order fail. The submitted title is trimmed
 * and the stored one is not: " Write docs " matches a stored "Write docs", but not the other way
 * round. The ids must be equal as they stand.
 */
function titlesMatch(titles: unknown, steps: readonly StepRecord[]): boolean {
  return (
    v.is(titlesSchema, titles) &&
    titles.length === steps.length &&
    steps.every(({ recordId, payload }, index) => {
      const submitted = titles[index];
      return submitted?.stepId === recordId && submitted.title.trim() === payload.title;
    })
  );
}
