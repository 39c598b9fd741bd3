/**
 * The app has two places: the session list and a session. A link to any other page, such as that of a
 * workflow's run, comes with a notification, so it opens the activity pane and leaves the rest alone.
 *
 * While a session starts, it has no address. Its screen then covers the place that the address names.
 */
import { createListeners, createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { openMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { router } from "@zanvo/zoda/platform/router";
import { parseCanonicalRoutePath, sessionRoutePath } from "@zanvo/zoda/zoda/appRoutes";
import { canonicalAppPathFromDeepLink } from "@zanvo/zoda/zoda/deepLinks";

const addressedSessionId = createStore(sessionIdOf(router.getSnapshot()));
const startingWorkspaceId = createStore<string | null>(null);
const screenOpenings = createListeners<[]>();

/** Calls back whenever a screen is opened, also if it is the one that was open already. */
export const onScreenOpened = screenOpenings.subscribe;

router.subscribe(showAddress);

function showAddress(): void {
  const path = router.getSnapshot();
  if (!isScreenPath(path)) {
    openMobileDrawerSheet();
    return;
  }
  startingWorkspaceId.set(null);
  addressedSessionId.set(sessionIdOf(path));
  screenOpenings.emit();
}

/** Null also for a session that is still starting. */
export function useOpenSessionId(): string | null {
  const id = useStore(addressedSessionId);
  return useStartingWorkspaceId() === null ? id : null;
}

/** The workspace of the open session while that is starting. */
export function useStartingWorkspaceId(): string | null {
  return useStore(startingWorkspaceId);
}

export function openPath(path: string): void {
  if (path === router.getSnapshot()) showAddress();
  else router.push(path);
}

export function openSession(sessionId: string): void {
  openPath(sessionRoutePath(sessionId));
}

export function openSessionList(): void {
  openPath("/");
}

export function openStartingSession(workspaceId: string): void {
  startingWorkspaceId.set(workspaceId);
  screenOpenings.emit();
}

/** Opens the session that has started in the workspace, unless the user has gone elsewhere meanwhile. */
export function openStartedSession(workspaceId: string, sessionId: string): void {
  if (startingWorkspaceId.getSnapshot() === workspaceId) openSession(sessionId);
}

/** Uncovers the place that the address names. Returns false if no session was starting there. */
export function leaveStartingSession(): boolean {
  const isOpen = startingWorkspaceId.getSnapshot() !== null;
  startingWorkspaceId.set(null);
  return isOpen;
}

/** For a session that is gone, so that "back" does not return to it. */
export function leaveSession(): void {
  router.replace("/");
}

/** The path of the session to which an allowed link leads. Null for every other link. */
export function sessionPathOf(link: unknown): string | null {
  const path = canonicalAppPathFromDeepLink(link);
  return path !== null && sessionIdOf(path) !== null ? path : null;
}

function isScreenPath(path: string): boolean {
  return path === "/" || sessionIdOf(path) !== null;
}

function sessionIdOf(path: string): string | null {
  const route = parseCanonicalRoutePath(path);
  return route && "sessionId" in route ? route.sessionId : null;
}
