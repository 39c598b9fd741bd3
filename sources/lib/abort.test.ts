/*
 * Checks which error a cancelled or late wait ends with, and that finished waits and released
 * links stop listening. Most cases race a promise that never settles, or one that already has,
 * against a signal or a short timer, which leaves only one possible winner. Two tests replace
 * globals, the timers and `AbortController`, and put them back before their last assertion.
 */
import { expect, test, vi } from "vitest";
import {
  abortError,
  delay,
  isAbortError,
  linkAbort,
  onAbort,
  raceWithSignal,
  withTimeLimit,
} from "./abort";

/**
 * Can never win a race, so only the abort or the time limit can end the wait.
 */
const never = new Promise<never>(() => undefined);

test("an abort rejects with the signal's reason, or with an AbortError when the reason is not an Error", async () => {
  const reason = new Error("The person left.");
  await expect(raceWithSignal(never, AbortSignal.abort(reason))).rejects.toBe(reason);
  await expect(raceWithSignal(never, AbortSignal.abort("text"), "Stopped.")).rejects.toMatchObject({
    name: "AbortError",
    message: "Stopped.",
  });
  expect(isAbortError(abortError())).toBe(true);
  // The name decides, not the message: this error is still named "Error".
  expect(isAbortError(new Error("AbortError"))).toBe(false);
});

test("the listener is removed from the signal when the wait ends", async () => {
  const { signal } = new AbortController();
  const removed = vi.spyOn(signal, "removeEventListener");
  expect(await raceWithSignal(Promise.resolve(1), signal)).toBe(1);
  // The signal never aborts here, so `once` would not remove the listener; the `finally` block has
  // to.
  expect(removed).toHaveBeenCalledTimes(1);
});

test("a timeout rejects with the caller's error and does not affect a settled promise", async () => {
  await expect(withTimeLimit(never, 1, () => new Error("Too slow."))).rejects.toThrow("Too slow.");
  await expect(withTimeLimit(Promise.resolve(1), 1, () => new Error())).resolves.toBe(1);
});

test("a linked signal follows any of its sources until it is released", () => {
  const sources = [new AbortController(), new AbortController()];
  const followed = linkAbort(sources.map(({ signal }) => signal));
  sources[1]?.abort(new Error("second"));
  expect(followed.signal.reason).toEqual(new Error("second"));

  // Must precede `linkAbort`, so that its timer is a fake one that `runAllTimers` would fire if
  // `release` had left it running.
  vi.useFakeTimers();
  const reason = () => new Error("late");
  const released = linkAbort([sources[0]?.signal], { milliseconds: 1, reason });
  released.release();
  // This source has not aborted before, so a listener that was left behind would still react.
  sources[0]?.abort();
  vi.runAllTimers();
  vi.useRealTimers();
  expect(released.signal.aborted).toBe(false);
});

test("a timeout keeps its error on platforms whose signals have no reason", async () => {
  class PhoneAbortController {
    readonly signal = Object.assign(new EventTarget(), { aborted: false });
    abort(): void {
      this.signal.aborted = true;
      this.signal.dispatchEvent(new Event("abort"));
    }
  }
  // `linkAbort` looks up the global when called, so the stub is needed for that one call only.
  vi.stubGlobal("AbortController", PhoneAbortController);
  const late = new Error("The computer took too long.");
  const { signal } = linkAbort([], { milliseconds: 1, reason: () => late });
  vi.unstubAllGlobals();
  await expect(raceWithSignal(never, signal)).rejects.toBe(late);
});

test("an aborted delay ends at once", async () => {
  const controller = new AbortController();
  // Runs up to its wait before returning, so the listener is in place when the next line aborts.
  const waiting = delay(60_000, controller.signal);
  controller.abort();
  await expect(waiting).rejects.toMatchObject({ name: "AbortError" });
  const onAborted = vi.fn();
  onAbort(controller.signal, onAborted);
  expect(onAborted).toHaveBeenCalledTimes(1);
});
