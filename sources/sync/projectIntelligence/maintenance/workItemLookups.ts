/** Looks things up by a work item reference: an id, or a display code such as ZNV-12. */
import { assertRequestIdentity, captureRequestIdentity } from "@zanvo/zoda/host/http";
import { isFilledText, nullableString, parseJson } from "@zanvo/zoda/lib/records";
import {
  count,
  filledText,
  jsonObject,
  nonEmptyText,
  positiveCount,
  requireValid,
  textList,
} from "@zanvo/zoda/lib/schemas";
import { requestJson, requestOk } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { sourceSchema } from "../projectIntelligenceSources";
import { hasOwner } from "../scope";
import { nullableCount, nullishText, priority } from "../valueSchemas";
import { maintenancePath } from "./paths";

/**
 * Two lookups go below a project's maintenance work-items route. Resolving a reference checks its
 * form before sending, then accepts the answer only if body, HTTP status, owner and echoed
 * reference agree with each other and with the call. Found, not found and ambiguous all come back
 * as values, so a caller branches on `status`. The commit check is simpler: it validates a status
 * and passes on two optional texts.
 */
const resolvedWorkItemSchema = v.object({
  workItemId: nonEmptyText,
  revision: positiveCount,
  predecessorRevision: nullableCount,
  scope: v.looseObject({ accountId: nonEmptyText, projectId: v.string() }),
  title: filledText,
  kind: nonEmptyText,
  status: nonEmptyText,
  deliveryStyle: v.string(),
  primaryParent: v.nullable(jsonObject),
  steps: v.array(v.unknown()),
  displayZoda: nullishText,
  priority: v.nullish(priority),
  tags: v.nullish(textList),
  archived: v.optional(v.boolean()),
  source: v.nullish(sourceSchema),
});

/**
 * The status fixes the other members: found has one match and an item, not_found has zero and
 * null, ambiguous has two or more and null. So `workItem` is set exactly when the status is found.
 */
const resolutionSchema = v.variant("status", [
  v.object({
    status: v.literal("found"),
    reference: v.string(),
    matchCount: v.literal(1),
    workItem: resolvedWorkItemSchema,
  }),
  v.object({
    status: v.literal("not_found"),
    reference: v.string(),
    matchCount: v.literal(0),
    workItem: v.null(),
  }),
  v.object({
    status: v.literal("ambiguous"),
    reference: v.string(),
    matchCount: v.pipe(count, v.minValue(2)),
    workItem: v.null(),
  }),
]);

/**
 * Needs an entry for each status in `resolutionSchema`. A body that says not_found under HTTP 200
 * is refused.
 */
const HTTP_STATUS_OF = { found: 200, not_found: 404, ambiguous: 409 };

/**
 * A loose object keeps unlisted keys, which is how `repository` and `subject` can still be read
 * after validation.
 */
const commitCheckSchema = v.looseObject({
  status: v.picklist(["found", "not_found", "unchecked"]),
});

export type ResolvedWorkItem = v.InferOutput<typeof resolvedWorkItemSchema>;
export type WorkItemResolution = v.InferOutput<typeof resolutionSchema>;

export interface CommitCheck {
  readonly status: v.InferOutput<typeof commitCheckSchema>["status"];
  readonly repository: string | null;
  readonly subject: string | null;
}

export async function resolveProjectIntelligenceWorkItem(
  projectId: string,
  reference: string,
  signal?: AbortSignal,
): Promise<WorkItemResolution> {
  if (!isFilledText(projectId) || !isWorkItemReference(reference))
    throw new Error("The work item reference is invalid.");
  const identity = await captureRequestIdentity();
  // The response object is needed, not just its JSON, because its status code is compared with the
  // body below.
  const response = await requestOk(maintenancePath(projectId, "work-items", reference), { signal });
  await assertRequestIdentity(identity);
  const resolution = parseJson(await response.text());
  // Reading the text is another await during which the identity could change, so it is asserted a
  // second time.
  await assertRequestIdentity(identity);

  // The schema test must come first: it narrows `resolution` for the comparisons after it.
  if (
    !v.is(resolutionSchema, resolution) ||
    resolution.reference !== reference ||
    response.status !== HTTP_STATUS_OF[resolution.status] ||
    (resolution.workItem &&
      !hasOwner(resolution.workItem.scope, { accountId: identity.accountId, projectId }))
  ) {
    throw new Error("The work item resolution response was not valid.");
  }
  const { workItem } = resolution;
  // For an item w7 shown as ZNV-12, both "w7" and "ZNV-12" match, and "ZNV-13" throws. An item
  // without a display code is not compared here.
  if (
    workItem?.displayZoda &&
    workItem.displayZoda !== reference &&
    workItem.workItemId !== reference
  ) {
    throw new Error("The work item resolution did not match the requested reference.");
  }
  return resolution;
}

/** Asks whether the commit exists that is to resolve the work item. */
export async function fetchProjectIntelligenceCommitCheck(
  projectId: string,
  reference: string,
  sha: string,
  signal?: AbortSignal,
): Promise<CommitCheck> {
  const path = `${maintenancePath(projectId, "work-items", reference, "commit-check")}?sha=${encodeURIComponent(sha)}`;
  const check = requireValid(
    commitCheckSchema,
    await requestJson(path, { signal }),
    "The commit check response was not valid.",
  );
  return {
    status: check.status,
    repository: nullableString(check.repository),
    subject: nullableString(check.subject),
  };
}

/**
 * Allows 1 to 200 word characters, dots, colons and hyphens, so "a/b" fails. Anything starting
 * with ZNV- must also be a full display code: ZNV-12 passes, while ZNV-0, ZNV-012 and ZNV-1a do
 * not.
 */
function isWorkItemReference(reference: string): boolean {
  return (
    /^[\w.:-]{1,200}$/.test(reference) &&
    (!reference.startsWith("ZNV-") || /^ZNV-[1-9]\d*$/.test(reference))
  );
}
