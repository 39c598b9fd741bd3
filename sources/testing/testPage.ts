import { act } from "@testing-library/react";
import { vi } from "vitest";

/** Lets fake time go by for what is drawn. */
export function pass(milliseconds: number): void {
  act(() => {
    vi.advanceTimersByTime(milliseconds);
  });
}

/** The test page lays nothing out. After this, each element says that it is as high as `heightOf` has it. */
export function layOut(heightOf: (element: HTMLElement) => number): void {
  vi.stubGlobal(
    "ResizeObserver",
    class {
      constructor(private readonly report: (entries: { target: Element }[]) => void) {}
      observe(target: Element): void {
        queueMicrotask(() => this.report([{ target }]));
      }
      unobserve(): void {}
    },
  );
  vi.spyOn(HTMLElement.prototype, "offsetHeight", "get").mockImplementation(function (
    this: HTMLElement,
  ) {
    return heightOf(this);
  });
}
