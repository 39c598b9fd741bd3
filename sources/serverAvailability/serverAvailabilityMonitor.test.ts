/*
 * Runs the availability monitor against a fake `fetch` and a fake clock that starts at 0, so
 * `nextCheckAt` reads as milliseconds since the test began. A helper collects the published
 * snapshots and lets a test change the server's status between checks. The later tests cover the
 * parts around the monitor: the time limit of a probe, the focus handlers and the displayed
 * address.
 */
import { abortError, onAbort } from "@zanvo/zoda/lib/abort";
import { setControlRealtimeConnected } from "@zanvo/zoda/realtime/controlInvalidation";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  attachServerHeartbeatFocusHandlers,
  ServerAvailabilityMonitor,
  type ServerAvailabilityMonitorOptions,
  type ServerAvailabilitySnapshot,
} from "./serverAvailabilityMonitor";
import { displayServerAddress, probeServerAvailability } from "./serverHealth";

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
});
afterEach(() => {
  vi.useRealTimers();
  setControlRealtimeConnected(false);
});

function watch(options: Partial<ServerAvailabilityMonitorOptions> = {}) {
  const server = { status: 503 };
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response(null, { status: server.status }));
  const snapshots: ServerAvailabilitySnapshot[] = [];
  // The slashes at the end of this URL must not reach the request, as the first test checks.
  const monitor = new ServerAvailabilityMonitor({
    serverUrl: "http://a.test//",
    fetchImpl,
    onChange: (snapshot) => snapshots.push(snapshot),
    ...options,
  });
  return { monitor, server, fetchImpl, snapshots, phase: () => snapshots.at(-1)?.phase };
}

test("an outage is retried at a quarter of its age, and after two minutes only on the heartbeat", async () => {
  const { monitor, snapshots, fetchImpl } = watch();
  monitor.start();
  await vi.advanceTimersByTimeAsync(125_000);
  // Snapshots with `checking` set repeat the previous retry time, so they are left out.
  const retries = snapshots.flatMap(({ checking, nextCheckAt }) =>
    checking ? [] : [nextCheckAt ?? 0],
  );
  // The failures at 0 to 1500 ms have a quarter age below 500 and wait the minimum. At 2000 ms the
  // quarter is exactly 500, and at 2500 ms it is 625, which gives 3125.
  expect(retries.slice(0, 6)).toEqual([500, 1000, 1500, 2000, 2500, 3125]);
  // The last quick retry is planned before the outage is 120 s old and waits at most 3 s. After
  // that a whole heartbeat interval follows, so the next time is 240 s or later.
  expect(Math.max(...retries.filter((time) => time < 125_000))).toBeLessThanOrEqual(123_000);
  expect(retries.at(-1)).toBeGreaterThanOrEqual(240_000);
  expect(fetchImpl).toHaveBeenLastCalledWith(
    "http://a.test/v1/system/health",
    expect.objectContaining({ credentials: "omit", cache: "no-store" }),
  );
});

test("only a server that had answered before is announced as recovered", async () => {
  const { monitor, server, phase } = watch();
  const after = async (status: number) => {
    server.status = status;
    await monitor.checkNow();
    return phase();
  };
  monitor.start();
  await monitor.checkNow();
  // The elements are evaluated from left to right, each awaiting its check, so the array is the
  // history of phases. The first 200 is the server's first answer and is not a recovery.
  expect([phase(), await after(200), await after(503), await after(200)]).toEqual([
    "unavailable",
    "available",
    "unavailable",
    "recovered",
  ]);
  await vi.advanceTimersByTimeAsync(2400);
  expect(phase()).toBe("available");
  monitor.stop();
  expect(vi.getTimerCount()).toBe(0);
});

test("failures are forgiven for 90 seconds while the shell starts its own server", async () => {
  const { monitor, phase } = watch({ ownStartInProgress: async () => true });
  monitor.start();
  // Failures are retried every 500 ms. The one at exactly 90,000 ms is no longer below the limit
  // and counts.
  await vi.advanceTimersByTimeAsync(89_999);
  expect(phase()).toBe("checking");
  await vi.advanceTimersByTimeAsync(1);
  expect(phase()).toBe("unavailable");
});

