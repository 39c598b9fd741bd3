/** Builds the live snapshot from the account's sessions, runs and recent activity. */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { asRecord, isFilledText, isFiniteNumber, isOneOf, numberOr } from "@zanvo/zoda/lib/records";
import { forkNamedFirst } from "@zanvo/zoda/sessionMarks/sessionIdentity";
import { approvalRequestFingerprint, summarizeApprovalRequest } from "./approvalRequests";
import { costTextOf, projectMark } from "./liveLabels";
import { normalizeZanvoLivePrivacy } from "./livePrivacy";
import { cleanText, isLiveId } from "./liveText";
import {
  ZANVO_LIVE_ACTIVITY_KINDS,
  type ZanvoLiveActivity,
  type ZanvoLiveApproval,
  type ZanvoLiveApprovalCandidate,
  type ZanvoLiveProgress,
  type ZanvoLiveRun,
  type ZanvoLiveScope,
  type ZanvoLiveSession,
  type ZanvoLiveSnapshot,
  type ZanvoLiveSnapshotInput,
  type ZanvoLiveTask,
} from "./liveTypes";

export const ZANVO_LIVE_MAX_TASKS = 8;
export const ZANVO_LIVE_MAX_ACTIVITY = 5;

/**
 * Lower numbers sort first, so rows that wait for the user get their places before running ones
 * when the list is cut.
 */
const STATE_ORDER = { needsYou: 0, running: 1 };

interface Row {
  /**
   * Replaced when a run adds its figures to the row.
   */
  task: ZanvoLiveTask;
  readonly sortTime: number;
  /**
   * Absent for a row made from a run, which therefore can never supply an approval.
   */
  readonly session?: ZanvoLiveSession;
}

/**
 * Runs are merged before anything is counted, so a run that belongs to a session is not counted
 * twice. Sorting in place is fine because `withRuns` returns a new array.
 */
export function buildZanvoLiveSnapshot(input: ZanvoLiveSnapshotInput): ZanvoLiveSnapshot {
  const rows = withRuns(sessionRows(input), input).sort(compareRows);
  const waiting = rows.filter(({ task }) => task.state === "needsYou");
  // A single waiting run also leaves this undefined, since its row has no session. An approval
  // therefore needs exactly one waiting row, and that row must be a session.
  const onlyWaitingSession = waiting.length === 1 ? waiting[0]?.session : undefined;
  return {
    version: 1,
    updatedAt: input.now,
    privacy: normalizeZanvoLivePrivacy(input.privacy),
    counts: { running: rows.length - waiting.length, needsYou: waiting.length },
    tasks: rows.slice(0, ZANVO_LIVE_MAX_TASKS).map(({ task }) => task),
    activity: activityRows(input),
    approval: onlyWaitingSession ? soleApproval(onlyWaitingSession, input) : null,
  };
}

export function zanvoLiveHasWork({ counts }: ZanvoLiveSnapshot): boolean {
  return counts.running > 0 || counts.needsYou > 0;
}

/**
 * Applies the same state rules as the rows but does not check the id, so a session that passes
 * here can still be left out of the snapshot.
 */
export function isZanvoLiveCandidateSession(
  session: ZanvoLiveSession,
  streaming: boolean,
): boolean {
  return liveStateOf(session, streaming) !== null;
}

/**
 * The exclusions come first, so an archived or hidden session stays out even while it waits for
 * the user. Waiting then wins over running when both hold.
 */
function liveStateOf(session: ZanvoLiveSession, streaming: boolean): ZanvoLiveTask["state"] | null {
  const { archived, kind, metadata } = session;
  const hidden =
    metadata?.hiddenFromSidebar === true ||
    asRecord(metadata?.zodaConfig).hiddenFromSidebar === true;
  if (archived || hidden || kind === "imported" || kind === "workflow-run") return null;
  if (session.attention === "awaiting") return "needsYou";
  return session.turnInFlight || session.thinking || streaming ? "running" : null;
}

