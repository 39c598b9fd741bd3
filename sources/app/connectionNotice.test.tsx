import { act, render } from "@testing-library/react";
import { setControlRealtimeConnected } from "@zanvo/zoda/realtime/controlInvalidation";
import { expect, onTestFinished, test, vi } from "vitest";
import { ConnectionNotice } from "./connectionNotice";

test("a hub that cannot be reached from the start is announced until it connects", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { container } = render(<ConnectionNotice />);
  act(() => vi.advanceTimersByTime(5000));
  expect(container.textContent).toBe("");
  act(() => vi.advanceTimersByTime(5000));
  expect(container.textContent).toContain("What you see may be out of date.");
  act(() => setControlRealtimeConnected(true));
  expect(container.textContent).toBe("");
});
