/** Gathers sessions, background jobs, workflow runs and project tasks into one flat queue. */
import { asRecord, lookUp } from "@zanvo/zoda/lib/records";
import type { QueuedMessage } from "@zanvo/zoda/records/outgoingMessage";
import type { Session } from "@zanvo/zoda/records/session";
import { sessionTitle } from "@zanvo/zoda/sessionMarks/sessionIdentity";
import type { BackgroundTask } from "@zanvo/zoda/sync/backgroundTaskRecord";
import { queueSourceKey } from "@zanvo/zoda/sync/readScopes";
import type { SuiteTaskQueueItem } from "../tasks/suiteTaskHooks";
import { isQueueEligibleSession, isSessionTurnRunning, isUnfinished } from "./liveQueueStates";
import type {
  LiveQueueBucket,
  LiveQueueOpenOptions,
  LiveQueueRow,
  WorkflowQueueItem,
} from "./liveQueueTypes";
import { appendWorkflowRows } from "./liveQueueWorkflows";

/**
 * Replaces the execution status as the state text of a task that has an approval session.
 */
export const NEEDS_APPROVAL_LABEL = "Needs you: approval";

/**
 * Just the fields that a task row is built from. The functions below are generic over it, so that
 * the opener gets the caller's own, fuller task back.
 */
export type LiveQueueTask = Pick<
  SuiteTaskQueueItem,
  | "id"
  | "title"
  | "projectId"
  | "projectTitle"
  | "executionStatus"
  | "approvalSessionId"
  | "blocker"
  | "decisionNeeded"
>;

type Open<Target> = (target: Target, options?: LiveQueueOpenOptions) => void;

export interface LiveQueueInput<Task extends LiveQueueTask = LiveQueueTask> {
  readonly sessions: readonly Session[];
  /** By session id. */
  readonly queues: ReadonlyMap<string, readonly QueuedMessage[]>;
  readonly jobs: readonly BackgroundTask[];
  readonly pi: readonly Task[];
  readonly workflows: readonly WorkflowQueueItem[];
  readonly openSession: Open<string>;
  readonly openJob: Open<BackgroundTask>;
  readonly openPi: Open<Task>;
}

/**
 * A job state that is missing here goes to "Other". Finished jobs are filtered out before the
 * lookup.
 */
const JOB_BUCKETS: Readonly<Record<string, LiveQueueBucket>> = {
  running: "Running",
  queued: "Next",
  waiting_for_user: "Needs you",
};

/**
 * Consulted only for a task without an approval session, blocker or open decision, since those put
 * it in "Needs you" whatever its status.
 */
const TASK_BUCKETS: Readonly<Record<string, LiveQueueBucket>> = {
  blocked: "Needs you",
  waiting: "Needs you",
  waiting_for_user: "Needs you",
  running: "Running",
  ready: "Next",
  proposed: "Planned",
};

/** The unfinished work of each source, in input order: sessions, jobs, workflows, tasks. */
export function buildLiveQueue<Task extends LiveQueueTask>(
  input: LiveQueueInput<Task>,
): LiveQueueRow[] {
  // The filter runs first, so a session that is not eligible takes its queued messages out with
  // it.
  const sessions = input.sessions
    .filter(isQueueEligibleSession)
    .flatMap((session) =>
      sessionRows(session, input.queues.get(session.id) ?? [], input.openSession),
    );
  const jobs = input.jobs.filter(isUnfinished).map((job) => jobRow(job, input.openJob));
  const tasks = input.pi
    .filter((task) => isUnfinished({ state: task.executionStatus }))
    .map((task) => taskRow(task, input.openPi));
  // The workflow step gets the session and job rows because a job can mirror a run, and the two
  // must be seen together. Tasks take no part in that and are added afterwards.
  return [...appendWorkflowRows([...sessions, ...jobs], input.workflows), ...tasks];
}

/**
 * The project is part of the id, so equal task ids in two projects do not collide.
 */
