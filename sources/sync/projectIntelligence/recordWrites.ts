/** Writes a new revision of one record. Scope and provenance are checked before anything is sent. */
import { assertRequestIdentity, type RequestIdentity } from "@zanvo/zoda/host/http";
import { requireValid } from "@zanvo/zoda/lib/schemas";
import { projectIntelligenceRecordPath } from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestJson } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { estimateSchema, type ProjectIntelligenceEstimate } from "./estimate";
import { requestAs } from "./identityRequests";
import { type ProjectIntelligenceSource, sourceSchema } from "./projectIntelligenceSources";
import { hasOwner, type ProjectIntelligenceScope } from "./scope";

/** The server applies a write only from `expectedRevision`, which is 0 for a new record. */
export interface ProjectIntelligenceRecordTransition {
  readonly recordKind: string;
  readonly recordId: string;
  /**
   * The project in the request path is taken from this scope, not from an argument of the writer.
   */
  readonly scope: ProjectIntelligenceScope;
  readonly expectedRevision: number;
  /**
   * One above `expectedRevision` whenever `transitionOf` builds the transition, so a new record
   * goes from 0 to 1.
   */
  readonly nextRevision: number;
}

/** Members that are not named here belong to the caller and are sent unchanged. */
export interface RecordPayload {
  readonly scope: ProjectIntelligenceScope;
  /**
   * Absent and null both pass the source check; a value that is present must match `sourceSchema`.
   */
  readonly source?: ProjectIntelligenceSource | null;
  readonly [member: string]: unknown;
}

/**
 * Adds one required string id. Without it the index signature would type that member as `unknown`,
 * and it could not serve as the record id.
 */
type PayloadWith<IdKey extends string> = RecordPayload & Readonly<Record<IdKey, string>>;

/**
 * Each link carries its own scope, which lets the writers compare its account and project with
 * those of the record that holds the link.
 */
interface WorkItemReference {
  readonly workItemId: string;
  readonly scope: ProjectIntelligenceScope;
}

/**
 * Names no id of its own, so the writer takes the record id as a separate argument, unlike the
 * payloads of the other kinds.
 */
export interface WorkItemPayload extends RecordPayload {
  readonly estimate?: ProjectIntelligenceEstimate | null;
  readonly dependsOn?: readonly WorkItemReference[] | null;
}

export interface FeaturePayload extends RecordPayload {
  readonly featureId: string;
  readonly estimate?: ProjectIntelligenceEstimate | null;
  readonly workItems?: readonly WorkItemReference[] | null;
}

/**
 * `v.nullish` lets undefined and null through, so leaving the member out is not an error.
 */
const optionalSource = v.nullish(sourceSchema);
const optionalEstimate = v.nullish(estimateSchema);

/**
 * The checks run before `putRevision`, and because the function is async a failed one reaches the
 * caller as a rejected promise with no request made. `projectId` is only compared with the
 * payload's scope; the path is then built from that scope.
 */
export async function writeProjectIntelligenceWorkStep(
  projectId: string,
  payload: PayloadWith<"stepId">,
  expectedRevision: number,
  idempotencyKey: string,
  signal?: AbortSignal,
  identity?: RequestIdentity,
): Promise<void> {
  const { scope, stepId, source } = payload;
  ensure(scope.projectId === projectId, "The work step scope does not match the selected project.");
  requireValid(
    optionalSource,
    source,
    "The work-step source provenance is not valid for this project.",
  );
  // With an identity the request is made as that account, which must therefore be the one the
  // scope names. Without an identity there is nothing to compare and the check passes.
  ensure(
    !identity || identity.accountId === scope.accountId,
    "The reviewed checklist account does not match its write scope.",
  );
  await putRevision(
    transitionOf("work_step", stepId, scope, expectedRevision),
    payload,
    idempotencyKey,
    signal,
    identity,
  );
}

/**
 * Takes the scope twice: `scope` goes into the transition, while `payload.scope` is sent inside
 * the body. They must agree on account and project; their other members, such as branch or area,
 * are not compared here.
 */
export async function writeProjectIntelligenceWorkItem(
  projectId: string,
  recordId: string,
  expectedRevision: number,
  scope: ProjectIntelligenceScope,
  payload: WorkItemPayload,
  idempotencyKey: string,
  signal?: AbortSignal,
  identity?: RequestIdentity,
): Promise<void> {
  // Null or absent dependencies count as an empty list, for which `every` is true. Writing item
  // "w1" with a dependency on "w2" of the same owner passes, while a dependency on "w1" itself, or
  // on an item of another account or project, is refused.
  ensure(
    scope.projectId === projectId &&
      hasOwner(payload.scope, scope) &&
      v.is(optionalEstimate, payload.estimate) &&
      (payload.dependsOn ?? []).every(
        (other) => hasOwner(other.scope, scope) && other.workItemId !== recordId,
      ),
    "The work-item estimate or dependency scope is not valid for this project.",
  );
  requireValid(
    optionalSource,
    payload.source,
    "The work-item source provenance is not valid for this project.",
  );
  ensure(
    !identity || identity.accountId === scope.accountId,
    "The reviewed task account does not match its write scope.",
  );
  await putRevision(
    transitionOf("work_item", recordId, scope, expectedRevision),
    payload,
    idempotencyKey,
    signal,
    identity,
  );
}

