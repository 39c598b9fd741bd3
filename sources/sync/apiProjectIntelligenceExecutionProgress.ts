/** Reads a project's execution progress, and pages the event history of one attempt. */
import { captureRequestIdentity } from "@zanvo/zoda/host/http";
import { isFilledText } from "@zanvo/zoda/lib/records";
import { count, listUpTo, requireValid } from "@zanvo/zoda/lib/schemas";
import { projectIntelligenceExecutionProgressPath } from "@zanvo/zoda/server/apiPaths";
import * as v from "valibot";
import { eventSchema, isEventOfAttempt } from "./projectIntelligence/execution/event";
import {
  type ExecutionProgressOverview,
  isExecutionProgressOverview,
} from "./projectIntelligence/execution/overview";
import { requestAs } from "./projectIntelligence/identityRequests";
import { hasOwner } from "./projectIntelligence/scope";

export type { ZodaTurnExecutionOutcome } from "@zanvo/zoda/records/turnMetadata";
export type {
  ExecutionProgressEvent,
  ExecutionRuntime,
  ZodaTurnEnd,
} from "./projectIntelligence/execution/event";
export type {
  ApprovalWait,
  ExecutionForecast,
  ForecastAccounting,
  ForecastPhaseKind,
  ForecastProjection,
} from "./projectIntelligence/execution/forecast";
export type {
  ExecutionAttempt,
  ExecutionIncident,
  ExecutionProgressOverview,
} from "./projectIntelligence/execution/overview";

/**
 * Used both as the requested `limit` and as the bound in the page schema, so the two cannot drift
 * apart.
 */
export const EXECUTION_PROGRESS_EVENT_PAGE_SIZE = 100;

const eventPageSchema = v.object({
  projectId: v.string(),
  events: listUpTo(eventSchema, EXECUTION_PROGRESS_EVENT_PAGE_SIZE),
  nextCursor: count,
  hasMore: v.boolean(),
});

export type ExecutionProgressEventPage = v.InferOutput<typeof eventPageSchema>;

/**
 * Throws instead of returning a partial result: for blank ids, for a changed account, and for an
 * overview that does not match both ids.
 */
export async function fetchProjectIntelligenceExecutionProgress(
  projectId: string,
  accountId: string,
  signal?: AbortSignal,
): Promise<ExecutionProgressOverview> {
  if (![projectId, accountId].every(isFilledText)) {
    throw new Error("An account and project are required to read execution progress.");
  }
  const overview = await readAsAccount(
    accountId,
    projectIntelligenceExecutionProgressPath(projectId),
    signal,
  );
  if (isExecutionProgressOverview(overview, { accountId, projectId })) return overview;
  throw new Error(
    "The execution progress overview was invalid or outside the requested account/project.",
  );
}

/** Start with `after` 0, then pass each page's `nextCursor` while it has more. */
export async function fetchProjectIntelligenceExecutionProgressEvents(
  projectId: string,
  accountId: string,
  workItemId: string,
  attemptId: string,
  after = 0,
  signal?: AbortSignal,
): Promise<ExecutionProgressEventPage> {
  if (![projectId, accountId, workItemId, attemptId].every(isFilledText)) {
    throw new Error(
      "An account, project, work item, and attempt are required to read execution history.",
    );
  }
  // Checked before the request, so an invalid cursor fails here without reaching the server.
  requireValid(count, after, "The execution history cursor is invalid.");
  // `URLSearchParams` encodes the ids, so characters such as `&` in them cannot break the query.
  const query = new URLSearchParams({
    workItemId,
    attemptId,
    after: String(after),
    limit: String(EXECUTION_PROGRESS_EVENT_PAGE_SIZE),
  });
  const page = await readAsAccount(
    accountId,
    `${projectIntelligenceExecutionProgressPath(projectId)}/events?${query}`,
    signal,
  );

  // The schema check has to come first: the later conditions read fields that only a valid page is
  // known to have. Ownership is tested on each event too, because a matching `projectId` on the
  // page says nothing about its events.
  if (
    !v.is(eventPageSchema, page) ||
    page.projectId !== projectId ||
    !page.events.every((event) => hasOwner(event, { accountId, projectId }))
  ) {
    throw new Error("The execution history page was invalid or outside the requested project.");
  }
  // Separate from the check above so that the error tells a paging problem, or events of another
  // attempt, from a malformed or foreign page.
  if (
    !advancesFrom(after, page) ||
    !page.events.every((event) => isEventOfAttempt(event, { workItemId, attemptId }))
  ) {
    throw new Error("The execution history cursor did not advance monotonically for this attempt.");
  }
  return page;
}

/** A page that promises more without advancing would make its caller loop forever. */
function advancesFrom(
  after: number,
  { events, nextCursor, hasMore }: ExecutionProgressEventPage,
): boolean {
  // Cursors must rise strictly, starting above `after`. With `after` 10, events at 11 and 14 pass,
  // while 10, or 11 twice, fails, so repeated or reordered events are refused.
  let position = after;
  for (const { cursor } of events) {
    if (cursor <= position) return false;
    position = cursor;
  }
  // `nextCursor` may lie beyond the last event but not before it. An empty page after 10 passes
  // with `nextCursor` 10 and `hasMore` false; with `hasMore` true it fails.
  return nextCursor >= position && (!hasMore || events.length > 0);
}

/**
 * Returns the raw response as unknown; both callers validate it before use.
 */
async function readAsAccount(
  accountId: string,
  path: string,
  signal?: AbortSignal,
): Promise<unknown> {
  // The identity is captured once, compared, and then used for the request itself. An account
  // switch after the comparison therefore cannot change whom the request is sent as, and a
  // mismatch throws before anything is requested.
  const identity = await captureRequestIdentity();
  if (identity.accountId !== accountId)
    throw new Error("The active execution progress account changed.");
  return requestAs(identity, path, { signal });
}
