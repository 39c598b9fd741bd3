/*
 * Fakes the sizes that components read in tests, either of single elements or of the page.
 */
import { fireEvent } from "@testing-library/react";
import { onTestFinished, vi } from "vitest";

/** Makes every view that mounts during this test measure this width. */
export function measureViewsAs(width: number): void {
  const measure = vi
    .spyOn(Element.prototype, "getBoundingClientRect")
    .mockReturnValue(new DOMRect(0, 0, width, 0));
  onTestFinished(() => measure.mockRestore());
}

export function resizeWindow(width: number, height: number): void {
  // `configurable` lets a later call define the sizes again. They are set before the event, so
  // listeners read the new ones.
  Object.defineProperties(document.documentElement, {
    clientWidth: { value: width, configurable: true },
    clientHeight: { value: height, configurable: true },
  });
  fireEvent(window, new Event("resize"));
}
