/**
 * The app has two places: the session list and a session. A link to any other page, such as that of a
 * workflow's run, comes with a notification, so it opens the activity pane and leaves the rest alone.
 */
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { openMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { router } from "@zanvo/zoda/platform/router";
import { parseCanonicalRoutePath, sessionRoutePath } from "@zanvo/zoda/zoda/appRoutes";
import { canonicalAppPathFromDeepLink } from "@zanvo/zoda/zoda/deepLinks";

const openSessionId = createStore(sessionIdOf(router.getSnapshot()));
router.subscribe(() => {
  const path = router.getSnapshot();
  if (isScreenPath(path)) openSessionId.set(sessionIdOf(path));
  else openMobileDrawerSheet();
});

export function useOpenSessionId(): string | null {
  return useStore(openSessionId);
}

export function openSession(sessionId: string): void {
  router.push(sessionRoutePath(sessionId));
}

export function openSessionList(): void {
  router.push("/");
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

export function isScreenPath(path: string): boolean {
  return path === "/" || sessionIdOf(path) !== null;
}

function sessionIdOf(path: string): string | null {
  const route = parseCanonicalRoutePath(path);
  return route && "sessionId" in route ? (route.sessionId ?? null) : null;
}
