/** The bounded digest of what a project knows, which an agent works from. */
import {
  filledText,
  filledTextUpTo,
  isDistinct,
  listUpTo,
  positiveCount,
  textUpTo,
  wholeNumber,
} from "@zanvo/zoda/lib/schemas";
import { projectIntelligencePath } from "@zanvo/zoda/server/apiPaths";
import { requestJson } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { isNotFound } from "./identityRequests";
import { hasOwner, type ProjectOwner, scopeSchema } from "./scope";
import { jsonByteLength } from "./valueSchemas";

const EXECUTION_GRANT_HEADER = "X-Zanvo-Project-Intelligence-Execution-Grant";
const MAXIMUM_CLAIMS = 64;
const MAXIMUM_RULES = 64;
/**
 * Both byte limits are applied to jsonByteLength in the readers below. Exceeding this one rejects
 * the whole snapshot, whereas exceeding the work item limit only drops the work item.
 */
const MAXIMUM_SNAPSHOT_BYTES = 262_144;
const MAXIMUM_WORK_ITEM_BYTES = 24_576;
const MAXIMUM_WORK_TEXT_LENGTH = 8000;

const evidenceLinkSchema = v.object({
  evidenceId: v.string(),
  evidenceRevision: wholeNumber,
  relation: v.string(),
});

/**
 * Looser than a rule: a claim may have no supporting evidence, and the relation of a link can be
 * any string.
 */
const claimSchema = v.object({
  claimId: v.string(),
  revision: wholeNumber,
  predicate: v.string(),
  value: v.string(),
  assertionKind: v.string(),
  supportingEvidence: v.array(evidenceLinkSchema),
});

/**
 * A rule needs at least one evidence link, and each link must have the relation "supports". One
 * rule that breaks this fails the whole snapshot, not just the rule.
 */
const ruleSchema = v.object({
  ruleId: filledText,
  revision: positiveCount,
  scope: scopeSchema,
  statement: filledText,
  authority: v.literal("adopted"),
  decisionId: filledText,
  supportingEvidence: v.pipe(
    v.array(
      v.object({
        evidenceId: v.string(),
        evidenceRevision: positiveCount,
        relation: v.literal("supports"),
      }),
    ),
    v.nonEmpty(),
  ),
});

/**
 * Applied with v.is, so it tests the response and leaves it as received. The truncated flags are
 * only required to be booleans; a shortened snapshot is still accepted.
 */
const snapshotSchema = v.object({
  scope: scopeSchema,
  knowledgeRevision: wholeNumber,
  claims: listUpTo(claimSchema, MAXIMUM_CLAIMS),
  receipt: v.object({ truncated: v.boolean(), inputBudgetExceeded: v.boolean() }),
  rules: listUpTo(ruleSchema, MAXIMUM_RULES),
  rulesTruncated: v.boolean(),
  evidenceTruncated: v.boolean(),
  sourcesTruncated: v.boolean(),
  selectedWorkItemTruncated: v.optional(v.boolean()),
  selectedWorkItemUnavailable: v.nullish(textUpTo(500)),
  // Checked separately: an invalid work item is dropped, and the rest of the snapshot stands.
  selectedWorkItem: v.optional(v.unknown()),
});

const workText = textUpTo(MAXIMUM_WORK_TEXT_LENGTH);

/** Parsing rebuilds the item with these members only. */
const selectedWorkSchema = v.object({
  workItemId: filledTextUpTo(MAXIMUM_WORK_TEXT_LENGTH),
  revision: positiveCount,
  scope: v.pipe(
    scopeSchema,
    v.transform(({ workspaceId: _workspaceId, ...scope }) => scope),
  ),
  title: workText,
  kind: workText,
  status: workText,
  objective: v.nullable(workText),
  target: v.nullable(workText),
  executionStatus: v.nullable(workText),
  verificationStatus: v.nullable(workText),
  requiredVerification: v.nullable(workText),
  workspaceId: v.nullish(workText),
  steps: v.pipe(
    listUpTo(
      v.object({
        stepId: workText,
        revision: positiveCount,
        title: workText,
        executionStatus: workText,
        verificationStatus: workText,
      }),
      128,
    ),
    v.check((steps) => isDistinct(steps.map(({ stepId }) => stepId))),
  ),
  acceptanceCriteria: v.pipe(
    listUpTo(
      v.object({ criterionId: workText, statement: workText, verificationStatus: workText }),
      64,
    ),
    v.check((criteria) => isDistinct(criteria.map(({ criterionId }) => criterionId))),
  ),
});

