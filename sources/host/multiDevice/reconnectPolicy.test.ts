/*
 * Checks the shortest and longest wait computed for a failure count, and the count from which the
 * circuit is open.
 */
import { expect, test } from "vitest";
import { computeReconnectDecision } from "./reconnectPolicy";

test.each([
  [0, 1000, 2000],
  [1, 1000, 2000],
  [2.9, 2000, 4000],
  [7, 64_000, 128_000],
  [8, 900_000, 900_000],
  [100, 900_000, 900_000],
])("attempt %d waits %i to %i ms", (attempt, shortest, longest) => {
  const circuitOpen = attempt >= 8;
  // Random values out of range are clamped: -1 counts as 0 and 1.5 as 1.
  expect(computeReconnectDecision(attempt, -1)).toEqual({ delayMs: shortest, circuitOpen });
  expect(computeReconnectDecision(attempt, 1.5)).toEqual({ delayMs: longest, circuitOpen });
});