test("a start-up report that fails, or comes after the first response, forgives nothing", async () => {
  const ownStartInProgress = vi.fn(async () => true).mockRejectedValueOnce(new Error("No shell."));
  const { monitor, server, phase } = watch({ ownStartInProgress });
  monitor.start();
  await monitor.checkNow();
  expect(phase()).toBe("unavailable");
  // The loop assigns each status to the fake server before its check. After the 200 the shell is
  // not asked again, although the mock would now report a start in progress.
  for (server.status of [200, 503]) await monitor.checkNow();
  expect(phase()).toBe("unavailable");
});

test("a second outage is retried quickly, and outlasts the notice of the first one's end", async () => {
  const { monitor, server, snapshots } = watch();
  server.status = 200;
  monitor.start();
  await monitor.checkNow();
  // Nothing is pending while the server is available, so the heartbeat at 120 s is the first to
  // notice. At 300 s the outage is past its quick retries.
  server.status = 503;
  await vi.advanceTimersByTimeAsync(300_000);
  for (server.status of [200, 503]) await monitor.checkNow();
  // The success reset the age of the outage, so the new one starts again at the 500 ms minimum.
  expect(snapshots.at(-1)?.nextCheckAt).toBe(300_500);
  snapshots.length = 0;
  await vi.advanceTimersByTimeAsync(5000);
  // The second failure cancelled the 2400 ms notice timer, which would otherwise have switched to
  // "available" within these 5 seconds.
  expect(new Set(snapshots.map(({ phase }) => phase))).toEqual(new Set(["unavailable"]));
});

test.each([
  [true, "available"],
  [false, "unavailable"],
])("with a realtime connection: %s, a failing health path ends on %s", async (isLive, expected) => {
  setControlRealtimeConnected(isLive);
  const { monitor, server, phase } = watch();
  server.status = 200;
  monitor.start();
  await monitor.checkNow();
  server.status = 503;
  // The heartbeat falls due at this moment. With a live connection it skips the probe, so the 503
  // is never seen.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(phase()).toBe(expected);
});

test("a probe that fails after the monitor has stopped is dropped", async () => {
  const { monitor, phase } = watch();
  monitor.start();
  monitor.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect([phase(), vi.getTimerCount()]).toEqual(["checking", 0]);
});

test("a late response for the old URL is dropped and leaves the new check in flight", async () => {
  const { monitor, fetchImpl, phase } = watch();
  const respond: ((response: Response) => void)[] = [];
  fetchImpl.mockImplementation(() => new Promise((resolve) => respond.push(resolve)));
  monitor.start();
  // This joins the check that `start` began, so only one request has gone out so far.
  const oldCheck = monitor.checkNow();
  monitor.setServerUrl("http://b.test");
  respond[0]?.(new Response());
  await oldCheck;
  // The new URL's check is still in flight, so this call joins it and the count stays at two
  // requests.
  void monitor.checkNow();
  expect([phase(), fetchImpl.mock.calls.length]).toEqual(["checking", 2]);
});

test("a probe that hangs counts as unavailable", async () => {
  // This `fetch` settles only when its signal aborts, so the probe can end only through its own
  // time limit.
  const hang: typeof fetch = (_url, init) =>
    new Promise((_resolve, reject) => onAbort(init?.signal, () => reject(abortError())));
  const probe = probeServerAvailability("http://a.test", hang);
  await vi.advanceTimersByTimeAsync(7500);
  expect(await probe).toBe(false);
});

test("returning to the window checks the server until the handlers are detached", () => {
  const monitor = { checkNow: vi.fn(async () => undefined) };
  const targets = {
    windowTarget: new EventTarget(),
    documentTarget: Object.assign(new EventTarget(), { visibilityState: "hidden" }),
  };
  const detach = attachServerHeartbeatFocusHandlers(monitor, targets);
  // The page is still hidden at this event, so the single expected check is that of the first
  // focus.
  targets.documentTarget.dispatchEvent(new Event("visibilitychange"));
  targets.windowTarget.dispatchEvent(new Event("focus"));
  detach();
  targets.windowTarget.dispatchEvent(new Event("focus"));
  expect(monitor.checkNow).toHaveBeenCalledOnce();
});

test.each([
  ["http://localhost/", "localhost"],
  ["http://[::1]:8080", "[::1]:8080"],
  [" 127.0.0.1:13040/ ", "127.0.0.1:13040"],
  ["localhost:13040", "localhost:13040"],
  ["ws://zanvo.example:99/x", "zanvo.example:99"],
])("%s is displayed as %s", (url, address) => {
  expect(displayServerAddress(url)).toBe(address);
});
