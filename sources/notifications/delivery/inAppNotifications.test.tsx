/*
 * Drives the notification center through its exported functions and checks the snapshots: which
 * toasts and entries survive the limits, what the markers hold back, and what a change of scope
 * clears. The center is module state that the tests share, so each one starts in a fresh account.
 */
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { openFreshAccount } from "../testing/freshNotifications";
import { loadHistoryMarkers } from "./historyMarkers";
import {
  clearNotificationHistory,
  getNotificationCenterScope,
  type InAppNotificationInput,
  markAllNotificationsRead,
  markNotificationRead,
  pushInAppNotification,
  recordNotification,
  removeNotificationFromHistory,
  setNotificationCenterScope,
  getNotificationCenterSnapshot as snapshot,
  subscribeNotificationCenter,
} from "./inAppNotifications";

const item = (id: string, fields?: Partial<InAppNotificationInput>): InAppNotificationInput => ({
  id,
  title: id,
  kind: "info",
  ...fields,
});
const historyIds = () => snapshot().history.map(({ id }) => id);

beforeEach(async () => {
  await openFreshAccount();
});

test("toasts and read entries are capped, unread entries are not", () => {
  // 101 read entries exceed the limit of 100 by one, and `read-1` goes because its `readAt` is the
  // smallest. The 120 unread ones then push out nothing.
  for (let n = 1; n <= 101; n += 1) recordNotification(item(`read-${n}`, { readAt: n }));
  for (let n = 1; n <= 120; n += 1) pushInAppNotification(item(`new-${n}`));
  expect(snapshot().notifications.map(({ id }) => id)).toEqual(
    [116, 117, 118, 119, 120].map((n) => `new-${n}`),
  );
  expect(historyIds()[0]).toBe("read-2");
  expect(snapshot().unreadCount).toBe(120);
});

test("good news pushes out no toast that waits for the user", () => {
  const shown = () => snapshot().notifications.map(({ id }) => id);
  pushInAppNotification(item("request", { category: "session.awaitingApproval" }));
  // `new-5` makes the sixth toast. The request is older but does not fade by itself, so `new-1`
  // goes instead.
  for (let n = 1; n <= 5; n += 1) pushInAppNotification(item(`new-${n}`));
  expect(shown()).toEqual(["request", "new-2", "new-3", "new-4", "new-5"]);
  for (let n = 1; n <= 5; n += 1) pushInAppNotification(item(`failure-${n}`, { kind: "error" }));
  // The first four failures replace `new-2` to `new-5`. At the fifth, no toast is left that fades,
  // so the oldest one, the request, goes.
  expect(shown()).toEqual([1, 2, 3, 4, 5].map((n) => `failure-${n}`));
});

test("what the user read or removed is remembered for that account only", () => {
  const first = getNotificationCenterScope();
  const recordAll = () => ["cleared", "read", "removed"].map((id) => recordNotification(item(id)));
  recordAll();
  markNotificationRead("read", { remember: true });
  removeNotificationFromHistory("removed");
  clearNotificationHistory();

  setNotificationCenterScope({ accountId: "other" });
  // This item and the next carry the first account's scope and are refused, so the count of 3
  // comes from `recordAll` alone.
  recordNotification(item("late", { scope: first }));
  pushInAppNotification(item("late toast", { scope: first }));
  recordAll();
  expect(snapshot().unreadCount).toBe(3);

  setNotificationCenterScope(first);
  recordAll();
  // `removed` is refused by its marker, `read` arrives already read, and `cleared` has no marker,
  // which leaves one unread.
  expect(historyIds()).toEqual(["cleared", "read"]);
  expect(snapshot().unreadCount).toBe(1);
  pushInAppNotification(item("removed"), { ignoreHistoryMarkers: true });
  expect(historyIds()).toContain("removed");
});

test.each([
  ["execution.checkpoint", 1, 0],
  ["session.completed", 2, 1],
])("recording %s again", (category, createdAt, unreadCount) => {
  recordNotification(item("a", { category, createdAt: 1 }));
  // Without `remember` no marker is set, so the read state can survive only through the earlier
  // entry.
  markNotificationRead("a");
  recordNotification(item("a", { category, createdAt: 2 }));
  expect(snapshot()).toMatchObject({ history: [{ createdAt }], unreadCount });
});

test("a throwing listener stops nothing, and a no-op keeps the snapshot", () => {
  onTestFinished(
    subscribeNotificationCenter(() => {
      throw new Error("listener");
    }),
  );
  recordNotification(item("a"));
  markAllNotificationsRead();
  const before = snapshot();
  // Nothing is unread and the next id is unknown, so both calls return before they touch the
  // store.
  markAllNotificationsRead();
  removeNotificationFromHistory("unknown");
  expect(snapshot()).toBe(before);
});

test("the oldest marker goes when there are too many", () => {
  // `n0` to `n2048` are one more than the 2048 markers that are kept.
  loadHistoryMarkers("busy").markRead(
    Array.from({ length: 2049 }, (_, n) => `n${n}`),
    5,
  );
  const reloaded = loadHistoryMarkers("busy");
  expect([reloaded.readAt("n0"), reloaded.readAt("n1")]).toEqual([undefined, 5]);
});

test.each([{ accountId: "other" }, { runtimeEpoch: 1 }])(
  "a change to %j empties the center",
  (change) => {
    pushInAppNotification(item("a"));
    setNotificationCenterScope({ ...getNotificationCenterScope(), ...change });
    expect(snapshot()).toMatchObject({ notifications: [], history: [], unreadCount: 0 });
  },
);
