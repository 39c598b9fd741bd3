/*
 * Sends notifications through grant, policy, history, the in-memory phone and the toast, and
 * checks the returned result against what the center and the phone hold. Each test starts on a
 * fresh account, then sets the policy and whether the app is in front before it delivers, because
 * both are read during the delivery.
 */
import {
  DISABLED,
  granting,
  installedItem,
  stateWith,
} from "@zanvo/zoda/extensions/testing/extensionFixtures";
import { memoryNotifications as phone } from "@zanvo/zoda/platform/notifications/index.memory";
import { beforeEach, expect, test, vi } from "vitest";
import { setAppActive } from "../testing/appState";
import { openFreshAccount } from "../testing/freshNotifications";
import {
  getNotificationCenterSnapshot as center,
  removeNotificationFromHistory,
  setNotificationCenterScope,
} from "./inAppNotifications";
import { deliverZanvoNotification, type NotificationDeliveryOptions } from "./notificationDelivery";
import { saveNotificationPolicy } from "./notificationPolicy";
import type { ZanvoNotificationRequest } from "./notificationRequest";

// Vitest hoists this call above the imports, so the modules that load the app state get the
// testing module that the tests can switch.
vi.mock(
  "@zanvo/zoda/platform/appState",
  () => import("@zanvo/zoda/notifications/testing/appState"),
);

/**
 * The fixed id makes repeated calls within a test the same notification. Passing `id: undefined`
 * overrides it, and the delivery then generates one.
 */
const deliver = (
  request?: Partial<ZanvoNotificationRequest>,
  options?: Partial<NotificationDeliveryOptions>,
) =>
  deliverZanvoNotification(
    { id: "n", title: "Done", ...request },
    { origin: { kind: "agent" }, ...options },
  );

beforeEach(async () => {
  await openFreshAccount();
});

// With "always" in the background the toast is left out, as the native delivery already reached
// the user. The last row turns off only the tier's native switch, which leaves the toast and gives
// no reason.
test.each([
  [{ native: "always" }, true, ["native", "ide"], []],
  [{ native: "always" }, false, ["native"], []],
  [{ native: "auto" }, true, ["ide"], ["native delivery suppressed while Zanvo is foreground"]],
  [{}, false, ["native", "ide"], []],
  [{ native: "never", inApp: false }, false, [], ["native delivery disabled by policy"]],
  [{ native: "always", tiers: { finished: { native: false } } }, false, ["ide"], []],
])("policy %j, in front: %s", async (policy, foreground, delivered, skipped) => {
  saveNotificationPolicy(policy);
  setAppActive(foreground);
  expect(await deliver()).toEqual({ id: "n", delivered, skipped });
  // The entry is recorded before anything is presented, so the history holds it even when nothing
  // was delivered.
  expect(center().history).toHaveLength(1);
});

// These checks return before the recording step. A policy refusal fills `denied`, while a target
// that excludes this device is only a skip.
test.each<[object, Partial<ZanvoNotificationRequest>, object]>([
  [{ origins: { agent: { enabled: false } } }, {}, { denied: "notifications disabled by policy" }],
  [
    { tiers: { failed: { enabled: false } } },
    { category: "x.failed" },
    { denied: "notifications for failed disabled by policy" },
  ],
  [{}, { target: { os: ["ios"] } }, { skipped: ["target OS does not include this device"] }],
])("policy %j refuses %j without recording it", async (policy, request, result) => {
  saveNotificationPolicy(policy);
  expect(await deliver(request)).toMatchObject(result);
  expect(center().history).toEqual([]);
});

test.each([
  [granting("notifications.create"), undefined],
  [{}, "notifications.create was not granted for this extension"],
  [
    { ...granting("notifications.create"), ...DISABLED },
    "notifications.create was not granted for this extension",
  ],
])("an extension installed with %j", async (fields, denied) => {
  const extensionState = stateWith(installedItem("ext", fields));
  // Without an id, the prefix "ext:ext" is built from the origin's kind and its extension id. A
  // denied result carries such an id too.
  const result = await deliver(
    { id: undefined },
    { origin: { kind: "extension", extensionId: "ext" }, extensionState },
  );
  expect(result.id).toMatch(/^ext:ext:/);
  expect(result.denied).toBe(denied);
});

