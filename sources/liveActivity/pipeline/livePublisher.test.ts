/*
 * Runs the publisher against fake phone modules and a fake clock, and checks what reaches the
 * widgets and the summary notification. The publisher keeps its state at module level, so the
 * setup resets it and installs fresh modules before each test. A helper publishes a snapshot after
 * a delay and waits for the delivery queue, and the tests then read what the fake phone recorded.
 */
import { buildZanvoLiveSnapshot } from "@zanvo/zoda/notifications/live/liveSnapshot";
import { isZanvoLiveSummaryActive } from "@zanvo/zoda/notifications/live/liveSummaryState";
import { setAppActive } from "@zanvo/zoda/notifications/testing/appState";
import { openFreshAccount } from "@zanvo/zoda/notifications/testing/freshNotifications";
import {
  type FakeLiveModules,
  installLiveModules,
} from "@zanvo/zoda/notifications/testing/liveModules";
import { isTunnelUp } from "@zanvo/zoda/realtime/tunnelState";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { zanvoLiveApprovalController } from "./liveApprovalController";
import { watchZanvoLiveConnection } from "./liveConnection";
import { configureZanvoLive } from "./liveDependencies";
import {
  cancelZanvoLive,
  eraseZanvoLive,
  flushZanvoLive,
  publishZanvoLiveSnapshot,
  reconcileZanvoLiveAtStartup,
  republishZanvoLive,
  resetZanvoLiveForTests,
} from "./livePublisher";
import { openWaitingSession } from "./testing/waitingSession";

vi.mock(
  "@zanvo/zoda/platform/appState",
  () => import("@zanvo/zoda/notifications/testing/appState"),
);

let phone: FakeLiveModules;
const shownIds = () => phone.summaries.map(({ tasks }) => tasks[0]?.id);

/**
 * Null publishes a snapshot without work. The flush waits for queued deliveries, not for a
 * snapshot that the throttle still holds back, so a throttled call returns with nothing new shown.
 */
async function publish(id: string | null, afterMs = 0): Promise<void> {
  await vi.advanceTimersByTimeAsync(afterMs);
  publishZanvoLiveSnapshot(
    buildZanvoLiveSnapshot({ now: Date.now(), sessions: id ? [{ id, thinking: true }] : [] }),
  );
  await flushZanvoLive();
}

