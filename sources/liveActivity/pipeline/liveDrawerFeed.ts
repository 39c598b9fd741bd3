/** Turns jobs, project tasks and workflow runs into the runs and the activity of the live summary. */
import type { ZanvoLiveDrawerFeed } from "@zanvo/zoda/notifications/live/liveSources";
import type {
  ZanvoLiveActivityEntry,
  ZanvoLiveActivityKind,
  ZanvoLiveRun,
} from "@zanvo/zoda/notifications/live/liveTypes";
import {
  type ActivityFeedEvent,
  activityEvents,
} from "@zanvo/zoda/sessionMarks/feed/activityEvents";
import type { ActivityLiveRow } from "@zanvo/zoda/sessionMarks/feed/feedSources";
import { type ActivityQueueRow, queueRows } from "@zanvo/zoda/sessionMarks/feed/queueRows";
import type { ShiftDrawerPiFacts } from "../drawer/piFacts";
import type { RunProgress } from "../drawer/runProgress";
import type { ShiftDrawerRun } from "../drawer/shiftDrawerFlow";
import { buildLiveQueue, type LiveQueueInput } from "./liveQueue";
import type { LiveQueueRow } from "./liveQueueTypes";
import { EMPTY_QUEUED_MESSAGES } from "./queuedSidebarTasks";

export interface DrawerFeedInput extends Pick<LiveQueueInput, "jobs" | "pi" | "workflows"> {
  readonly runs: readonly ShiftDrawerRun[];
  readonly steps: RunProgress;
  readonly facts: ShiftDrawerPiFacts;
}

const MAX_ACTIVITY_ID_LENGTH = 160;
/** These need attention, but they are not work. */
const ENVIRONMENT_EVENT_KINDS = ["machine", "provider", "setup"];
const PRIVATE_PROJECT_IDS: ReadonlySet<string> = new Set();

const openNothing = (): void => undefined;

/** Leaves sessions out: the live snapshot takes them from the code store. */
export function buildZanvoLiveDrawerFeed({
  jobs,
  pi,
  workflows,
  runs,
  steps,
  facts,
}: DrawerFeedInput): Pick<ZanvoLiveDrawerFeed, "runs" | "activity"> {
  const live = buildLiveQueue({
    sessions: [],
    queues: EMPTY_QUEUED_MESSAGES,
    jobs,
    pi,
    workflows,
    openSession: openNothing,
    openJob: openNothing,
    openPi: openNothing,
  }).map(liveQueueItemAsRow);
  const events = activityEvents({ runs, tasks: jobs, sessions: [], journal: [] });
  return {
    runs: zanvoLiveRunsFromQueue(queueRows({ live, runs, tasks: jobs, steps, facts })),
    activity: zanvoLiveActivityFromEvents(events),
  };
}

export function liveQueueItemAsRow(row: LiveQueueRow): ActivityLiveRow {
  const { id, label, bucket } = row;
  return { id, label, sourceLabel: row.source, bucket, source: row.sourceIdentity };
}

/** Only the rows that are still active. */
export function zanvoLiveRunsFromQueue(rows: readonly ActivityQueueRow[]): ZanvoLiveRun[] {
  return rows.filter((row) => row.at === null).map(liveRun);
}

export function zanvoLiveActivityFromEvents(
  events: readonly ActivityFeedEvent[],
): ZanvoLiveActivityEntry[] {
  return events.flatMap((event) => zanvoLiveActivityFromEvent(event) ?? []);
}

/** Null for an event that the live summary does not report, such as started or cancelled work. */
export function zanvoLiveActivityFromEvent(
  event: ActivityFeedEvent,
): ZanvoLiveActivityEntry | null {
  const kind = activityKind(event);
  const id = `event-${event.id}`.replace(/[^\w.:-]/g, "_").slice(0, MAX_ACTIVITY_ID_LENGTH);
  return kind && { id, kind, text: event.text, at: event.at };
}

/** The projects whose names the live summary hides. No source marks a project as private yet. */
export function zanvoLivePrivateProjectIds(): ReadonlySet<string> {
  return PRIVATE_PROJECT_IDS;
}

function liveRun(row: ActivityQueueRow): ZanvoLiveRun {
  const { id, kind, label, plainLabel, status, scope, progress, source } = row;
  const { sessionId, workItemId } = (source.type === "live" && source.row.source) || {};
  return {
    id,
    kind,
    label,
    status,
    scope,
    progress,
    at: null,
    estimate: row.estimate ?? null,
    ...(plainLabel && { plainLabel }),
    ...(sessionId && { sessionId }),
    ...(workItemId && { workItemId }),
  };
}

function activityKind({ tone, kind }: ActivityFeedEvent): ZanvoLiveActivityKind | null {
  if (tone === "success") return "taskFinished";
  if (tone === "failed") return kind === "flow" ? "workflowFailed" : "taskFailed";
  return tone === "attention" && !ENVIRONMENT_EVENT_KINDS.includes(kind) ? "other" : null;
}
