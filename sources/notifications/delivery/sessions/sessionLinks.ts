import { ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import { sessionNotificationRoutePath } from "@zanvo/zoda/zoda/appRoutes";
import { isAllowlistedDeepLink } from "../../actionable/contract/deepLinks";

export interface SessionLinkTarget {
  readonly sessionId: string;
  readonly focus?: string;
  readonly requestId?: string;
  readonly workflowRunId?: string;
}

/** The link that opens a session at its pending approval or at its latest message. */
export function buildZodaSessionNotificationDeepLink({
  sessionId,
  focus,
  requestId,
  workflowRunId,
}: SessionLinkTarget): string {
  const path = sessionNotificationRoutePath({
    sessionId,
    focus: focus?.trim() === "approval" ? "approval" : "latest",
    ...(isAllowedInLink({ requestId }) && { requestId }),
    ...(isAllowedInLink({ workflowRunId }) && { workflowRunId }),
  });
  return `${ZANVO_ZODA_SCHEME}://${path}`;
}

/**
 * False for an id that holds a path such as "app/[id]/page.tsx". A link with it would be refused, while the
 * session also opens at its request without it.
 */
function isAllowedInLink(id: Omit<SessionLinkTarget, "sessionId">): boolean {
  try {
    const path = sessionNotificationRoutePath({ sessionId: "sess_any", ...id, focus: "latest" });
    return isAllowlistedDeepLink(path);
  } catch {
    return false;
  }
}

export function zanvoLiveSessionDeepLink(sessionId: string): string {
  return buildZodaSessionNotificationDeepLink({ sessionId });
}
