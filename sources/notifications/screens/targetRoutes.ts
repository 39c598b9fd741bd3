/** Decides which in-app route a notification opens. */
import { discardResponseBody, zanvoZodaFetch } from "@zanvo/zoda/host/http";
import {
  asRecord,
  isFilledText,
  nullableString,
  trimmedOrNull,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import {
  flowRunRoutePath,
  projectRoutePath,
  sessionRoutePath,
  workspaceRoutePath,
} from "@zanvo/zoda/zoda/appRoutes";
import { canonicalAppPathFromDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import { FLOW_RUN_ROUTE_PREFIX } from "../actionable/contract/deepLinks";
import type { ActionableNotification } from "../actionable/items/itemTypes";

export type NotificationTarget = Partial<
  Pick<ActionableNotification, "resourceKind" | "resourceId" | "deepLink" | "accountId">
>;
type Link = string | null | undefined;

export const RECENT_RUNS_ROUTE = FLOW_RUN_ROUTE_PREFIX;
/**
 * Matches the whole link, with one slash after the scheme: "zanvo:/workflow/runs/run-42" yields
 * "run-42", while a trailing slash or a query makes it fail.
 */
const OLD_RUN_LINK = /^zanvo:\/workflow\/runs\/([\w-]{1,200})$/;

/**
 * The key type is unknown so that any resourceKind, even undefined, can be looked up; a kind
 * without a builder yields undefined.
 */
const ROUTE_BUILDERS = new Map<unknown, (id: string) => string>([
  ["session", (id) => sessionRoutePath(id)],
  ["project", (id) => projectRoutePath(id, "overview")],
  ["workspace", (id) => workspaceRoutePath(id)],
]);

export function isWorkflowRun(target: NotificationTarget): boolean {
  return target.resourceKind === "workflow-run";
}

/**
 * A run without a canonical link falls back to the list of runs. For other kinds the link is
 * passed on as it is, and an empty one becomes null.
 */
export function notificationRoute(target: NotificationTarget, link: Link): string | null {
  return isWorkflowRun(target) && !isCanonical(link) ? RECENT_RUNS_ROUTE : link || null;
}

/** What a row's "Open" control opens; null hides the control. */
export function notificationOpenRoute(target: NotificationTarget, link: Link): string | null {
  if (isCanonical(link) || isWorkflowRun(target)) return notificationRoute(target, link);
  // A link that is present but not canonical hides the control; the resource id is used only when
  // there is no link at all.
  if (link || !isFilledText(target.resourceId)) return null;
  try {
    // An id that makes the builder throw counts as no route, so rendering the row goes on.
    return ROUTE_BUILDERS.get(target.resourceKind)?.(target.resourceId) ?? null;
  } catch {
    return null;
  }
}

/** Refines the list of recent runs to the run's own page where possible. Never rejects. */
export async function resolveNotificationRoute(
  target: NotificationTarget,
  link: Link,
  lookup: (runId: string) => Promise<string | null> = lookupRunDefinition,
): Promise<string | null> {
  const route = notificationRoute(target, link);
  // The resource id wins; the id inside an old link serves only when the resource id is missing or
  // blank.
  const runId = trimmedOrNull(target.resourceId) ?? runIdFromOldLink(link);
  if (!isWorkflowRun(target) || isCanonical(link) || !runId) return route;
  try {
    const definitionId = await lookup(runId);
    // Without a definition id the run's page has no path, so the list stays the answer, as it does
    // when the lookup throws.
    return definitionId ? flowRunRoutePath(definitionId, runId) : route;
  } catch {
    return route;
  }
}

/**
 * Goes from run to instance to definition in two requests. A failure status gives an empty record
 * and so null, but a failed fetch or malformed JSON rejects, which resolveNotificationRoute
 * catches.
 */
export async function lookupRunDefinition(runId: string): Promise<string | null> {
  const { instanceId } = await readWorkflowDocument(requestPath`/vnext/workflow/runs/${runId}`);
  if (typeof instanceId !== "string") return null;
  const instance = await readWorkflowDocument(requestPath`/vnext/workflow/instances/${instanceId}`);
  return nullableString(instance.definitionId);
}

/** Empty for a failure status or a body that is no object. */
export async function readWorkflowDocument(
  path: string,
  signal?: AbortSignal,
): Promise<UnknownRecord> {
  const response = await zanvoZodaFetch(path, { signal });
  if (response.ok) return asRecord(await response.json());
  void discardResponseBody(response);
  return {};
}

function isCanonical(link: Link): boolean {
  return canonicalAppPathFromDeepLink(link) !== null;
}

function runIdFromOldLink(link: Link): string | undefined {
  return OLD_RUN_LINK.exec(link ?? "")?.[1];
}
