/*
 * Checks when the connection notice appears and goes away, on a phone by the state of its tunnel
 * and in a browser by that of the hub. Fake timers are installed before rendering, so the tests
 * can step through the delay before a notice shows.
 */
import { act, render } from "@testing-library/react";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { setControlRealtimeConnected } from "@zanvo/zoda/realtime/controlInvalidation";
import { isTunnelUp } from "@zanvo/zoda/realtime/tunnelState";
import { expect, onTestFinished, test, vi } from "vitest";
import { ConnectionNotice } from "./connectionNotice";

vi.mock("@zanvo/zoda/platform/target", async (original) => ({
  ...(await original<object>()),
  clientTarget: vi.fn(() => "browser"),
}));

test("the phone's notice follows its tunnel", () => {
  vi.mocked(clientTarget).mockReturnValue("phone");
  // Registered at once, so that the next test gets its browser back even if this one fails.
  onTestFinished(() => void vi.mocked(clientTarget).mockReturnValue("browser"));
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { container } = render(<ConnectionNotice />);
  // No hub connection has been reported here either, so a silent minute shows that the phone goes
  // by its tunnel alone.
  act(() => vi.advanceTimersByTime(60_000));
  expect(container.textContent).toBe("");
  act(() => isTunnelUp.set(false));
  act(() => vi.advanceTimersByTime(10_000));
  expect(container.textContent).toContain("Reconnecting…");
  act(() => isTunnelUp.set(true));
  expect(container.textContent).toBe("");
});

test("a hub that cannot be reached from the start is announced until it connects", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { container } = render(<ConnectionNotice />);
  // Silent after 5 seconds and announced after 10, so the delay may lie anywhere between the two.
  act(() => vi.advanceTimersByTime(5000));
  expect(container.textContent).toBe("");
  act(() => vi.advanceTimersByTime(5000));
  expect(container.textContent).toContain("What you see may be out of date.");
  act(() => setControlRealtimeConnected(true));
  expect(container.textContent).toBe("");
});