export type EvidenceLink = v.InferOutput<typeof evidenceLinkSchema>;
export type ClaimContextItem = v.InferOutput<typeof claimSchema>;
export type CurrentRuleContext = v.InferOutput<typeof ruleSchema>;
export type SelectedWorkContext = v.InferOutput<typeof selectedWorkSchema>;

/**
 * Narrows the selected work item from the unknown of the schema to the parsed form, which is what
 * readSnapshot puts there before returning.
 */
export interface CurrentContextSnapshot extends v.InferOutput<typeof snapshotSchema> {
  selectedWorkItem?: SelectedWorkContext | null;
}

export interface CurrentContextExecutionGrant {
  readonly sessionId: string;
  /** A credential: never log or store it. */
  readonly executionGrantToken: string;
}

/** Null when the server reports that there is no current context. */
export async function fetchProjectIntelligenceCurrentContext(
  projectId: string,
  workspaceId?: string | null,
  signal?: AbortSignal,
  grant?: CurrentContextExecutionGrant,
): Promise<CurrentContextSnapshot | null> {
  // An empty workspace id is left out of the query just like a missing one. The session id travels
  // in the query, while the token goes only into the header.
  const query = new URLSearchParams();
  if (workspaceId) query.set("workspaceId", workspaceId);
  if (grant) query.set("sessionId", grant.sessionId);
  const token = grant?.executionGrantToken;
  // The host merges overlapping GETs without comparing this header; "no-store" keeps them apart.
  const granted: RequestInit = token
    ? { headers: { [EXECUTION_GRANT_HEADER]: token }, cache: "no-store" }
    : {};

  let response: unknown;
  try {
    response = await requestJson(projectIntelligencePath(projectId, "current-context", query), {
      ...granted,
      signal,
    });
  } catch (error) {
    // Only the code for an unavailable context turns into null; aborts, other not-found answers
    // and server errors reach the caller.
    if (isNotFound(error, "current_context_unavailable")) return null;
    throw error;
  }
  return readSnapshot(response, projectId, workspaceId);
}

function readSnapshot(
  response: unknown,
  projectId: string,
  workspaceId?: string | null,
): CurrentContextSnapshot {
  // The schema must run first, since the other conditions read the scope, rules and receipt. Each
  // rule must belong to the owner of the snapshot, whose project must be the requested one. The
  // size is that of the whole response, including the selected work item and members the schema
  // does not name.
  if (
    !v.is(snapshotSchema, response) ||
    response.scope.projectId !== projectId ||
    !response.rules.every((rule) => hasOwner(rule.scope, response.scope)) ||
    response.receipt.inputBudgetExceeded ||
    jsonByteLength(response) > MAXIMUM_SNAPSHOT_BYTES
  ) {
    throw new Error("The project intelligence current-context snapshot was not valid.");
  }
  // The work item is taken out so that the unchecked value cannot leave with the rest. An absent
  // item stays absent and a null one stays null; only another value is parsed.
  const { selectedWorkItem: received, ...snapshot } = response;
  if (received === undefined) return snapshot;
  if (received === null) return { ...snapshot, selectedWorkItem: null };

  const selectedWorkItem = readSelectedWork(received, snapshot.scope, workspaceId);
  if (selectedWorkItem) return { ...snapshot, selectedWorkItem };
  // Replaces whatever the server said about truncation or unavailability, so that the reason given
  // matches the null item. Claims and rules are still returned.
  return {
    ...snapshot,
    selectedWorkItem: null,
    selectedWorkItemTruncated: false,
    selectedWorkItemUnavailable: "invalid_selected_work_item_context",
  };
}

function readSelectedWork(
  received: unknown,
  owner: ProjectOwner,
  workspaceId?: string | null,
): SelectedWorkContext | null {
  // The output is a rebuilt copy with only the members of the schema, but the size is measured on
  // the received value, so members that parsing removes still count towards the limit.
  const parsed = v.safeParse(selectedWorkSchema, received);
  if (!parsed.success || jsonByteLength(received) > MAXIMUM_WORK_ITEM_BYTES) return null;
  const item = parsed.output;
  // An item that names no workspace fits any request. One that names "a" fits only a request for
  // "a": it is dropped when "b" was requested, and also when no workspace was given.
  const fitsWorkspace = typeof item.workspaceId !== "string" || item.workspaceId === workspaceId;
  // The owner is the scope of the snapshot, which has already been matched to the requested
  // project.
  return fitsWorkspace && hasOwner(item.scope, owner) ? item : null;
}
