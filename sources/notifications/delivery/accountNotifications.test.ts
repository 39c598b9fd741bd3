/*
 * Attaches two accounts in turn and detaches the first one late. The notification recorded under
 * the second must survive, since detaching clears the scope only while it is still the current
 * one.
 */
import { expect, onTestFinished, test } from "vitest";
import { openFreshAccount } from "../testing/freshNotifications";
import { attachAccountNotifications } from "./accountNotifications";
import { getNotificationCenterSnapshot, recordNotification } from "./inAppNotifications";

test("detaching the previous account leaves the next account's notifications alone", async () => {
  const detachPrevious = attachAccountNotifications(await openFreshAccount());
  onTestFinished(attachAccountNotifications(await openFreshAccount()));
  recordNotification({ title: "Done", kind: "success" });
  detachPrevious();
  expect(getNotificationCenterSnapshot().history).toHaveLength(1);
});
