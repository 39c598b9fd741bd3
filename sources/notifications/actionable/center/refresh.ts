/** Lists the server's notifications and merges them into the center. */
import { createLog } from "@zanvo/zoda/lib/log";
import { asArray } from "@zanvo/zoda/lib/records";
import { applyRemoteNotificationSnapshot } from "../items/itemLists";
import { type ActionableNotification, isTerminal } from "../items/itemTypes";
import { isNotificationAccessDenied } from "../transport/failures";
import type { NotificationSourceCoverage } from "../transport/transportTypes";
import { replayActionableNotificationActions } from "./answers";
import {
  captureTransport,
  center,
  type NotificationLoadStatus,
  normalized,
  publish,
} from "./centerState";

const log = createLog("notifications");

/** Rejects with the transport's failure, unless a later refresh or another session has taken over. */
export async function refreshActionableNotifications(): Promise<void> {
  const { transport, isCurrent } = captureTransport();
  if (!transport?.list) return;
  const ticket = ++center.refreshTicket;
  const isOvertaken = () => !isCurrent() || ticket !== center.refreshTicket;
  center.refreshing = true;
  if (center.loadStatus === "unavailable") center.loadStatus = "loading";
  publish();

  let listing: readonly ActionableNotification[];
  try {
    listing = await transport.list({ scope: "all" });
  } catch (error) {
    if (isOvertaken()) return;
    endRefresh(isNotificationAccessDenied(error) ? "denied" : "error", []);
    publish();
    throw error;
  }
  if (isOvertaken()) return;

  const coverage = transport.getListCoverage?.();
  const status = coverage ? statusOf(coverage) : "ready";
  const isReachable = status === "ready" || status === "partial";
  endRefresh(status, coverage ?? []);
  if (isReachable) center.offline = false;
  applyActionableNotificationSnapshot(listing);

  // A failed listing drops the command routes, so only now can a queued answer get through.
  if (isReachable && center.replayQueue.list().length > 0) await replayQueuedAnswers();
}

/** A failure is only logged: the answers stay queued for the next replay. */
export async function replayQueuedAnswers(): Promise<void> {
  try {
    await replayActionableNotificationActions();
  } catch (error) {
    log.warn("A queued answer could not be sent.", error);
  }
}

export function applyActionableNotificationSnapshot(records: readonly unknown[]): void {
  const listing = asArray(records).map(normalized);
  const listed = new Map(listing.map((item) => [item.id, item]));
  const local = center.items.map((item) => withLatestRequest(item, listed.get(item.id)));
  center.items = applyRemoteNotificationSnapshot(local, listing).map(normalized);
  center.replayQueue.dropResolved(center.items);
  publish();
}

/**
 * Only the tokens and version of the latest listing can be answered, and the text must be the one
 * they answer. So an open item keeps nothing of its own but its read state.
 */
function withLatestRequest(
  local: ActionableNotification,
  remote: ActionableNotification | undefined,
): ActionableNotification {
  if (!remote || isTerminal(local)) return local;
  return { ...remote, state: local.state, readAt: local.readAt, occurredAt: local.occurredAt };
}

function endRefresh(
  status: NotificationLoadStatus,
  coverage: readonly NotificationSourceCoverage[],
): void {
  const isDenied = ({ consumerId }: ActionableNotification) =>
    status === "denied" ||
    coverage.some((source) => source.status === "denied" && source.consumerId === consumerId);
  center.items = center.items.filter((item) => !isDenied(item));
  center.loadStatus = status;
  center.coverage = coverage;
  center.refreshing = false;
}

function statusOf(coverage: readonly NotificationSourceCoverage[]): NotificationLoadStatus {
  const statuses = new Set(coverage.map(({ status }) => status));
  if (statuses.size === 0) return "unavailable";
  if (statuses.has("ready")) return statuses.size === 1 ? "ready" : "partial";
  return statuses.has("error") ? "error" : "denied";
}