function sessionRows(input: ZanvoLiveSnapshotInput): Row[] {
  return input.sessions.flatMap((session) => {
    const { id, lastMessageAt, updatedAt, createdAt } = session;
    const state = liveStateOf(session, input.streamingSessionIds?.has(id) ?? false);
    // A session dropped here is missing from the counts as well as from the list.
    if (!state || !isLiveId(id)) return [];
    const todos = (session.todos ?? []).map(asRecord).filter(({ parentId }) => !parentId);
    const task: ZanvoLiveTask = {
      id,
      kind: "session",
      state,
      ...identityOf(session, cleanText(titleOf(session), "Session"), input),
      done: todos.filter(({ status }) => status === "completed").length,
      total: todos.length,
      etaSeconds: null,
      costText: null,
      deepLink: input.sessionDeepLink?.(id) ?? null,
    };
    // Takes the first usable time in this order, not the latest one. With no message time and an
    // `updatedAt` of 500.7 the row sorts at 500, and with no usable time at 0.
    const time = [lastMessageAt, updatedAt, createdAt].find((at) => isFiniteNumber(at) && at >= 0);
    return [{ task, session, sortTime: Math.floor(time ?? 0) }];
  });
}

/** A run that belongs to a listed session adds its figures to that row instead of a row of its own. */
function withRuns(sessions: readonly Row[], input: ZanvoLiveSnapshotInput): Row[] {
  // Copies the array but not the rows, so a merge below also changes the row found in `sessions`,
  // and a later run of the same session builds on the earlier result.
  const rows = [...sessions];
  for (const run of input.runs ?? []) {
    // Checked before an owner is sought, so an ended or queued run adds no figures to a session
    // either.
    const task = runTask(run, input);
    if (!task) continue;
    // A match by session id wins over one by work item. The test for a filled `workItemId` keeps
    // two missing values from counting as equal. Only sessions are searched, so a run never merges
    // into another run.
    const owner =
      sessions.find((row) => row.task.id === run.sessionId) ??
      sessions.find(({ session }) => run.workItemId && session?.workItemId === run.workItemId);
    if (owner) owner.task = mergeRun(owner.task, run);
    else rows.push({ task, sortTime: 0 });
  }
  return rows;
}

function runTask(run: ZanvoLiveRun, input: ZanvoLiveSnapshotInput): ZanvoLiveTask | null {
  const running = run.status === "running";
  const active = run.at === null && (running || run.status === "needs-you");
  if (!active || run.kind === "session" || !isLiveId(run.id)) return null;
  return {
    id: run.id,
    kind: run.kind === "flow" ? "workflow" : "task",
    state: running ? "running" : "needsYou",
    ...identityOf(run.scope ?? {}, cleanText(run.plainLabel ?? run.label, "Task"), input),
    ...progressOf(run),
    etaSeconds: running ? etaSecondsOf(run) : null,
    costText: costTextOf(run.estimate?.costUsd),
    deepLink: null,
  };
}

/**
 * Fills gaps and never adds up: if one run brings 3 of 10 and $2.50, a second run of the same
 * session changes neither. The row keeps the session's id, name and state, and a row that waits
 * for the user shows no remaining time.
 */
function mergeRun(task: ZanvoLiveTask, run: ZanvoLiveRun): ZanvoLiveTask {
  return {
    ...task,
    ...(task.total === 0 && progressOf(run)),
    etaSeconds: task.state === "running" ? task.etaSeconds || etaSecondsOf(run) : null,
    costText: task.costText ?? costTextOf(run.estimate?.costUsd),
  };
}

function progressOf({ progress }: ZanvoLiveRun): ZanvoLiveProgress {
  // Without a usable total the progress is 0 of 0, whatever `done` says. Otherwise `done` is held
  // within the total, so 12.7 of 10.2 becomes 10 of 10.
  const total = Math.max(0, Math.floor(numberOr(progress?.total, 0)));
  return { done: clamp(Math.floor(numberOr(progress?.done, 0)), 0, total), total };
}

/** Whole minutes, so that a ticking estimate does not change the snapshot every second. */
function etaSecondsOf({ estimate }: ZanvoLiveRun): number | null {
  const etaMs = numberOr(estimate?.etaMs, 0);
  // Rounded up, so 1 ms gives 60 seconds. Zero and negative estimates count as unknown.
  return etaMs > 0 ? Math.ceil(etaMs / 60_000) * 60 : null;
}