beforeEach(async () => {
  await openFreshAccount();
  resetZanvoLiveForTests();
  phone = installLiveModules();
  setAppActive(false);
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

// "b" at 300 ms starts a timer for the remaining 900 ms. "c" at 1199 ms replaces it as the newest
// snapshot without moving the timer, which fires at 1200 ms. The later repeats have the same key
// and are dropped.
test("the newest snapshot goes out when the interval ends, and a repeat not at all", async () => {
  await publish("a");
  await publish("b", 300);
  await publish("c", 899);
  expect(shownIds()).toEqual(["a"]);
  await publish("c", 1);
  await publish("c", 5000);
  expect(shownIds()).toEqual(["a", "c"]);
});

// A snapshot without work skips the interval and stops the timer that was holding "b".
test("the end of work goes out at once and cancels the waiting snapshot", async () => {
  await publish("a");
  await publish("b", 50);
  await publish(null, 50);
  expect([phone.summary, isZanvoLiveSummaryActive()]).toEqual([null, false]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(shownIds()).toEqual(["a"]);
});

// The elapsed time is -3,600,000 ms here. Without the check for negative values, "b" would wait
// 3,601,200 ms.
test("a clock that was set back does not stall the summary", async () => {
  await publish("a");
  vi.setSystemTime(Date.now() - 3_600_000);
  await publish("b");
  expect(shownIds()).toEqual(["a", "b"]);
});

test("the widgets get a snapshot that the notification may not show, and a refused one is retried", async () => {
  setAppActive(true);
  await publish("a");
  expect([phone.surfaces.length, phone.summary]).toEqual([1, null]);
  setAppActive(false);
  // A refused show clears the remembered key. Otherwise the identical snapshot below would count
  // as a repeat and never be tried again.
  vi.spyOn(phone.notification, "show").mockResolvedValueOnce(false);
  await publish("a", 1200);
  expect(isZanvoLiveSummaryActive()).toBe(false);
  await publish("a", 1200);
  expect(isZanvoLiveSummaryActive()).toBe(true);
});

// "waiting" is still held by the timer when the account changes. When the timer fires, the owner
// no longer matches and the snapshot is dropped, so the republish finds nothing to send.
test("an earlier account's snapshot is neither delivered late nor published again", async () => {
  await publish("a");
  await publish("waiting", 100);
  await openFreshAccount();
  setAppActive(false);
  await vi.advanceTimersByTimeAsync(5000);
  republishZanvoLive();
  await flushZanvoLive();
  expect(phone.surfaces).toHaveLength(1);
});

test.each([
  ["cancel", cancelZanvoLive, 1],
  ["erase", eraseZanvoLive, 0],
])("%s withdraws the notification", async (_name, withdraw, widgetRows) => {
  // True while nothing has been published in this process, false afterwards, so a late startup
  // check cannot withdraw a live summary.
  expect(reconcileZanvoLiveAtStartup({ signedIn: false })).toBe(true);
  await publish("a");
  expect(reconcileZanvoLiveAtStartup({ signedIn: false })).toBe(false);
  withdraw();
  await flushZanvoLive();
  expect(phone.summary).toBeNull();
  expect(phone.surfaces.at(-1)?.tasks).toHaveLength(widgetRows);
});

// The number serves twice: it selects the moment of withdrawal, and it is the count of widget
// updates that still carry the approval. In the second case the widgets already have it, and the
// second look before the notification removes it.
test.each([
  ["before the delivery starts", 0],
  ["while the widgets are updated", 1],
])("an approval that is withdrawn %s is not offered any more", async (_name, onWidgets) => {
  const { host, build } = await openWaitingSession();
  setAppActive(false);
  const withdraw = zanvoLiveApprovalController.clear;
  const setSnapshot = vi.fn(async (_json: string) => withdraw());
  configureZanvoLive({ setSnapshot });
  const snapshot = await zanvoLiveApprovalController.prepare(build(), host, () => true);
  if (!onWidgets) withdraw();
  publishZanvoLiveSnapshot(snapshot);
  await flushZanvoLive();
  expect(setSnapshot.mock.calls.filter(([json]) => json.includes("zla2:"))).toHaveLength(onWidgets);
  expect(phone.summary).toMatchObject({ approval: null });
});

test("an account switch stops the delivery under way and the one queued behind it", async () => {
  const updated = deferred();
  const setSnapshot = vi.fn(() => updated.promise);
  configureZanvoLive({ setSnapshot });
  // This does not use the publish helper, because its flush would wait for the unresolved widget
  // update. The 1200 ms step lets "b" pass the throttle and queue behind "a".
  for (const id of ["a", "b"]) {
    publishZanvoLiveSnapshot(
      buildZanvoLiveSnapshot({ now: 0, sessions: [{ id, thinking: true }] }),
    );
    await vi.advanceTimersByTimeAsync(1200);
  }
  await openFreshAccount();
  setAppActive(false);
  updated.resolve();
  await flushZanvoLive();
  expect(setSnapshot).toHaveBeenCalledOnce();
  expect(phone.summaries).toEqual([]);
});

test("the summary goes when the computer is out of reach for a minute, and returns with it", async () => {
  onTestFinished(watchZanvoLiveConnection(republishZanvoLive));
  onTestFinished(() => isTunnelUp.set(true));
  const summaryAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    await flushZanvoLive();
    return phone.summary?.tasks[0]?.id;
  };
  await publish("a");
  isTunnelUp.set(false);
  expect(await summaryAfter(59_999)).toBe("a");
  expect(await summaryAfter(1)).toBeUndefined();
  // A republish alone cannot bring the summary back while the connection counts as lost. It goes
  // out 1200 ms later, which leaves 3800 ms before the tunnel returns, so the last step is not
  // throttled.
  republishZanvoLive();
  expect(await summaryAfter(5000)).toBeUndefined();
  isTunnelUp.set(true);
  expect(await summaryAfter(0)).toBe("a");
});
