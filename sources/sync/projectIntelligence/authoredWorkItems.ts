/**
 * Creates a task that a person wrote. The response can be lost, so the idempotency key doubles as the
 * id under which the outcome can be read later.
 */
import { assertRequestIdentity, type RequestIdentity } from "@zanvo/zoda/host/http";
import {
  projectIntelligenceAuthoredSubmissionPath,
  projectIntelligencePath,
} from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { HttpResponseError } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import {
  type AuthoredChecklistTitle,
  FIRST_REVISION,
  firstAuthoredSource,
  requireProjectIntelligenceAuthoredChecklist,
} from "./authoredChecklist";
import { isNotFound, requestAs } from "./identityRequests";
import { type ReceivedRecord, recordSchema } from "./record";
import type { WorkItemPayload } from "./recordWrites";
import { hasOwner, isSameScope, type ProjectIntelligenceScope, type ProjectOwner } from "./scope";

/** Version 1 creates the work item alone, version 2 also its checklist. */
export type AuthoredWorkItemSubmission = { readonly [member: string]: unknown } & (
  | { readonly schemaVersion: 1 }
  | {
      /**
       * Both versions send the same kind of work item; what differs is the check on the answer.
       * With version 2 the titles below are handed to the checklist check together with the
       * returned record, while version 1 requires that the record has no checklist member at all.
       */
      readonly schemaVersion: 2;
      readonly fields: {
        readonly checklist: readonly AuthoredChecklistTitle[];
        readonly [member: string]: unknown;
      };
    }
);

export interface AuthoredWorkItem extends WorkItemPayload {
  readonly workItemId: string;
  readonly revision: number;
  readonly predecessorRevision: number | null;
  readonly kind: string;
}

/**
 * Checked with v.is before anything is sent. The object schema ignores members it does not name,
 * so a title or objective passes through unchecked, while a source may only be absent or null.
 */
const newWorkItemSchema = v.object({
  ...FIRST_REVISION,
  kind: v.picklist(["task", "bug", "research"]),
  source: v.optional(v.null()),
});

/**
 * Entries spread later replace earlier ones of the same name, so FIRST_REVISION and the literal
 * record kind override what recordSchema would accept. The same first-revision entries are
 * required of the record and of its payload.
 */
const createdRecordSchema = v.object({
  ...recordSchema.entries,
  ...FIRST_REVISION,
  recordKind: v.literal("work_item"),
  payload: v.looseObject({
    ...FIRST_REVISION,
    workItemId: v.string(),
    scope: recordSchema.entries.scope,
    source: firstAuthoredSource,
  }),
});

/**
 * Any value is let through for replayed, because the schema does not decide what it means. The
 * caller compares it with true, so a string such as "true" does not count as a replay.
 */
const acknowledgementSchema = v.object({
  ok: v.literal(true),
  replayed: v.optional(v.unknown()),
  record: createdRecordSchema,
});
const outcomeSchema = v.object({ status: v.literal("found"), record: createdRecordSchema });

/**
 * Checks the arguments locally, posts them, then accepts the answer only if it describes this very
 * item. The record is returned as received, not rebuilt from the schema.
 */
