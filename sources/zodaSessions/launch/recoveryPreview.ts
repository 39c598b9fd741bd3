/** Fetches what a workbench recovery would do, for the user to review first. */
import { jsonObject, positiveCount } from "@zanvo/zoda/lib/schemas";
import { throwIfSetupRequired } from "@zanvo/zoda/zoda/setupRequired";
import * as v from "valibot";
import { failureCode, readBodyRecord } from "../responses";
import { postJson, requiredEnvironmentId } from "./launchRequests";
import { agentSessionPath, resumeBody, type ZodaSessionResumeRequest } from "./resumeRequest";
import { findEmbeddedResume } from "./resumeSession";

/**
 * Trimming comes before the length check, so a text of spaces is refused, and " digest " is passed
 * on as "digest".
 */
const text = v.pipe(v.string(), v.trim(), v.nonEmpty());

/**
 * Every field is required, and one bad field refuses the whole review. The last one has to be
 * exactly true: a reply that does not ask for an explicit review is not accepted as one.
 */
const reviewSchema = v.pipe(
  v.object({
    session_id: text,
    work_item_id: text,
    current_work_revision: positiveCount,
    original_reviewed_work_revision: positiveCount,
    workbench_plan_revision: positiveCount,
    steps: v.array(jsonObject),
    work: jsonObject,
    versions: jsonObject,
    item_plan: jsonObject,
    launch_settings: jsonObject,
    prompt: text,
    scope_digest: text,
    requires_explicit_review: v.literal(true),
  }),
  v.transform((review) => ({
    sessionId: review.session_id,
    workItemId: review.work_item_id,
    currentWorkRevision: review.current_work_revision,
    originalReviewedWorkRevision: review.original_reviewed_work_revision,
    workbenchPlanRevision: review.workbench_plan_revision,
    steps: review.steps,
    work: review.work,
    versions: review.versions,
    itemPlan: review.item_plan,
    launchSettings: review.launch_settings,
    prompt: review.prompt,
    scopeDigest: review.scope_digest,
    requiresExplicitReview: review.requires_explicit_review,
  })),
);

/** Send `scopeDigest` back in the resume request to carry the recovery out. */
export type WorkbenchRecoveryReview = v.InferOutput<typeof reviewSchema>;

export async function previewWorkbenchRecovery(
  request: ZodaSessionResumeRequest,
): Promise<WorkbenchRecoveryReview> {
  const { sessionId } = request;
  const environmentId = requiredEnvironmentId(request.executionEnvironmentId);
  // Built before anything is awaited, so an unusable session id fails without a request.
  const path = `${agentSessionPath(sessionId)}/workbench-recovery/preview`;
  if (await findEmbeddedResume(sessionId, environmentId)) {
    throw new Error(
      "Workbench recovery preview is supported only by the server-owned native runtime.",
    );
  }
  // resumeBody also checks the limits, so a preview refuses the same values as a resume, before
  // anything is sent.
  const response = await postJson(path, resumeBody(request));
  // Has to precede the general refusal below, which would report the need for set-up as a plain
  // failure code.
  await throwIfSetupRequired(response);
  const body = await readBodyRecord(response);
  if (!response.ok) throw new Error(failureCode(response.status, body));

  const review = v.safeParse(reviewSchema, body);
  // A complete review of another session is refused too. Its digest would otherwise be shown and
  // approved for the wrong one.
  if (!review.success || review.output.sessionId !== sessionId) {
    throw new Error("The server returned an invalid workbench recovery review.");
  }
  return review.output;
}