export function piRowId({ projectId, id }: Pick<LiveQueueTask, "projectId" | "id">): string {
  return `pi:${projectId}:${id}`;
}

/**
 * A session that is running or needs the user comes before its own messages: with two queued
 * messages it gives three rows. An idle one gives just the two.
 */
function sessionRows(
  session: Session,
  queued: readonly QueuedMessage[],
  open: Open<string>,
): LiveQueueRow[] {
  const sessionId = session.id;
  const shared = { source: "Zoda session", onPress: opener(open, sessionId) } as const;
  // A blank text falls through to the next choice, because the trimmed result is tested for
  // content and not merely for null. The source key is that of this session's queue, whereas the
  // session's own row depends on the list of sessions.
  const messageRows = queued.map(
    (message): LiveQueueRow => ({
      ...shared,
      id: `message:${sessionId}:${message.id}`,
      label: message.displayText?.trim() || message.text?.trim() || "Queued message",
      state: "Queued message",
      bucket: "Next",
      sourceIdentity: { kind: "session", sessionId, queuedMessageId: message.id },
      sourceKey: queueSourceKey("session-queue", sessionId),
    }),
  );
  // Any open request is enough, whatever it holds. A session without an agent state counts as
  // having none.
  const needsYou =
    session.attention === "awaiting" ||
    Object.keys(asRecord(session.agentState?.requests)).length > 0;
  if (!needsYou && !isSessionTurnRunning(session)) return messageRows;

  // Needing the user takes precedence over running, so a session that thinks while a request is
  // open is shown as waiting.
  const ownRow: LiveQueueRow = {
    ...shared,
    id: `session:${sessionId}`,
    label: sessionTitle(session),
    state: needsYou ? "Waiting for permission" : "Running",
    bucket: needsYou ? "Needs you" : "Running",
    sourceIdentity: { kind: "session", sessionId, queuedMessageId: null },
    sourceKey: queueSourceKey("sessions"),
  };
  return [ownRow, ...messageRows];
}

function jobRow(job: BackgroundTask, open: Open<BackgroundTask>): LiveQueueRow {
  // The defaults turn absent fields into null, so the identity states outright what the job does
  // not belong to.
  const { id: jobId, kind: jobKind, sourceId = null, projectId = null } = job;
  const { workspaceId = null, sessionId = null } = job;
  return {
    id: `job:${jobId}`,
    label: job.title,
    source: jobKind === "workflow.run" ? "Workflow" : "Zoda job",
    state: job.state.replaceAll("_", " "),
    bucket: lookUp(JOB_BUCKETS, job.state) ?? "Other",
    sourceIdentity: { kind: "job", jobId, jobKind, sourceId, projectId, workspaceId, sessionId },
    sourceKey: queueSourceKey("jobs"),
    onPress: opener(open, job),
  };
}

function taskRow<Task extends LiveQueueTask>(task: Task, open: Open<Task>): LiveQueueRow {
  const { id, projectId, executionStatus, approvalSessionId } = task;
  // This decides the bucket, not the text: a ready task with a blocker lands in "Needs you" but
  // still reads "ready". Only an approval session changes both.
  const needsYou = approvalSessionId || task.blocker || task.decisionNeeded;
  return {
    id: piRowId(task),
    label: `${task.title} · ${task.projectTitle}`,
    source: "PI task",
    state: approvalSessionId ? NEEDS_APPROVAL_LABEL : executionStatus.replaceAll("_", " "),
    bucket: needsYou ? "Needs you" : (lookUp(TASK_BUCKETS, executionStatus) ?? "Other"),
    sourceIdentity: { kind: "task", projectId, workItemId: id },
    sourceKey: queueSourceKey("tasks", projectId),
    onPress: opener(open, task),
  };
}

/**
 * Binds the target when the row is built. Without options the callback gets a single argument, not
 * an explicit undefined.
 */
function opener<Target>(open: Open<Target>, target: Target): LiveQueueRow["onPress"] {
  return (options) => (options ? open(target, options) : open(target));
}
