/*
 * Runs the hook on fake timers against a host with three sessions and checks which of them one
 * round of the interval reads again.
 */
import { renderHook } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { expect, onTestFinished, test, vi } from "vitest";
import { useCrashChecks } from "./useCrashChecks";

test("only open turns are looked at again", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const refreshSession = vi.fn();
  const host = setTestHost({ sessions: { refreshSession } });
  // Either flag alone makes a turn open; the session "idle" has neither.
  const running = { id: "running", thinking: true };
  const unanswered = { id: "unanswered", turnInFlight: true };
  host.store.getSnapshot().applySessions([{ id: "idle" }, running, unanswered]);
  renderHook(useCrashChecks, {
    wrapper: ({ children }) => (
      <ZanvoZodaHostProvider host={host}>{children}</ZanvoZodaHostProvider>
    ),
  });
  // Exactly one interval passes, so each open session is expected once.
  vi.advanceTimersByTime(60_000);
  expect(refreshSession.mock.calls).toEqual([["running"], ["unanswered"]]);
});
