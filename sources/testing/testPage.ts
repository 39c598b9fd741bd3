import { act } from "@testing-library/react";
import { vi } from "vitest";

/** Advances fake timers and flushes the resulting renders. */
export function pass(milliseconds: number): void {
  act(() => {
    vi.advanceTimersByTime(milliseconds);
  });
}

/** Fakes layout, which jsdom lacks: each element reports the height that `heightOf` returns. */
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
