/** The feed of recorded changes to a project's records. */
import { captureRequestIdentity } from "@zanvo/zoda/host/http";
import { nonEmptyText, positiveCount, requireValid } from "@zanvo/zoda/lib/schemas";
import { requestPath, requestQuery } from "@zanvo/zoda/server/requestPath";
import * as v from "valibot";
import { requestAs } from "./identityRequests";
import {
  type ProjectIntelligenceInteraction,
  parseProjectIntelligenceInteraction,
} from "./projectIntelligenceInteraction";
import type { ProjectOwner } from "./scope";
import { dateTime, nullableText, pageSize } from "./valueSchemas";

/**
 * Checks the cursor in both directions, the one a caller passes in and the one in the response.
 * Null and undefined are fine; a string needs 1 to 512 letters, digits, underscores or hyphens.
 */
const optionalCursor = v.nullish(v.pipe(v.string(), v.regex(/^[\w-]{1,512}$/)));
const predecessorSchema = v.nullable(positiveCount);

/**
 * The predecessor revision and the interaction are deliberately loose here. A bad value in either
 * does not reject the page; withVerifiedProvenance deals with it item by item.
 */
const itemSchema = v.object({
  activityId: nonEmptyText,
  kind: nonEmptyText,
  recordKind: nonEmptyText,
  recordId: nonEmptyText,
  title: v.string(),
  actorId: v.string(),
  href: v.string(),
  actorKind: v.picklist(["person", "agent", "system"]),
  actorIsCurrent: v.boolean(),
  actorName: nullableText,
  subjectName: nullableText,
  sessionId: nullableText,
  workItemId: nullableText,
  revision: positiveCount,
  occurredAtUtc: dateTime,
  needsReview: v.boolean(),
  accountId: v.nullish(v.string()),
  predecessorRevision: v.optional(v.unknown()),
  interaction: v.optional(v.unknown()),
});

const pageSchema = v.object({
  projectId: v.string(),
  items: v.array(itemSchema),
  nextCursor: optionalCursor,
});

type ReceivedItem = v.InferOutput<typeof itemSchema>;

/**
 * The received item after the loose fields have been checked: the predecessor is absent if it was
 * invalid, and the interaction is parsed or null.
 */
export interface ProjectActivityItem extends ReceivedItem {
  accountId?: string;
  predecessorRevision?: number | null;
  interaction: ProjectIntelligenceInteraction | null;
}

export interface ProjectActivityPage {
  readonly projectId: string;
  readonly items: readonly ProjectActivityItem[];
  readonly nextCursor: string | null;
}

export async function fetchProjectIntelligenceActivity(
  projectId: string,
  limit = 50,
  cursor?: string | null,
  signal?: AbortSignal,
): Promise<ProjectActivityPage> {
  // Both arguments are checked before anything is sent, so a limit of 0 or 101 costs no request.
  requireValid(pageSize, limit, "Project activity page size must be between 1 and 100.");
  requireValid(optionalCursor, cursor, "The project activity cursor is not valid.");
  const path =
    requestPath`/v1/projects/${projectId}/intelligence/activity` +
    requestQuery({ limit, before: cursor });
  // The identity is captured once and used for sending and for checking the items, so an account
  // switch during the read cannot mix two accounts.
  const identity = await captureRequestIdentity();
  const { accountId } = identity;
  const page = await requestAs(identity, path, { signal });
  // A single bad item rejects the whole page. An item without an account id counts as belonging to
  // the requested account, while a different id fails, as does a page with more items than were
  // asked for.
  if (
    !v.is(pageSchema, page) ||
    page.projectId !== projectId ||
    page.items.length > limit ||
    page.items.some((item) => (item.accountId ?? accountId) !== accountId)
  ) {
    throw new Error("The project activity response was not valid.");
  }
  const items = page.items.map((item) => withVerifiedProvenance(item, { accountId, projectId }));
  return { projectId, items, nextCursor: page.nextCursor ?? null };
}

function withVerifiedProvenance(
  received: ReceivedItem,
  requested: ProjectOwner,
): ProjectActivityItem {
  // Takes the two fields out of the item so that the spread below cannot bring back a null account
  // or an unchecked predecessor.
  const { accountId, predecessorRevision, ...item } = received;
  // A predecessor of null is kept, but one such as "two" is left out. The interaction parser gets
  // the raw value and the received account beside the requested one. The named fields follow the
  // spread, so they replace any of the same name.
  return {
    ...item,
    ...(accountId ? { accountId } : {}),
    ...(v.is(predecessorSchema, predecessorRevision) && { predecessorRevision }),
    interaction: parseProjectIntelligenceInteraction(item.interaction, {
      ...item,
      requestedAccountId: requested.accountId,
      requestedProjectId: requested.projectId,
      accountId,
      projectId: requested.projectId,
      predecessorRevision,
      principalId: item.actorId,
      revisionRecordId: item.activityId,
    }),
  };
}
