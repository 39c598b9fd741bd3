/** The activity feed: what happened, newest first. */
import {
  type ActivityTask,
  type ActivityWorkflowRun,
  runStatus,
  withoutRunMirrors,
} from "./feedSources";

/**
 * Applied after merging and sorting, so by default the feed holds the 60 newest events overall,
 * not 60 from each source.
 */
export const ACTIVITY_LIMIT = 60;

export interface ActivityFeedEvent {
  readonly id: string;
  /** "flow", "job", "session", "machine", "provider" or an integration's app id. */
  readonly kind: string;
  readonly text: string;
  readonly detail?: string;
  readonly tone: "running" | "success" | "failed" | "neutral" | "attention";
  readonly at: number;
  readonly target:
    | { readonly type: "run"; readonly run: ActivityWorkflowRun }
    | { readonly type: "session"; readonly sessionId: string }
    | { readonly type: "shift"; readonly section?: string }
    | null;
}

export interface ActivitySession {
  readonly id: string;
  readonly title: string;
  readonly project?: string | null;
  readonly createdAt: number;
}

export interface ActivityIntegrationEvent {
  readonly id: string;
  readonly app: string;
  readonly text: string;
  readonly detail?: string;
  readonly needsAttention?: boolean;
  readonly at: number;
  readonly section?: string;
}

export interface ActivityFeedInput {
  readonly runs: readonly ActivityWorkflowRun[];
  readonly tasks: readonly ActivityTask[];
  readonly sessions: readonly ActivitySession[];
  readonly integrations?: readonly ActivityIntegrationEvent[];
  /**
   * Finished events, such as those `journalChanges` returns. They are merged as they are.
   */
  readonly journal: readonly ActivityFeedEvent[];
}

/**
 * Has an entry for each `RunEndStatus`, so the result of `runStatus` can index it without a
 * fallback.
 */
const ENDINGS = {
  succeeded: { word: "succeeded", tone: "success" },
  failed: { word: "failed", tone: "failed" },
  cancelled: { word: "was cancelled", tone: "neutral" },
} as const;

export function activityEvents(
  { runs, tasks, sessions, integrations = [], journal }: ActivityFeedInput,
  limit = ACTIVITY_LIMIT,
): ActivityFeedEvent[] {
  // The spreads build a new array, so sorting in place leaves the caller's lists alone. The sort
  // is stable: events with equal times keep the order runs, tasks, sessions, integrations,
  // journal.
  return [
    ...runs.map(runEvent),
    ...withoutRunMirrors(tasks).map(taskEvent),
    ...sessions.map(sessionEvent),
    ...integrations.map(integrationEvent),
    ...journal,
  ]
    .sort((left, right) => right.at - left.at)
    .slice(0, limit);
}

/**
 * A null, missing or empty project leaves the detail as it is; otherwise "Session started" and
 * "App" give "Session started · App".
 */
export function withProject(detail: string, project: string | null | undefined): string {
  return project ? `${detail} · ${project}` : detail;
}

function runEvent(run: ActivityWorkflowRun): ActivityFeedEvent {
  return {
    id: `run:${run.runId}`,
    kind: "flow",
    ...latestChange(run.name, run.createdAt, run),
    target: { type: "run", run },
  };
}

/**
 * A task without a start time is dated by its creation until it finishes.
 */
function taskEvent(task: ActivityTask): ActivityFeedEvent {
  return {
    id: `task:${task.id}`,
    kind: "job",
    ...latestChange(task.title, task.startedAt ?? task.createdAt, task),
    target: null,
  };
}

/**
 * The finish time decides whether work has ended, not its state: a run with state "cancelled" and
 * no `finishedAt` still reads as started. Once finished, the event takes the finish time, so it
 * moves up the feed under the same id. For example, "Sync" with state "cancelled" and `finishedAt`
 * 3 becomes "Sync was cancelled" at 3.
 */
function latestChange(
  name: string,
  startedAt: number,
  work: ActivityWorkflowRun | ActivityTask,
): Pick<ActivityFeedEvent, "text" | "tone" | "at"> {
  if (typeof work.finishedAt !== "number") {
    return { text: `${name} started`, tone: "running", at: startedAt };
  }
  const { word, tone } = ENDINGS[runStatus(work)];
  return { text: `${name} ${word}`, tone, at: work.finishedAt };
}

function sessionEvent({ id, title, project, createdAt }: ActivitySession): ActivityFeedEvent {
  return {
    id: `session:${id}`,
    kind: "session",
    text: title,
    detail: withProject("Session started", project),
    tone: "neutral",
    at: createdAt,
    target: { type: "session", sessionId: id },
  };
}

/**
 * The integration's id is kept without a prefix, unlike those of runs, tasks and sessions, and the
 * app id becomes the kind.
 */
function integrationEvent(event: ActivityIntegrationEvent): ActivityFeedEvent {
  const { id, app, text, detail, at, section } = event;
  const tone = event.needsAttention ? "attention" : "neutral";
  return { id, kind: app, text, detail, tone, at, target: { type: "shift", section } };
}
