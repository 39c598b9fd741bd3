/*
 * Checks how asynchronous operations are shared or put in order. Shared operations give callers
 * with one key the same result while a run is pending, and keep nothing once it has ended. The
 * queues run their operations one after another, either all of them or those with the same key.
 * Counters, recorded order and a promise released by hand show what ran and when.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createKeyedQueue, createSerialQueue, createSharedOperations } from "./concurrency";

test("callers with the same key share a run; once it ends or is forgotten, a new one starts", async () => {
  const operations = createSharedOperations<string, number>();
  let calls = 0;
  // The result is the number of the run, so equal results mean a shared run.
  const operation = async (): Promise<number> => ++calls;

  const [first, second] = await Promise.all([
    operations.run("a", operation),
    operations.run("a", operation),
  ]);
  expect([first, second]).toEqual([1, 1]);
  expect(await operations.run("a", operation)).toBe(2);

  const running = operations.run("a", operation);
  // Forgetting does not cancel: the old run still yields 3, while the next call starts run 4.
  operations.forget("a");
  const renewed = operations.run("a", operation);
  expect(await running).toBe(3);
  // The forgotten run has ended by now, and its end must not remove the entry of its successor.
  expect(operations.pending("a")).toBe(renewed);
  expect(await renewed).toBe(4);
});

test("a failed shared run rejects for every caller and is not cached", async () => {
  const operations = createSharedOperations<string, number>();
  // Throws synchronously instead of returning a rejected promise; `run` must still turn that into
  // a rejection.
  const fail = (): never => {
    throw new Error("refused");
  };
  const waiting = [operations.run("a", fail), operations.run("a", async () => 1)];
  for (const result of waiting) await expect(result).rejects.toThrow("refused");
  expect(await operations.run("a", async () => 1)).toBe(1);
});

test("a serial queue keeps order and continues after a failure", async () => {
  const enqueue = createSerialQueue();
  const order: number[] = [];
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const slow = enqueue(async () => {
    await new Promise((resolve) => setTimeout(resolve, 1000));
    order.push(1);
  });
  const failing = enqueue(() => {
    order.push(2);
    throw new Error("second");
  });
  const last = enqueue(() => order.push(3));
  // The rejection is awaited before the timers advance, so it is already handled when it occurs.
  await Promise.all([expect(failing).rejects.toThrow("second"), vi.runAllTimersAsync()]);
  await Promise.all([slow, last]);
  expect(order).toEqual([1, 2, 3]);
});

test("a keyed queue blocks only operations with the same key", async () => {
  const enqueue = createKeyedQueue<string>();
  let release = (): void => undefined;
  const held = enqueue("a", () => new Promise<void>((resolve) => (release = resolve)));
  const sameKey = vi.fn();
  const waiting = enqueue("a", sameKey);
  // Finishes although "a" is still held.
  await enqueue("b", () => undefined);
  expect(sameKey).not.toHaveBeenCalled();
  // Works only once the held operation has started, because that is what replaces the empty
  // `release`.
  release();
  await Promise.all([held, waiting]);
  expect(sameKey).toHaveBeenCalledTimes(1);
});
