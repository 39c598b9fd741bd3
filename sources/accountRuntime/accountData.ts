/** Fills a host's store from the account bootstrap, and empties it again. */
import {
  clearServerProjectsCache,
  hydrateServerProjects,
  refreshServerProjects,
} from "@zanvo/zoda/hooks/useServerProject";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { createLog } from "@zanvo/zoda/lib/log";
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { enterAccountNotificationScope } from "@zanvo/zoda/notifications/delivery/accountNotifications";

export const log = createLog("Auth V3");

/** The project lists are process-wide: they belong to the host that began to load last. */
let projectsOwner: StandaloneZanvoZodaHost | null = null;

export function validateBootstrap(bootstrap: unknown, accountId: string): UnknownRecord {
  if (!isRecord(bootstrap)) throw new Error("Account bootstrap response is empty.");
  if (
    bootstrap.authSchema !== 3 ||
    bootstrap.accountId !== accountId ||
    !Array.isArray(bootstrap.projects)
  ) {
    throw new Error("The server returned an invalid or cross-account bootstrap.");
  }
  return bootstrap;
}

/** The host's `ui.accountSession` must be set already: without it the host refuses the bootstrap. */
export async function loadAccountData(
  host: StandaloneZanvoZodaHost,
  accountId: string,
  bootstrap: UnknownRecord,
): Promise<void> {
  host.clearAccountData();
  clearServerProjectsCache();
  projectsOwner = host;
  await host.hydrateAccountBootstrap(bootstrap, accountId);
  if (projectsOwner !== host)
    throw new Error("Account bootstrap was superseded before publication.");
  hydrateServerProjects(bootstrap.projects);
  host.store.getSnapshot().setDataReady(true);
  // Listing the sessions starts realtime events, possibly well before the app has mounted.
  enterAccountNotificationScope(host);
  refreshServerProjects().catch(warnOfFailure("background refreshProjects"));
  host.sessions.refreshSessions().catch(warnOfFailure("background refreshSessions"));
}

export function clearAccountData(host: StandaloneZanvoZodaHost): void {
  host.clearAccountData();
  if (projectsOwner !== host) return;
  projectsOwner = null;
  clearServerProjectsCache();
}

export function warnOfFailure(task: string): (error: unknown) => void {
  return (error) =>
    log.warn(`${task} failed: ${error instanceof Error ? error.message : "unknown error"}`);
}
