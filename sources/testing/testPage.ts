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

/** The form in which the page reports a colour such as "#123456". */
export function rgb(hex: string): string {
  const channels = [1, 3, 5].map((start) => Number.parseInt(hex.slice(start, start + 2), 16));
  return `rgb(${channels.join(", ")})`;
}