/**
 * Has no identity parameter, so `putRevision` takes its plain `requestJson` branch.
 */
export async function writeProjectIntelligenceDecision(
  projectId: string,
  payload: PayloadWith<"decisionId">,
  expectedRevision: number,
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<void> {
  const { scope, decisionId } = payload;
  ensure(scope.projectId === projectId, "The decision scope does not match the selected project.");
  await putRevision(
    transitionOf("decision", decisionId, scope, expectedRevision),
    payload,
    idempotencyKey,
    signal,
  );
}

export async function writeProjectIntelligenceRule(
  projectId: string,
  payload: PayloadWith<"ruleId">,
  expectedRevision: number,
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<void> {
  const { scope, ruleId } = payload;
  ensure(scope.projectId === projectId, "The rule scope does not match the selected project.");
  await putRevision(
    transitionOf("rule", ruleId, scope, expectedRevision),
    payload,
    idempotencyKey,
    signal,
  );
}

export async function writeProjectIntelligenceArea(
  projectId: string,
  payload: PayloadWith<"areaId">,
  expectedRevision: number,
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<void> {
  // The record id comes from the payload itself, so the id in the path and the one in the body are
  // the same value.
  const { scope, areaId, source } = payload;
  ensure(scope.projectId === projectId, "The area scope does not match the selected project.");
  requireValid(optionalSource, source, "The area source provenance is not valid for this project.");
  await putRevision(
    transitionOf("area", areaId, scope, expectedRevision),
    payload,
    idempotencyKey,
    signal,
  );
}

export async function writeProjectIntelligenceFeature(
  projectId: string,
  payload: FeaturePayload,
  expectedRevision: number,
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<void> {
  const { scope, featureId, source, estimate, workItems } = payload;
  // One message covers three conditions: the project, the estimate and the owner of each linked
  // work item. Null or absent `workItems` passes as an empty list.
  ensure(
    scope.projectId === projectId &&
      v.is(optionalEstimate, estimate) &&
      (workItems ?? []).every((item) => hasOwner(item.scope, scope)),
    "The feature estimate or linked work scope does not match the selected project.",
  );
  requireValid(
    optionalSource,
    source,
    "The feature source provenance is not valid for this project.",
  );
  await putRevision(
    transitionOf("feature", featureId, scope, expectedRevision),
    payload,
    idempotencyKey,
    signal,
  );
}

/** A provisional claim is always a new record. */
export async function writeProjectIntelligenceClaimCandidate(
  projectId: string,
  payload: PayloadWith<"claimId">,
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<void> {
  const { scope, claimId } = payload;
  ensure(
    scope.projectId === projectId,
    "The provisional claim scope does not match the selected project.",
  );
  // The fixed 0 makes the transition 0 to 1. There is no revision argument, so this function
  // cannot be used to revise an existing claim.
  await putRevision(transitionOf("claim", claimId, scope, 0), payload, idempotencyKey, signal);
}

/**
 * Takes a finished boolean, so the whole condition is evaluated before the call, and the compiler
 * narrows no types after it.
 */
function ensure(condition: boolean, message: string): void {
  if (!condition) throw new Error(message);
}

/**
 * The one place where the next revision is computed: an expected revision of 3 gives 4. Callers
 * pass only the revision they started from.
 */
function transitionOf(
  recordKind: string,
  recordId: string,
  scope: ProjectIntelligenceScope,
  expectedRevision: number,
): ProjectIntelligenceRecordTransition {
  return { recordKind, recordId, scope, expectedRevision, nextRevision: expectedRevision + 1 };
}

/**
 * The common last step of the writers. It does no scope or provenance checks itself, so a new
 * writer must make them before calling it.
 */
async function putRevision(
  transition: ProjectIntelligenceRecordTransition,
  payload: RecordPayload,
  idempotencyKey: string,
  signal?: AbortSignal,
  identity?: RequestIdentity,
): Promise<unknown> {
  const path = projectIntelligenceRecordPath(
    transition.scope.projectId,
    transition.recordKind,
    transition.recordId,
  );
  // The idempotency key travels in the JSON body beside the transition and the payload. A caller
  // that repeats a write has to pass the same key again, since none is generated here.
  const init = withJson("PUT", { transition, payload, idempotencyKey }, signal);
  if (!identity) return requestJson(path, init);
  // Awaited before the request is started, so a rejection here means that no PUT goes out.
  await assertRequestIdentity(identity);
  return requestAs(identity, path, init);
}
