import { memoryLiveModules } from "@zanvo/zoda/platform/liveModules/index.memory";
import { memoryNotifications as phone } from "@zanvo/zoda/platform/notifications/index.memory";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterEach, expect, test, vi } from "vitest";
import { setAppActive } from "../../testing/appState";
import { openFreshAccount } from "../../testing/freshNotifications";
import { installLiveModules } from "../../testing/liveModules";
import { canUseRuntimeSettings } from "../runtimeSettings";
import { startDeviceHeartbeat } from "./deviceHeartbeat";
import {
  deviceIcon,
  installConnectedDevicesFixture,
  listDevices,
  renameDevice,
  revokeDevice,
} from "./devicesApi";
import { getZanvoLiveSummaryPushCapable, resetZanvoLiveSummaryPushCapable } from "./pushCapability";
import { registerNativePushTokenIfAvailable } from "./pushToken";

// Swaps in the app state that `setAppActive` controls, so a test can move the app between
// foreground and background.
vi.mock(
  "@zanvo/zoda/platform/appState",
  () => import("@zanvo/zoda/notifications/testing/appState"),
);

afterEach(() => {
  vi.useRealTimers();
});

test("the heartbeat starts with the real state, sends one at a time, and ends with its last starter", async () => {
  const sent: [string, boolean | undefined][] = [];
  const release = deferred<void>();
  const refreshMachines = vi.fn();
  await openFreshAccount({
    machines: { refreshMachines },
    async answer(_path, { body }) {
      const { state, ensureRuntime } = JSON.parse(String(body));
      sent.push([state, ensureRuntime]);
      // Holds the first heartbeat open, so that the state changes below arrive while it is being
      // sent.
      await release.promise;
      return Response.json({ ok: true, runtimeReady: true });
    },
  });
  // Has to precede the start of the loop, whose interval would otherwise run on real time.
  vi.useFakeTimers();
  setAppActive(false);
  const [stopFirst, stopSecond] = [startDeviceHeartbeat(), startDeviceHeartbeat()];
  // Both changes wait behind the open heartbeat and collapse into one. The latest state,
  // background, wins, but the refresh asked for by the foreground change is kept.
  setAppActive(true);
  setAppActive(false);
  stopFirst();
  // A repeated stop must not count twice, or it would end the loop that the second starter still
  // uses.
  stopFirst();
  release.resolve();
  await vi.waitFor(() => expect(refreshMachines).toHaveBeenCalledTimes(2));
  await vi.advanceTimersByTimeAsync(45_000);
  stopSecond();
  await vi.advanceTimersByTimeAsync(90_000);
  // These are the start, the collapsed pair and one tick. The tick asks for no runtime, so the
  // field is missing from its body and no third refresh follows. The 90 seconds after the last
  // stop add nothing.
  expect(sent).toEqual([
    ["background", true],
    ["background", true],
    ["background", undefined],
  ]);
  expect(refreshMachines).toHaveBeenCalledTimes(2);
});

test("a stopped heartbeat drops the one that was waiting", async () => {
  const answer = vi.fn(() => Response.json({}));
  await openFreshAccount({ answer });
  vi.useFakeTimers();
  const stop = startDeviceHeartbeat();
  // Queued behind the heartbeat sent at the start. The stop comes before its turn, so one request
  // is all the server sees.
  setAppActive(false);
  stop();
  await vi.advanceTimersByTimeAsync(45_000);
  expect(answer).toHaveBeenCalledOnce();
});

test("a push token is registered once, and again when it changes", async () => {
  const answer = vi.fn(() => Response.json({}));
  await openFreshAccount({ answer });
  // The repeated "first" matches the key already registered, so three calls make two requests.
  for (const token of ["first", "first", "second"]) {
    phone.pushToken = token;
    await registerNativePushTokenIfAvailable();
  }
  expect(answer).toHaveBeenCalledTimes(2);
});

test("overlapping registrations of a push token send one request", async () => {
  const answer = vi.fn(() => Response.json({}));
  await openFreshAccount({ answer });
  phone.pushToken = "token";
  await Promise.all([registerNativePushTokenIfAvailable(), registerNativePushTokenIfAvailable()]);
  expect(answer).toHaveBeenCalledTimes(1);
});

test("only a failed capability query is repeated", async () => {
  const getCapabilities = vi
    .fn()
    .mockRejectedValueOnce(new Error("busy"))
    .mockResolvedValue({ summaryPush: true });
  memoryLiveModules.notification = { ...installLiveModules().notification, getCapabilities };
  // The answer is cached for the whole module, and an earlier test may have filled it.
  resetZanvoLiveSummaryPushCapable();
  // The failed query reads as false and is not kept. The second call asks again and gets true, and
  // the third is served from the cache, hence two queries.
  for (const capable of [false, true, true])
    expect(await getZanvoLiveSummaryPushCapable()).toBe(capable);
  expect(getCapabilities).toHaveBeenCalledTimes(2);
});

test("an earlier fixture's uninstall leaves a later one in place", async () => {
  await openFreshAccount();
  const uninstallFirst = installConnectedDevicesFixture([]);
  const uninstallSecond = installConnectedDevicesFixture([
    { id: "a", label: "Edge on iPhone" },
    { id: "b", product: "web" },
    { id: "c" },
  ]);
  uninstallFirst();
  expect((await listDevices()).map(deviceIcon)).toEqual([
    "device-phone",
    "device-browser",
    "device-desktop",
  ]);
  uninstallSecond();
  // With the fixture gone, the list comes from a server request again, which yields no devices
  // here.
  expect(await listDevices()).toEqual([]);
});

// A host without either member is allowed. In the last row `runtimeSettings` outweighs the
// `targetRuntime` that would permit it.
test.each([
  [{}, true],
  [{ targetRuntime: {} }, false],
  [{ targetRuntime: { settingsCapabilities: { devices: true } } }, true],
  [
    {
      runtimeSettings: { capabilities: {} },
      targetRuntime: { settingsCapabilities: { devices: true } },
    },
    false,
  ],
])("a host with %j allows the heartbeat: %s", async (members, allowed) => {
  await openFreshAccount(members);
  expect(canUseRuntimeSettings("devices")).toBe(allowed);
});

test("a device's id stays one path segment when it is renamed or revoked", async () => {
  const answer = vi.fn(() => Response.json({}));
  await openFreshAccount({ answer });
  // The label goes out as typed, with its surrounding spaces.
  await renameDevice("a/b", " Desk ");
  await revokeDevice("a/b");
  expect(answer.mock.calls).toMatchObject([
    ["/v1/devices/a%2Fb", { method: "PATCH", body: '{"label":" Desk "}' }],
    ["/v1/devices/a%2Fb", { method: "DELETE" }],
  ]);
});
