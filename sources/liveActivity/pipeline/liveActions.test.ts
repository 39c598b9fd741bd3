import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { openFreshAccount } from "@zanvo/zoda/notifications/testing/freshNotifications";
import {
  type FakeLiveModules,
  installLiveModules,
} from "@zanvo/zoda/notifications/testing/liveModules";
import { memoryLiveModules } from "@zanvo/zoda/platform/liveModules/index.memory";
import { beforeEach, expect, test, vi } from "vitest";
import {
  handleZanvoLiveAction,
  startZanvoLiveActionListener,
  type ZanvoLiveAction,
} from "./liveActions";
import { zanvoLiveApprovalController } from "./liveApprovalController";
import { resetZanvoLiveForTests } from "./livePublisher";
import { consumePendingZanvoLiveAsk, registerZanvoLiveQuickAsk } from "./liveQuickAsk";
import { getLiveSurfacesCapabilities, openAppLink, setLiveSurfacesSnapshot } from "./liveSurfaces";
import { openWaitingSession } from "./testing/waitingSession";

const DRAWER = "zanvocode://drawer";
const ASK = "zanvocode://drawer?ask=1";
let phone: FakeLiveModules;

beforeEach(async () => {
  await openFreshAccount();
  resetZanvoLiveForTests();
  phone = installLiveModules();
});

test.each<[ZanvoLiveAction, string, string[]]>([
  [{ type: "open", link: "ZANVOCODE://sessions/a" }, "opened", ["ZANVOCODE://sessions/a"]],
  [{ type: "open", link: "https://evil.example" }, "opened", [DRAWER]],
  [{ type: "open", link: "zanvocode://".padEnd(2049, "a") }, "opened", [DRAWER]],
  [{ type: "approve", sessionId: "s1" }, "ignored", []],
  [
    { type: "approve", sessionId: "s1", requestId: "r", fingerprint: "zla2:x", at: Date.now() },
    "opened",
    [DRAWER],
  ],
  [{ type: "ask", text: " \0 " }, "opened", [ASK]],
])("action %#", async (action, result, links) => {
  expect(await handleZanvoLiveAction(action)).toBe(result);
  expect(phone.openedLinks).toEqual(links);
});

test("an Approve that fails leads to the request's approval screen", async () => {
  const { host, build, allowPermission } = await openWaitingSession();
  const { approval } = await zanvoLiveApprovalController.prepare(build(), host, () => true);
  allowPermission.mockRejectedValue(new Error("offline"));
  const action = {
    sessionId: "s1",
    requestId: "zoda:bash:1",
    fingerprint: approval?.fingerprint ?? "",
    at: Date.now(),
  };
  expect(await handleZanvoLiveAction({ type: "approve", ...action })).toBe("opened");
  expect(phone.openedLinks).toEqual([
    "zanvocode:///sessions/s1/notifications/approval/requests/zoda%3Abash%3A1",
  ]);
});

test("an Ask that no handler takes waits for its own account only", async () => {
  registerZanvoLiveQuickAsk(() => Promise.reject(new Error("no draft")));
  const ask = () => handleZanvoLiveAction({ type: "ask", text: " Why\0? " });
  expect(await ask()).toBe("asked");
  expect([consumePendingZanvoLiveAsk(), consumePendingZanvoLiveAsk()]).toEqual(["Why?", null]);
  await ask();
  await openFreshAccount();
  expect(consumePendingZanvoLiveAsk()).toBeNull();
  clearDefaultZanvoZodaHost();
  expect(await ask()).toBe("opened");
});

test("the listener skips malformed actions, and the rest once it is stopped", async () => {
  const stop = startZanvoLiveActionListener();
  const handler = vi.fn(() => {
    stop();
    return true;
  });
  registerZanvoLiveQuickAsk(handler);
  vi.useFakeTimers();
  phone.press(
    { type: "reboot" },
    { type: "open", link: 7 },
    { type: "ask", text: "first" },
    { type: "open" },
  );
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect(handler).toHaveBeenCalledOnce();
  expect(phone.openedLinks).toEqual([DRAWER]);
});

test("the surfaces wrapper trusts only exact results of a complete module", async () => {
  expect(await setLiveSurfacesSnapshot("1".repeat(262_144))).toBe(true);
  expect(await setLiveSurfacesSnapshot("1".repeat(262_145))).toBe(false);
  memoryLiveModules.surfaces = { openAppLink: async () => true };
  expect(await openAppLink(DRAWER)).toBe(false);
  memoryLiveModules.surfaces = {
    setSnapshot: () => Promise.reject(new Error("gone")),
    getCapabilities: async () => ({ widgets: "yes", tile: true }),
  };
  expect(await setLiveSurfacesSnapshot("{}")).toBe(false);
  expect(await getLiveSurfacesCapabilities()).toMatchObject({ widgets: false, tile: true });
});
