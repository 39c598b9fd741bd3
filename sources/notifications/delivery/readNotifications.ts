/** Takes notifications out of the system's shade once the user has read or removed them in the app. */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { firstString } from "@zanvo/zoda/lib/records";
import {
  getNotificationCenterSnapshot,
  type InAppNotification,
  isCurrentNotificationScope,
  subscribeNotificationCenter,
} from "./inAppNotifications";
import { dismissZanvoNotification } from "./notificationDelivery";
import { dismissSessionNotificationEvent } from "./sessions/sessionNotificationEvents";

/** Returns the function that stops it. */
export function withdrawReadNotifications(): () => void {
  let unread = unreadEntries();
  return subscribeNotificationCenter(() => {
    const before = unread;
    unread = unreadEntries();
    for (const [id, entry] of before) {
      // The shade of an account that has closed is emptied as a whole.
      if (!unread.has(id) && isCurrentNotificationScope(entry.scope))
        quietly(() => withdraw(entry));
    }
  });
}

function unreadEntries(): ReadonlyMap<string, InAppNotification> {
  const { history } = getNotificationCenterSnapshot();
  return new Map(history.filter(({ readAt }) => !readAt).map((entry) => [entry.id, entry]));
}

function withdraw({ id, title, category, data }: InAppNotification): Promise<void> {
  const sessionId = firstString(data?.sessionId);
  const requestId = firstString(data?.requestId);
  return sessionId
    ? dismissSessionNotificationEvent(sessionId, { id, title, category, requestId })
    : dismissZanvoNotification({ id, title });
}
