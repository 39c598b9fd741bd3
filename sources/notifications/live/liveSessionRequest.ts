/** Builds a session's ongoing notification and decides whether one may be shown. */
import { encodeBase64Url, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { LIVE_ATTENTION_CHANNEL, LIVE_RUNNING_CHANNEL } from "../delivery/native/nativeChannels";
import { LIVE_IDENTIFIER_PREFIX } from "../delivery/native/nativeIdentifiers";
import { isZanvoAppForeground } from "../delivery/nativeNotifications";
import {
  loadNotificationPolicy,
  type NotificationPolicy,
  notificationPolicyForOrigin,
  notificationTierPolicy,
} from "../delivery/notificationPolicy";
import {
  DEFAULT_NOTIFICATION_TITLE,
  type NotificationKind,
  type ZanvoNotificationRequest,
} from "../delivery/notificationRequest";
import type { NotificationTier } from "../delivery/notificationTiers";
import { cleanText, isLiveId } from "./liveText";

const MAX_PREVIEW_LENGTH = 160;
const CATEGORY = "session.live";

export type LiveSessionState = "running" | "awaiting" | "warning" | "error" | "idle";

const KINDS: Readonly<Record<LiveSessionState, NotificationKind>> = {
  running: "info",
  idle: "info",
  awaiting: "warning",
  warning: "warning",
  error: "error",
};

/**
 * Null for a session that cannot have an ongoing notification. On a desktop none can: the system
 * would announce each change of its text as news.
 */
export function liveSessionNotificationId(sessionId: string): string | null {
  // Trimming makes " s1 " and "s1" yield the same identifier, so both address one notification.
  const id = sessionId.trim();
  // The identifier depends on nothing but the session id. The progress form and the alert
  // therefore replace each other, and a restarted process can still withdraw a notification it no
  // longer tracks.
  return isLiveId(id) && clientTarget() !== "desktop"
    ? LIVE_IDENTIFIER_PREFIX + encodeBase64Url(encodeUtf8(id))
    : null;
}

/**
 * Both defaults are evaluated on each call, so a changed policy or a switch to the foreground
 * counts from the next update on.
 */
export function isLiveSessionNativeEligible({
  policy = loadNotificationPolicy(),
  tier,
  foreground = isZanvoAppForeground(),
}: {
  readonly policy?: NotificationPolicy;
  readonly tier?: NotificationTier;
  readonly foreground?: boolean;
} = {}): boolean {
  const agents = notificationPolicyForOrigin(policy, { kind: "agent" });
  if (!policy.liveActivity || !agents.enabled || agents.native === "never") return false;
  // A tier can only narrow the result: it must be enabled and allow native delivery. Without one,
  // as in the streaming updates, this check is skipped.
  const tierPolicy = tier && notificationTierPolicy(policy, tier);
  if (tierPolicy && !(tierPolicy.enabled && tierPolicy.native)) return false;
  // "never" has already returned above. "always" shows the notification even while the app is in
  // front; with any other setting the app must be in the background.
  return agents.native === "always" || !foreground;
}

/** Quiet while the agent runs; loud in every other state. */
export function buildLiveSessionNotificationRequest(input: {
  readonly sessionId: string;
  readonly state: LiveSessionState;
  readonly preview?: string | null;
  readonly deepLink?: string | null;
}): ZanvoNotificationRequest | null {
  // Callers must expect null here and then show nothing.
  const id = liveSessionNotificationId(input.sessionId);
  if (!id) return null;
  const { state } = input;
  const running = state === "running";
  // Trimmed like the identifier, so that the thread and the data name the same session as the
  // identifier does.
  const sessionId = input.sessionId.trim();
  // A blank link becomes an empty string, which is falsy, so the spreads below add neither a link
  // nor an "open" action.
  const deepLink = input.deepLink?.trim();
  const threadId = `zoda-session:${sessionId}`;
  const defaultBody = running ? "Agent is working" : "Session needs your attention";
  // `id` and `collapseId` must stay equal, because withdrawing a session's notification passes
  // that same pair. `sticky` holds in every state, so the notification has to be withdrawn
  // explicitly once the work ends.
  return {
    id,
    title: DEFAULT_NOTIFICATION_TITLE,
    body: cleanText(input.preview ?? "", defaultBody, MAX_PREVIEW_LENGTH),
    kind: KINDS[state],
    urgency: running ? "passive" : "timeSensitive",
    category: CATEGORY,
    collapseId: id,
    threadId,
    ...(deepLink && { deepLink, actions: [{ id: "open", title: "Open Zanvo", foreground: true }] }),
    data: {
      type: "live-session",
      sessionId,
      state,
      notificationId: id,
      ...(deepLink && { deepLink }),
    },
    native: {
      sticky: true,
      silent: running,
      requireInteraction: !running,
      collapseId: id,
      threadId,
      categoryId: CATEGORY,
      channel: running ? LIVE_RUNNING_CHANNEL : LIVE_ATTENTION_CHANNEL,
    },
  };
}
