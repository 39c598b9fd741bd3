import { act, renderHook } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { createListeners } from "@zanvo/zoda/lib/store";
import { type ClientTarget, clientTarget } from "@zanvo/zoda/platform/target";
import type { Session } from "@zanvo/zoda/records/session";
import { expect, onTestFinished, test, vi } from "vitest";
import { useSessionRefreshOnPhone } from "./useSessionRefreshOnPhone";

const appActivity = createListeners<[boolean]>();

vi.mock("@zanvo/zoda/platform/appState", () => ({
  isAppActive: () => true,
  onAppActiveChange: (listener: (isActive: boolean) => void) => appActivity.subscribe(listener),
}));
vi.mock("@zanvo/zoda/platform/target", async (original) => ({
  ...(await original<object>()),
  clientTarget: vi.fn(),
}));

function mount(target: ClientTarget, openSessionId: string | null) {
  vi.mocked(clientTarget).mockReturnValue(target);
  const sessions = { refreshSessions: vi.fn(), refreshSession: vi.fn() };
  const machines = { refreshMachines: vi.fn() };
  const host = setTestHost({ sessions, machines });
  const updateSession = (fields: Partial<Session>) =>
    act(() => host.store.getSnapshot().applySessions([{ id: "s1", metadata: {}, ...fields }]));
  const hook = renderHook((openId) => useSessionRefreshOnPhone(openId, openId === null), {
    initialProps: openSessionId,
    wrapper: ({ children }) => (
      <ZanvoZodaHostProvider host={host}>{children}</ZanvoZodaHostProvider>
    ),
  });
  return { ...hook, ...sessions, ...machines, updateSession };
}

test("the phone refreshes the list whenever it returns to it, but not when it opens a session", () => {
  const { refreshSessions, rerender } = mount("phone", null);
  expect(refreshSessions).toHaveBeenCalledTimes(1);
  rerender("s1");
  expect(refreshSessions).toHaveBeenCalledTimes(1);
  rerender(null);
  expect(refreshSessions).toHaveBeenCalledTimes(2);
});

test("the phone refreshes the list when the app comes to the front, until the account closes", () => {
  const { refreshSessions, unmount } = mount("phone", "s1");
  appActivity.emit(false);
  expect(refreshSessions).not.toHaveBeenCalled();
  appActivity.emit(true);
  expect(refreshSessions).toHaveBeenCalledTimes(1);
  unmount();
  appActivity.emit(true);
  expect(refreshSessions).toHaveBeenCalledTimes(1);
});

test("the phone refreshes the open session after each message until it has a title", () => {
  const { refreshSession, updateSession } = mount("phone", "s1");
  updateSession({});
  expect(refreshSession).not.toHaveBeenCalled();
  updateSession({ lastMessageAt: 1 });
  updateSession({ lastMessageAt: 2 });
  updateSession({ lastMessageAt: 3, metadata: { title: "Greeting" } });
  expect(refreshSession.mock.calls).toEqual([["s1"], ["s1"]]);
});

test("the phone keeps reading the open session and those at work, or the whole list if it shows", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { refreshSession, refreshSessions, refreshMachines, updateSession, rerender } = mount(
    "phone",
    "s2",
  );
  updateSession({ thinking: true });
  updateSession({ id: "s2" });
  updateSession({ id: "s3" });
  vi.advanceTimersByTime(30_000);
  expect(refreshSession.mock.calls).toEqual([["s1"], ["s2"], ["s1"], ["s2"]]);
  expect(refreshSessions).not.toHaveBeenCalled();
  expect(refreshMachines).toHaveBeenCalledTimes(2);
  rerender(null);
  vi.advanceTimersByTime(30_000);
  expect(refreshSessions).toHaveBeenCalledTimes(3);
  expect(refreshSession).toHaveBeenCalledTimes(4);
});

test("the browser leaves all refreshing to its live connection", () => {
  const { refreshSessions, refreshSession, rerender, updateSession } = mount("browser", null);
  rerender("s1");
  updateSession({ lastMessageAt: 1 });
  appActivity.emit(true);
  expect(refreshSessions).not.toHaveBeenCalled();
  expect(refreshSession).not.toHaveBeenCalled();
});