test("a blank title rejects", async () => {
  await expect(deliver({ title: " " })).rejects.toThrow("notification title is required");
});

// In the background, "always" plans no toast. The toast appears because the refused native call
// left the delivered list empty, so both reasons are listed in that order.
test("without the permission a toast stands in", async () => {
  saveNotificationPolicy({ native: "always" });
  setAppActive(false);
  phone.permission = "denied";
  expect(await deliver()).toMatchObject({
    delivered: ["ide"],
    skipped: ["phone notifications permission denied", "fell back to in-app notification"],
  });
});

// Critical urgency and a critical level together still give one reason. With normal urgency only
// the level is replaced.
test.each([["critical"], ["normal"]] as const)(
  "a critical interruption level is downgraded with urgency %s",
  async (urgency) => {
    setAppActive(false);
    const { skipped } = await deliver({ urgency, native: { interruptionLevel: "critical" } });
    expect(skipped).toEqual(["critical urgency downgraded by policy"]);
    expect(phone.presented).toMatchObject([{ interruptionLevel: "timeSensitive" }]);
  },
);

// The center refuses an id that was removed from its history, so the delivery looks for the toast
// in the center before it reports "ide".
test("a toast that the center refuses is not reported as delivered", async () => {
  await deliver();
  removeNotificationFromHistory("n");
  expect((await deliver()).delivered).toEqual([]);
});

// The first delivery reaches nobody and gives its id back, the second shows a toast and keeps the
// id, and the third is a repeat.
test("an execution update repeats only after it reached somebody", async () => {
  const update = { category: "execution.checkpoint" };
  saveNotificationPolicy({ inApp: false });
  await deliver(update);
  saveNotificationPolicy({});
  expect((await deliver(update)).delivered).toEqual(["ide"]);
  // A repeat is skipped, but `markRecordedRead` still marks the existing entry read, which brings
  // the unread count to zero.
  expect((await deliver(update, { markRecordedRead: true })).skipped).toEqual([
    "duplicate execution update",
  ]);
  expect(center().unreadCount).toBe(0);
});

test("a scope change during the native wait ends the delivery", async () => {
  setAppActive(false);
  // The call runs synchronously up to the native wait, so the scope set on the next line changes
  // while the delivery is pending.
  const delivery = deliver({}, { notificationScope: center().scope });
  setNotificationCenterScope({ accountId: "next" });
  expect(await delivery).toMatchObject({
    delivered: ["native"],
    skipped: ["notification runtime scope changed"],
  });
  expect(center().notifications).toEqual([]);
});

test("after a lock, the same account's execution updates enter the history again", async () => {
  const { scope } = center();
  // A record-only delivery keeps its claimed id. The second replay can record only because claimed
  // ids belong to one scope object, not to the account.
  const replay = () => deliver({ category: "execution.blocked" }, { recordOnly: true });
  await replay();
  setNotificationCenterScope(null);
  setNotificationCenterScope(scope);
  await replay();
  expect(center().history).toHaveLength(1);
});

test("a delivery for a scope that has ended reaches neither the shade nor the next account", async () => {
  setAppActive(false);
  const notificationScope = center().scope;
  const update = { category: "execution.blocked" };
  setNotificationCenterScope({ ...notificationScope, runtimeEpoch: 1 });
  // The stale scope is refused before the id is claimed, so the same update can still be delivered
  // afterwards.
  expect((await deliver(update, { notificationScope })).skipped).toEqual([
    "notification runtime scope changed",
  ]);
  expect(phone.presented).toEqual([]);
  expect((await deliver(update)).delivered).toEqual(["native", "ide"]);
});
