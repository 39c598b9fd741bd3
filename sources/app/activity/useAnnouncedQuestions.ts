/*
 * Turns waiting items of the actionable notification center into account notifications, and
 * withdraws each one when its item no longer waits. A single effect does both on mount and on
 * changes of the center, with a map of announced ids that lives as long as the subscription.
 */
import { quietly } from "@zanvo/zoda/lib/quietly";
import {
  getActionableNotificationCenterSnapshot,
  subscribeActionableNotificationCenter,
} from "@zanvo/zoda/notifications/actionable/actionableCenter";
import { dismissZanvoNotification } from "@zanvo/zoda/notifications/delivery/notificationDelivery";
import { deliverAccountNotificationEvent } from "@zanvo/zoda/notifications/delivery/sessions/sessionNotificationEvents";
import { waitsForUser } from "@zanvo/zoda/notifications/screens/rowText";
import { useEffect } from "react";

/** A workflow's question only appears in the server's list. The user is told of it like of any request. */
export function useAnnouncedQuestions(): void {
  useEffect(() => {
    const announced = new Map<string, string>();
    const follow = (): void => {
      const waiting = getActionableNotificationCenterSnapshot().allItems.filter(waitsForUser);
      for (const [id, title] of announced) {
        if (waiting.some((item) => item.id === id)) continue;
        announced.delete(id);
        // The item may have left the list by now, so the title comes from the map, as it was first
        // announced.
        quietly(() => dismissZanvoNotification({ id, title }));
      }
      for (const { id, title, body, deepLink, state } of waiting) {
        // An id stays in the map while its item waits, so repeated changes do not deliver it
        // twice.
        if (state !== "unread" || announced.has(id)) continue;
        announced.set(id, title);
        const event = { id, title, body, deepLink: deepLink ?? undefined };
        quietly(() =>
          deliverAccountNotificationEvent({ ...event, category: "workflow.gateWaiting" }),
        );
      }
    };
    follow();
    return subscribeActionableNotificationCenter(follow);
  }, []);
}
