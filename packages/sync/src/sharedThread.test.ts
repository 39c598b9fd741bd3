/*
 * Checks that concurrent callers of shareThread draw on one common time budget. The clock is
 * mocked and moves 1 ms per piece, while a repeating setImmediate records when the event loop last
 * ran.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { shareThread } from "./sharedThread";

test("all work together leaves the event loop a turn every few milliseconds", async () => {
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => now);
  let lastTurn = 0;
  let longestBlock = 0;
  let timer = setImmediate(function turn() {
    lastTurn = now;
    timer = setImmediate(turn);
  });
  onTestFinished(() => {
    vi.restoreAllMocks();
    clearImmediate(timer);
  });
  async function work(): Promise<void> {
    for (let piece = 0; piece < 20; piece += 1) {
      await shareThread();
      now += 1;
      longestBlock = Math.max(longestBlock, now - lastTurn);
    }
  }
  await Promise.all(Array.from({ length: 50 }, work));
  // 50 workers times 20 pieces of 1 ms.
  expect(now).toBe(1000);
  expect(longestBlock).toBeLessThan(20);
});
