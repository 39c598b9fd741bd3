import { act, waitFor } from "@testing-library/react";
import { vi } from "vitest";

/** Waits until a press on the control counts. Nobody can have aimed at one that has only just appeared. */
export async function aimAt(control: Element): Promise<void> {
  const waits = () =>
    control.getAttribute("aria-disabled") === "true" && !control.matches(":disabled");
  if (!waits()) return;
  if (vi.isFakeTimers()) act(() => void vi.advanceTimersByTime(500));
  else await waitFor(() => !waits() || Promise.reject(new Error("The control takes no press.")));
}
