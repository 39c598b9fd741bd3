/*
 * Tests how actions from the live summary are carried out, against an in-memory phone that records
 * the links it was told to open. Most tests hand an action to `handleZanvoLiveAction` and compare
 * both its result and those links, since several outcomes share the result "opened". Approvals
 * come from a session that really waits for one, so that a matching receipt exists. The last tests
 * feed raw actions through the listener and check the wrapper around the native surfaces module.
 */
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
import { openZanvoLiveLink } from "./liveLinks";
import { cancelZanvoLive, resetZanvoLiveForTests } from "./livePublisher";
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

// The padded link has 2049 characters, one more than allowed. An Approve without a request id is
// ignored, while a complete one for which nothing was published ends at the drawer. A question of
// blanks and a NUL character normalizes to nothing, so only the Ask screen opens.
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

/**
 * Prepares the approval as publishing would, so the action carries the fingerprint that the
 * controller expects.
 */
async function offerApproval() {
  const { host, build, allowPermission } = await openWaitingSession();
  const { approval } = await zanvoLiveApprovalController.prepare(build(), host, () => true);
  const action: ZanvoLiveAction = {
    type: "approve",
    sessionId: "s1",
    requestId: "zoda:bash:1",
    fingerprint: approval?.fingerprint ?? "",
    at: Date.now(),
  };
  return { action, allowPermission };
}

test.each([
  ["the summary is cancelled", cancelZanvoLive],
  ["the listener stops", () => startZanvoLiveActionListener()()],
])("an Approve does nothing once %s", async (_name, withdraw) => {
  const { action, allowPermission } = await offerApproval();
  withdraw();
  expect(await handleZanvoLiveAction(action)).toBe("opened");
  expect(allowPermission).not.toHaveBeenCalled();
});

test("the approval screen is not opened in an account that was opened meanwhile", async () => {
  const { action, allowPermission } = await offerApproval();
  allowPermission.mockRejectedValue(new Error("offline"));
  // The account changes while the link is being built. Only `approvalLink` is replaced, so the
  // default `openLink` still asks the receipt and opens the drawer instead of the session.
  await handleZanvoLiveAction(action, {
    async approvalLink() {
      await openFreshAccount();
      return "zanvocode:///sessions/s1";
    },
  });
  expect(phone.openedLinks).toEqual([DRAWER]);
});

test("a link's guard is asked again before the fallback opens it", async () => {
  const fallback = vi.fn(async () => {});
  // True for the first check and false from then on, as if the account changed while the native
  // call was running.
  const guard = vi.fn(() => false).mockReturnValueOnce(true);
  await openZanvoLiveLink(
    "zanvocode:///sessions/s1",
    { native: async () => false, fallback },
    guard,
  );
  expect(fallback).toHaveBeenCalledExactlyOnceWith(DRAWER);
});

test("an Approve that fails leads to the request's approval screen", async () => {
  const { action, allowPermission } = await offerApproval();
  // The approval is current here, so the failed call leads to the request itself and not to the
  // plain drawer.
  allowPermission.mockRejectedValue(new Error("offline"));
  expect(await handleZanvoLiveAction(action)).toBe("opened");
  expect(phone.openedLinks).toEqual([
    "zanvocode:///sessions/s1/notifications/approval/requests/zoda%3Abash%3A1",
  ]);
});

test("an Ask that no handler takes waits for its own account only", async () => {
  // A handler that rejects does not take the question, which therefore stays pending.
  registerZanvoLiveQuickAsk(() => Promise.reject(new Error("no draft")));
  const ask = () => handleZanvoLiveAction({ type: "ask", text: " Why\0? " });
  expect(await ask()).toBe("asked");
  // Consuming removes the question, so the second call gets null. The NUL character and the outer
  // blanks are gone.
  expect([consumePendingZanvoLiveAsk(), consumePendingZanvoLiveAsk()]).toEqual(["Why?", null]);
  await ask();
  await openFreshAccount();
  expect(consumePendingZanvoLiveAsk()).toBeNull();
  // Without a host there is no account to keep the question for, so it is dropped and the result
  // is "opened".
  clearDefaultZanvoZodaHost();
  expect(await ask()).toBe("opened");
});

test("the listener skips malformed actions, and the rest once it is stopped", async () => {
  const stop = startZanvoLiveActionListener();
  // Stops the listener in the middle of the batch, so the final "open" must not run.
  const handler = vi.fn(() => {
    stop();
    return true;
  });
  registerZanvoLiveQuickAsk(handler);
  vi.useFakeTimers();
  // The unknown type is skipped. The numeric link is dropped but its action is kept, which
  // accounts for the one opened drawer.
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
  // The limit is 256 * 1024 = 262,144 characters, and exactly that many are still accepted.
  expect(await setLiveSurfacesSnapshot("1".repeat(262_144))).toBe(true);
  expect(await setLiveSurfacesSnapshot("1".repeat(262_145))).toBe(false);
  // This module lacks the other functions, so even its `true` does not count.
  memoryLiveModules.surfaces = { openAppLink: async () => true };
  expect(await openAppLink(DRAWER)).toBe(false);
  memoryLiveModules.surfaces = {
    setSnapshot: () => Promise.reject(new Error("gone")),
    getCapabilities: async () => ({ widgets: "yes", tile: true }),
  };
  expect(await setLiveSurfacesSnapshot("{}")).toBe(false);
  // Only a real `true` counts as a capability, so "yes" reads as false.
  expect(await getLiveSurfacesCapabilities()).toMatchObject({ widgets: false, tile: true });
});
