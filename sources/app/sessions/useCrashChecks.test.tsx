import { renderHook } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { expect, onTestFinished, test, vi } from "vitest";
import { useCrashChecks } from "./useCrashChecks";

test("only running turns are looked at again", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const refreshSession = vi.fn();
  const host = setTestHost({ sessions: { refreshSession } });
  host.store.getSnapshot().applySessions([{ id: "idle" }, { id: "running", thinking: true }]);
  renderHook(useCrashChecks, {
    wrapper: ({ children }) => (
      <ZanvoZodaHostProvider host={host}>{children}</ZanvoZodaHostProvider>
    ),
  });
  vi.advanceTimersByTime(60_000);
  expect(refreshSession.mock.calls).toEqual([["running"]]);
});