/**
 * The id settles equal times, which keeps the order independent of the input's. Rows made from
 * runs all have time 0, so within one state they are ordered by id.
 */
function compareRows(a: Row, b: Row): number {
  return (
    STATE_ORDER[a.task.state] - STATE_ORDER[b.task.state] ||
    b.sortTime - a.sortTime ||
    a.task.id.localeCompare(b.task.id)
  );
}

function activityRows(input: ZanvoLiveSnapshotInput): ZanvoLiveActivity[] {
  // Unusable entries are removed before the cut so that they take no place. The filter also
  // returns a new array, so the sort leaves the caller's list as it was.
  return (input.activity ?? [])
    .filter(({ id, at }) => isLiveId(id) && isFiniteNumber(at))
    .sort((a, b) => b.at - a.at || a.id.localeCompare(b.id))
    .slice(0, ZANVO_LIVE_MAX_ACTIVITY)
    .map((entry) => {
      const isPrivate = entry.private === true || projectOf(entry, input).isPrivate;
      return {
        id: entry.id,
        kind: isOneOf(ZANVO_LIVE_ACTIVITY_KINDS, entry.kind) ? entry.kind : "other",
        text: isPrivate ? null : cleanText(entry.text, "Update"),
        at: Math.floor(entry.at),
        private: isPrivate,
      };
    });
}

function soleApproval(
  session: ZanvoLiveSession,
  input: ZanvoLiveSnapshotInput,
): ZanvoLiveApproval | null {
  const sessionId = session.id;
  // A given list replaces the session's own requests even if nothing in it matches, because an
  // empty array does not trigger the fallback.
  const candidates: readonly ZanvoLiveApprovalCandidate[] =
    input.approvalCandidates?.filter((candidate) => candidate.sessionId === sessionId) ??
    Object.entries(asRecord(session.agentState?.requests)).map(([requestId, request]) => ({
      sessionId,
      requestId,
      request,
    }));
  const [first] = candidates;
  // Several candidates with the same request id count as one request, and the first of them is
  // used. Two different ids give no approval.
  if (!first || candidates.some(({ requestId }) => requestId !== first.requestId)) return null;
  // This default applies only to an undefined summary, so an explicit null stays null. The
  // fingerprint below is derived for null as well.
  const { requestId, request, reviewOnly, summary = summarizeApprovalRequest(request) } = first;
  return {
    sessionId,
    requestId,
    deepLink: input.sessionDeepLink?.(sessionId) ?? null,
    title: cleanText(titleOf(session), "Approval request"),
    summary: reviewOnly ? null : summary,
    fingerprint: reviewOnly ? null : (first.fingerprint ?? approvalRequestFingerprint(request)),
  };
}

/**
 * The first filled text wins, so a blank metadata title falls through to the next one.
 */
function titleOf({ metadata, title }: ZanvoLiveSession): string {
  return forkNamedFirst([metadata?.title, title, metadata?.name].find(isFilledText) ?? "Session");
}

/**
 * Expects a name that is already cleaned. A private row loses its name but keeps the mark and
 * color of its project.
 */
function identityOf(scope: ZanvoLiveScope, name: string, input: ZanvoLiveSnapshotInput) {
  const { project, isPrivate } = projectOf(scope, input);
  return {
    projectMark: projectMark(project?.title),
    projectColor: project?.color ?? null,
    name: isPrivate ? null : name,
    private: isPrivate,
  };
}

function projectOf(
  { workspaceId, projectId }: ZanvoLiveScope,
  { projects = [], privateProjectIds }: ZanvoLiveSnapshotInput,
) {
  const project =
    projects.find(({ id }) => workspaceId && id === workspaceId) ??
    projects.find((each) => projectId && each.projectId === projectId);
  // Ids from the scope and from the project found are all checked. A scope that names only
  // workspace "w" is private when the list links "w" to a private project "p", and an id counts
  // even if no project matches it.
  const ids = [workspaceId, projectId, project?.id, project?.projectId];
  return { project, isPrivate: ids.some((id) => id && privateProjectIds?.has(id)) };
}
