/** The live queue's workflow rows. A run can be reported twice, or be mirrored by a background job. */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { lookUp } from "@zanvo/zoda/lib/records";
import { sha256HexPure } from "@zanvo/zoda/platform/crypto";
import { queueSourceKey } from "@zanvo/zoda/sync/readScopes";
import { isUnfinished } from "./liveQueueStates";
import type {
  LiveQueueBucket,
  LiveQueueRow,
  LiveQueueSourceIntegrity,
  WorkflowQueueItem,
  WorkflowRunIdentity,
} from "./liveQueueTypes";

const WORKFLOW_BUCKETS: Readonly<Record<string, LiveQueueBucket>> = {
  "awaiting-human-input": "Needs you",
  "awaiting-human-approval": "Needs you",
  running: "Running",
  queued: "Next",
  starting: "Next",
  waiting: "Next",
  "retry-scheduled": "Planned",
};

const AMBIGUOUS: LiveQueueSourceIntegrity = {
  complete: false,
  reason: "ambiguous-workflow-mirror",
};
const UNIDENTIFIED: LiveQueueSourceIntegrity = {
  complete: false,
  reason: "source-identity-unavailable",
};

/** Null for a finished run. */
export function workflowQueueBucket(
  item: Pick<WorkflowQueueItem, "state" | "finishedAt">,
): LiveQueueBucket | null {
  // A state without a bucket of its own, or no state at all, falls to "Other", so the unfinished
  // run still gets a row.
  return isUnfinished(item) ? (lookUp(WORKFLOW_BUCKETS, item.state ?? "") ?? "Other") : null;
}

/** Adds the workflows' rows, and marks all rows that may stand for the same run as ambiguous. */
export function appendWorkflowRows(
  otherRows: readonly LiveQueueRow[],
  workflows: readonly WorkflowQueueItem[],
): LiveQueueRow[] {
  const rows = [...otherRows];
  const firstRowOfRun = new Map<string, LiveQueueRow>();
  const ambiguous = new Set<LiveQueueRow>();

  for (const item of workflows) {
    const bucket = workflowQueueBucket(item);
    if (!bucket) continue;
    const candidate = workflowRow(item, bucket);
    // The map is keyed by the id before any suffix is added, so a later report of an identified
    // run finds its first row. Runs without a complete identity are not matched this way.
    const earlier = candidate.sourceIdentity && firstRowOfRun.get(candidate.id);
    // The same run in the same state is a plain repeat and is dropped. With no earlier row the
    // left side is undefined, which cannot equal a row's state, because that is never empty.
    if (earlier?.state === candidate.state) continue;

    const isIdTaken = rows.some(({ id }) => id === candidate.id);
    // The list grows with each push, so its length gives a fresh suffix: with 3 rows present, the
    // id ends in ":observation:3".
    const row = isIdTaken
      ? { ...candidate, id: `${candidate.id}:observation:${rows.length}` }
      : candidate;
    const twins = rows.filter((other) => other === earlier || isMirrorOf(item, other));
    // Membership goes by object, so `row` must be the object pushed below, not the candidate it
    // may have been copied from.
    for (const twin of twins) ambiguous.add(twin).add(row);
    if (row.sourceIdentity && !earlier) firstRowOfRun.set(candidate.id, row);
    rows.push(row);
  }
  // Rows are copied rather than changed, which leaves the caller's objects as they were. Ambiguity
  // replaces an earlier "source-identity-unavailable" mark.
  return rows.map((row) => (ambiguous.has(row) ? { ...row, sourceIntegrity: AMBIGUOUS } : row));
}

function workflowRow(item: WorkflowQueueItem, bucket: LiveQueueBucket): LiveQueueRow {
  const identity = completeIdentity(item);
  return {
    id: `workflow:${identity ? identityDigest(identity) : item.id}`,
    label: item.label,
    source: "Workflow",
    state: item.state || "Status unknown",
    bucket,
    sourceKey: item.sourceKey ?? queueSourceKey("workflows"),
    onPress: item.onPress,
    ...(identity
      ? { sourceIdentity: { ...identity, kind: "workflow-run" } }
      : { sourceIntegrity: UNIDENTIFIED }),
  };
}

function completeIdentity({ id, sourceIdentity }: WorkflowQueueItem): WorkflowRunIdentity | null {
  // The identity must name this very item. A missing identity fails here as well, since undefined
  // differs from the id.
  if (sourceIdentity?.runId !== id) return null;
  const { definitionId, instanceId, scope } = sourceIdentity;
  const isComplete = definitionId && instanceId && (scope?.kind === "global" || scope?.projectId);
  return isComplete ? sourceIdentity : null;
}

function identityDigest({ scope, definitionId, instanceId, runId }: WorkflowRunIdentity): string {
  // A project id left on a global scope is ignored, so it cannot split one run into two ids.
  const projectId = scope.kind === "project" ? scope.projectId : null;
  // The JSON array keeps the borders between fields: "a", "bc" and "ab", "c" give different keys.
  // Changing the order of the fields changes the row ids.
  const key = JSON.stringify(["workflow", scope.kind, projectId, definitionId, instanceId, runId]);
  return sha256HexPure(encodeUtf8(`zanvo-live-queue-workflow-v1\0${key}`));
}

/** A job mirrors a run when it names the run and contradicts neither its workspace nor its scope. */
function isMirrorOf(item: WorkflowQueueItem, { sourceIdentity: job }: LiveQueueRow): boolean {
  if (job?.kind !== "job" || job.jobKind !== "workflow.run" || job.sourceId !== item.id) {
    return false;
  }
  // Workspaces are compared when both sides name one; an absent workspace is no contradiction.
  if (job.workspaceId && item.workspaceId && job.workspaceId !== item.workspaceId) return false;
  const scope = item.sourceIdentity?.scope;
  if (!job.projectId || !scope) return true;
  // A job that names a project does not mirror a global run, even when the run ids match.
  return scope.kind === "project" && scope.projectId === job.projectId;
}
