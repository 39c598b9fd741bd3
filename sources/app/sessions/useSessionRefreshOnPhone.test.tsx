/*
 * Mounts the hook as phone or as browser, with recorded refresh functions in place of the host's,
 * and drives it in three ways: by fake time, by app activity and by changes to the session in the
 * store. The counts of calls show which of these triggers a refresh.
 */
import { act, renderHook } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { createListeners } from "@zanvo/zoda/lib/store";
import { requestActionableNotificationRefresh } from "@zanvo/zoda/notifications/actionable/actionableSession";
import { type ClientTarget, clientTarget } from "@zanvo/zoda/platform/target";
import type { Session } from "@zanvo/zoda/records/session";
import { expect, onTestFinished, test, vi } from "vitest";
import { useSessionRefreshOnPhone } from "./useSessionRefreshOnPhone";

/**
 * Tests emit on this to move the app to the front (true) or to the back (false).
 */
const appActivity = createListeners<[boolean]>();

vi.mock("@zanvo/zoda/notifications/actionable/actionableSession", () => ({
  requestActionableNotificationRefresh: vi.fn(),
}));
// Vitest hoists this call above the constants, so `appActivity` may be used only inside a function
// that runs later.
vi.mock("@zanvo/zoda/platform/appState", () => ({
  isAppActive: () => true,
  onAppActiveChange: (listener: (isActive: boolean) => void) => appActivity.subscribe(listener),
}));
// The rest of the module stays real; `mount` sets what `clientTarget` returns.
vi.mock("@zanvo/zoda/platform/target", async (original) => ({
  ...(await original<object>()),
  clientTarget: vi.fn(),
}));

function mount(target: ClientTarget, openSessionId: string | null) {
  // This must come before the render, in which the hook reads the target.
  vi.mocked(clientTarget).mockReturnValue(target);
  const sessions = { refreshSessions: vi.fn(), refreshSession: vi.fn() };
  const machines = { refreshMachines: vi.fn() };
  const host = setTestHost({ sessions, machines });
  // Metadata is empty unless `fields` brings its own, so the session has no title by default.
  const updateSession = (fields: Partial<Session>) =>
    act(() => host.store.getSnapshot().applySessions([{ id: "s1", metadata: {}, ...fields }]));
  const hook = renderHook(() => useSessionRefreshOnPhone(openSessionId), {
    wrapper: ({ children }) => (
      <ZanvoZodaHostProvider host={host}>{children}</ZanvoZodaHostProvider>
    ),
  });
  return { ...hook, ...sessions, ...machines, updateSession };
}

test("the phone looks for news every 15 seconds, and when it comes to the front", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { refreshSessions, refreshMachines, unmount } = mount("phone", "s1");
  // Unlike the other two, this mock is shared by the whole file.
  const reads = [refreshSessions, refreshMachines, vi.mocked(requestActionableNotificationRefresh)];
  const expectReads = (count: number) =>
    expect(reads.map(({ mock }) => mock.calls.length)).toEqual([count, count, count]);
  // 30 seconds hold two rounds of 15. Going to the back adds none, and coming to the front adds
  // the third.
  vi.advanceTimersByTime(30_000);
  appActivity.emit(false);
  expectReads(2);
  appActivity.emit(true);
  expectReads(3);
  // Unmounting must stop both the listener and the timer, so the count stays at 3.
  unmount();
  appActivity.emit(true);
  vi.advanceTimersByTime(30_000);
  expectReads(3);
});

test("the phone refreshes the open session after each message until it has a title", () => {
  const { refreshSession, updateSession } = mount("phone", "s1");
  // Without a message there is nothing to refresh for, even though the title is missing.
  updateSession({});
  expect(refreshSession).not.toHaveBeenCalled();
  updateSession({ lastMessageAt: 1 });
  updateSession({ lastMessageAt: 2 });
  // The title arrives together with the third message, so only the first two caused a refresh.
  updateSession({ lastMessageAt: 3, metadata: { title: "Greeting" } });
  expect(refreshSession.mock.calls).toEqual([["s1"], ["s1"]]);
});

test("the browser leaves all refreshing to its live connection", () => {
  const { refreshSessions, refreshSession, updateSession } = mount("browser", "s1");
  // On the phone, both of these steps would cause a refresh.
  updateSession({ lastMessageAt: 1 });
  appActivity.emit(true);
  expect(refreshSessions).not.toHaveBeenCalled();
  expect(refreshSession).not.toHaveBeenCalled();
});
