/** Finds the title of the session, workspace, project or workflow that a notification is about. */
import { fetchServerProjectById } from "@zanvo/zoda/hooks/serverProjects/projectRequests";
import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { captureOwner } from "@zanvo/zoda/host/readOwnerScope";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { trimmedOrNull } from "@zanvo/zoda/lib/records";
import { subscribeToNothing } from "@zanvo/zoda/lib/useStore";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { forkNamedFirst, sessionTitle } from "@zanvo/zoda/sessionMarks/sessionIdentity";
import { resolveProjectIntelligenceWorkItem } from "@zanvo/zoda/sync/apiProjectIntelligenceMaintenance";
import { type CanonicalRoute, parseCanonicalRoutePath } from "@zanvo/zoda/zoda/appRoutes";
import { canonicalAppPathFromDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import {
  isWorkflowRun,
  type NotificationTarget,
  RECENT_RUNS_ROUTE,
  readWorkflowDocument,
  resolveNotificationRoute,
} from "./targetRoutes";

/** A new object for each target, host and account, so that a title fetched for another is not shown. */
interface TitleLookup {
  /**
   * Null also when the notification belongs to another account; then nothing is read from the
   * store or fetched.
   */
  readonly host: ZanvoZodaHost | null;
  readonly accountId: string | undefined;
  readonly route: CanonicalRoute | null;
  /** Set only for a workflow run whose own page is not known yet. */
  readonly runId: string | undefined;
  readonly rawLink: string | null | undefined;
}

/**
 * Combines two sources: sessions and workspaces are read live from the host's store, projects,
 * tasks and workflows are fetched. A store title takes precedence.
 */
export function useNotificationTargetTitle(
  route: string | null,
  target: NotificationTarget,
): string | null {
  // The initializer runs once per mount, so the row keeps this host, whereas the account id below
  // is read again on each render.
  const [defaultHost] = useState(getOptionalDefaultZanvoZodaHost);
  const accountId = accountIdOf(defaultHost);
  // A notification that names no account is treated as belonging to the current one.
  const host = target.accountId && target.accountId !== accountId ? null : defaultHost;
  const path = canonicalAppPathFromDeepLink(route);
  // Both stay undefined unless the route is the list of runs, since any other route already says
  // what to look up.
  const { resourceId: runId, deepLink: rawLink } =
    path === RECENT_RUNS_ROUTE && isWorkflowRun(target) ? target : {};

  // The identity of this object is what counts: the effects below restart when it changes, and
  // useFetchedTitle compares it by reference. Building it without the memo would start a new
  // request after every render.
  const lookup = useMemo(
    () => ({ host, accountId, route: path ? parseCanonicalRoutePath(path) : null, runId, rawLink }),
    [host, accountId, path, runId, rawLink],
  );
  const storeTitle = useStoreTitle(lookup);
  const fetchedTitle = useFetchedTitle(lookup);
  return storeTitle ?? fetchedTitle;
}

function accountIdOf(host: ZanvoZodaHost | null): string | undefined {
  return host?.ui?.accountSession?.accountId;
}

function useStoreTitle(lookup: TitleLookup): string | null {
  const { host, route } = lookup;
  const sessionId = route && "sessionId" in route ? route.sessionId : undefined;
  const workspaceId = route && "workspaceId" in route ? route.workspaceId : undefined;
  const store = sessionId || workspaceId ? host?.store : undefined;

  // The snapshot function returns a string or null rather than an object, so a store change that
  // leaves the title the same causes no new render.
  const title = useSyncExternalStore(store?.subscribe ?? subscribeToNothing, () => {
    const snapshot = store?.getSnapshot();
    const session = sessionId ? snapshot?.sessions.get(sessionId) : undefined;
    if (session) return forkNamedFirst(sessionTitle(session));
    return (workspaceId && snapshot?.workspaces.get(workspaceId)?.title) || null;
  });

  // Asks the host to load a session whose title the store lacks; the title then arrives through
  // the subscription above. A missing workspace is not requested.
  useEffect(() => {
    if (sessionId && !title) quietly(() => lookup.host?.sessions?.refreshSession?.(sessionId));
  }, [lookup, sessionId, title]);
  return title;
}

function useFetchedTitle(lookup: TitleLookup): string | null {
  // The title is kept together with the lookup it was fetched for, because the state outlives a
  // change of target.
  const [fetched, setFetched] = useState<{
    readonly lookup: TitleLookup;
    readonly title: string;
  }>();
  useEffect(() => {
    if (!lookup.host) return;
    const owner = captureOwner(lookup.host);
    const request = new AbortController();
    quietly(async () => {
      const title = await fetchTitle(lookup, request.signal);
      // The account may have changed or the lookup been replaced while the request ran; a late
      // title is then dropped.
      if (title && owner.isSameAccount() && !request.signal.aborted) setFetched({ lookup, title });
    });
    return () => request.abort();
  }, [lookup]);
  // After a change of target the old title is still in state until the new one arrives, and this
  // comparison hides it.
  return fetched?.lookup === lookup ? fetched.title : null;
}

async function fetchTitle(lookup: TitleLookup, signal: AbortSignal): Promise<string | null> {
  const { route } = lookup;
  // Must come before the general project case, which would otherwise give a task's notification
  // the project's title.
  if (route?.type === "project" && route.taskId) {
    const resolution = await resolveProjectIntelligenceWorkItem(
      route.projectId,
      route.taskId,
      signal,
    );
    return resolution.status === "found" ? trimmedOrNull(resolution.workItem.title) : null;
  }
  if (route?.type === "project" || route?.type === "project-settings") {
    return (await fetchServerProjectById(route.projectId, signal))?.title ?? null;
  }
  // Session and workspace routes also end up here and get null without a request, as they carry
  // neither a definition id nor a run.
  return readWorkflowTitle(lookup, signal);
}

async function readWorkflowTitle(
  { route, runId, rawLink }: TitleLookup,
  signal: AbortSignal,
): Promise<string | null> {
  let definitionId = definitionIdOf(route);
  if (!definitionId && (runId || rawLink)) {
    // Turns a run into its definition: run "r1" of definition "d7" resolves to the run's own page,
    // and parsing that path gives "d7", whose name becomes the title.
    const runRoute = await resolveNotificationRoute(
      { resourceKind: "workflow-run", resourceId: runId },
      rawLink,
    );
    definitionId = definitionIdOf(
      parseCanonicalRoutePath(canonicalAppPathFromDeepLink(runRoute) ?? ""),
    );
  }
  // Resolving the run takes no signal, so an abort during it is noticed only here, before the next
  // request.
  if (!definitionId || signal.aborted) return null;
  const definition = await readWorkflowDocument(
    requestPath`/vnext/workflow/definitions/${definitionId}`,
    signal,
  );
  return trimmedOrNull(definition.name);
}

function definitionIdOf(route: CanonicalRoute | null): string | undefined {
  return route?.type === "flow" ? route.definitionId : undefined;
}