export async function createProjectIntelligenceAuthoredWorkItem(
  projectId: string,
  workItemId: string,
  scope: ProjectIntelligenceScope,
  workItem: AuthoredWorkItem,
  submission: AuthoredWorkItemSubmission,
  idempotencyKey: string,
  identity: RequestIdentity,
  signal?: AbortSignal,
): Promise<ReceivedRecord> {
  const owner = { accountId: identity.accountId, projectId };
  // Both scopes must belong to the signed-in account and the project in the path, and the item
  // must carry the id passed beside it. A mismatch throws before any request, so nothing has been
  // submitted at that point.
  if (
    !hasOwner(scope, owner) ||
    !hasOwner(workItem.scope, owner) ||
    workItem.workItemId !== workItemId ||
    !v.is(newWorkItemSchema, workItem)
  ) {
    throw new Error("The authenticated manual-work creation scope is not valid.");
  }
  const response = await requestAs(
    identity,
    projectIntelligencePath(projectId, "authored-work-items"),
    withJson("POST", { workItem, submission, idempotencyKey }, signal),
  );
  // The schema test comes first because the later conditions read members it has proved to exist.
  // A record with isCurrent false passes only when replayed is exactly true; a fresh creation must
  // be current.
  if (
    !v.is(acknowledgementSchema, response) ||
    !isRequestedItem(response.record, owner, workItemId) ||
    // A replay may return a first revision that has since been superseded.
    !(response.record.isCurrent || response.replayed === true) ||
    !isSameScope(response.record.scope, scope) ||
    !isSameScope(response.record.payload.scope, scope)
  ) {
    // The request has already been sent here, so the item may exist even though its receipt is
    // unusable. A retry must therefore reuse the same ids.
    throw new Error(
      "The manual-work acknowledgement was not valid. Keep the same submission identity when retrying.",
    );
  }
  const { record } = response;
  // v.is narrows the type without stripping members, so an authoredChecklist that the schema does
  // not name is still present on the record and can be detected in the branch below.
  if (submission.schemaVersion === 2) {
    requireProjectIntelligenceAuthoredChecklist(
      record,
      idempotencyKey,
      submission.fields.checklist,
    );
  } else if (Object.hasOwn(record, "authoredChecklist")) {
    throw new Error("The creation receipt version does not match the parent-only submission.");
  }
  return record;
}

/** Null when the server holds no outcome for the submission. */
export async function fetchProjectIntelligenceAuthoredSubmission(
  identity: RequestIdentity,
  projectId: string,
  workItemId: string,
  operationId: string,
  surface: string,
  version = 1,
): Promise<ReceivedRecord | null> {
  // The identity is asserted before the request goes out, and the answer is later compared with
  // the account of that same identity.
  await assertRequestIdentity(identity);
  const path = projectIntelligenceAuthoredSubmissionPath(
    projectId,
    workItemId,
    operationId,
    surface,
    version,
  );
  let response: unknown;
  try {
    response = await requestAs(identity, path);
  } catch (error) {
    // Only this specific not-found code becomes null. Every other failure is rethrown, so a caller
    // cannot mistake a network or server error for a submission without an outcome.
    if (isNotFound(error, "authored_submission_unresolved")) return null;
    throw error;
  }
  const owner = { accountId: identity.accountId, projectId };
  // Unlike creation, this does not ask whether the record is still current: the question is what
  // the submission produced, and later revisions do not change that.
  if (!v.is(outcomeSchema, response) || !isRequestedItem(response.record, owner, workItemId)) {
    throw new Error(
      "The original submission receipt could not be verified. Its outcome remains unresolved.",
    );
  }
  const { record } = response;
  // No titles are passed here, because this reader is given only the ids. Any version other than 2
  // takes the branch that forbids a checklist.
  if (version === 2) {
    requireProjectIntelligenceAuthoredChecklist(record, operationId);
  } else if (Object.hasOwn(record, "authoredChecklist")) {
    throw new Error("The original submission receipt version does not match.");
  }
  return record;
}

/** The only failure that settles a submission. After any other, retry with the same ids. */
export function isProjectIntelligenceAuthoredSubmissionRejected(error: unknown): boolean {
  return (
    error instanceof HttpResponseError && error.status === 400 && error.zoda === "validation_failed"
  );
}

function isRequestedItem(
  record: v.InferInput<typeof createdRecordSchema>,
  owner: ProjectOwner,
  workItemId: string,
): boolean {
  // The id must agree on the record and in its payload, and the owner must agree in three places.
  // A record with the right account but a payload scope of another project is refused.
  return (
    record.recordId === workItemId &&
    record.payload.workItemId === workItemId &&
    [record, record.scope, record.payload.scope].every((part) => hasOwner(part, owner))
  );
}
