import { ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import { sessionNotificationRoutePath } from "@zanvo/zoda/zoda/appRoutes";

/** The link that opens a session at its pending approval or at its latest message. */
export function buildZodaSessionNotificationDeepLink(target: {
  readonly sessionId: string;
  readonly focus?: string;
  readonly requestId?: string;
  readonly workflowRunId?: string;
}): string {
  const focus = target.focus?.trim() === "approval" ? "approval" : "latest";
  return `${ZANVO_ZODA_SCHEME}://${sessionNotificationRoutePath({ ...target, focus })}`;
}

export function zanvoLiveSessionDeepLink(sessionId: string): string {
  return buildZodaSessionNotificationDeepLink({ sessionId });
}
