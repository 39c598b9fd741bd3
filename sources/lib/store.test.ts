/*
 * Covers the store and the listener set beneath it: when a change notifies, what a throwing
 * listener does to the others, and how subscriptions end, even in the middle of an emit.
 */
import { expect, test, vi } from "vitest";
import { createListeners, createStore } from "./store";

test("listeners are notified once per change, and not for an identical value", () => {
  const store = createStore({ count: 1 });
  const listener = vi.fn();
  const unsubscribe = store.subscribe(listener);
  const before = store.getSnapshot();

  // Returning the current object is no change, so neither the listener nor the version moves.
  store.update((current) => current);
  expect(listener).not.toHaveBeenCalled();
  expect(store.getSnapshot()).toBe(before);

  store.set({ count: 2 });
  unsubscribe();
  store.set({ count: 3 });
  expect(listener).toHaveBeenCalledTimes(1);
  // The version counts both replacements, although the listener had left before the second.
  expect(store.version()).toBe(2);
});

test("a throwing listener does not stop the others, unless failures are rethrown", () => {
  const failure = new Error("listener");
  const fail = (): void => {
    throw failure;
  };
  const later = vi.fn();

  const quiet = createListeners();
  quiet.subscribe(fail);
  // Subscribed after the failing listener, so it is reached only if the emit goes on past the
  // error.
  quiet.subscribe(later);
  quiet.emit();
  expect(later).toHaveBeenCalledTimes(1);

  const loud = createListeners({ throwListenerFailures: true });
  loud.subscribe(fail);
  expect(() => loud.emit()).toThrow(failure);
});

test("one function subscribed twice stays subscribed when one subscription ends", () => {
  const listeners = createListeners<[string]>();
  const listener = vi.fn();
  const first = listeners.subscribe(listener);
  listeners.subscribe(listener);
  first();
  // Ending a subscription again has no effect. If removal went by function, this second call would
  // end the other subscription too.
  first();
  listeners.emit("news");
  expect(listener).toHaveBeenCalledTimes(1);
});

test("a listener removed during an emit is not called for it", () => {
  const listeners = createListeners();
  const second = vi.fn();
  // The first listener reads this variable when it is called, so it can end a subscription that is
  // made after its own.
  let endSecond = (): void => undefined;
  listeners.subscribe(() => endSecond());
  endSecond = listeners.subscribe(second);
  listeners.emit();
  expect(second).not.toHaveBeenCalled();
});

test("a listener that throws is logged without the URLs in its error", () => {
  // The log looks up the console method at each call, so a spy set after the module was loaded
  // still receives the warning.
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const store = createStore(0);
  store.subscribe(() => {
    throw new Error("No https://server.example/?token=1 today");
  });
  store.set(1);
  expect(warn).toHaveBeenCalledWith("[listeners] A listener threw.", "No [url redacted] today");
  warn.mockRestore();
});
