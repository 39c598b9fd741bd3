/*
 * Runs a handler set whose first handler fails, with `console.warn` replaced to capture the log.
 */
import { expect, test, vi } from "vitest";
import { createHandlerSet } from "./handlerSet";

test("a handler that throws is logged and does not stop the others", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const handlers = createHandlerSet<[value: number]>();
  const later = vi.fn();
  handlers.add(() => {
    throw new Error("broken");
  });
  handlers.add(later);
  handlers.call(1);
  expect(later).toHaveBeenCalledWith(1);
  // The log receives the error's message as a string, not the `Error` object.
  expect(warn).toHaveBeenCalledWith("[realtime] A handler threw.", "broken");
  warn.mockRestore();
});
