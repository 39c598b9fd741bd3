/*
 * Checks the rules that turn a failed unlock into waits, retries and readable text. The two retry
 * runners are given a clock whose sleep only records the wait, so a case can compare the whole
 * list of waits without spending real time. The other cases pass raw errors or strings to the
 * formatting functions and compare what comes back.
 */
import { abortError } from "@zanvo/zoda/lib/abort";
import { describe, expect, test, vi } from "vitest";
import { isTimeoutLikeError } from "./agentErrors";
import {
  describeKeyOperationFailure,
  formatUnlockAttempts,
  KEY_OPERATION_UNLOCK_MESSAGE,
  readableUnlockFailure,
} from "./keyOperationFailure";
import { displayUnlockError } from "./localRuntimeFailure";
import { runWithDesktopCellStartupRetry, runWithLocalRuntimeStartupRetry } from "./startupRetries";

const STARTING = new Error("The local machine runtime is waking [daemon_starting]");

/**
 * Time here is the sum of the recorded waits, so it moves only when the code under test sleeps. An
 * attempt itself takes no time.
 */
function testClock() {
  const waits: number[] = [];
  return {
    waits,
    now: () => waits.reduce((sum, wait) => sum + wait, 0),
    sleep: async (milliseconds: number) => void waits.push(milliseconds),
  };
}

// A lower-case code at the end moves into parentheses before the full stop, and the code for a
// starting runtime is dropped. "[Crashed]" has a capital letter and stays as it is.
test.each([
  [
    "The local machine runtime crashed. [daemon_crashed] ",
    "The local machine runtime crashed (daemon_crashed).",
  ],
  [STARTING.message, "The local machine runtime is waking"],
  ["The local machine runtime crashed [Crashed]", "The local machine runtime crashed [Crashed]"],
  [null, null],
])("the unlock error %j is shown as %j", (text, shown) => {
  expect(displayUnlockError(text)).toBe(shown);
});

describe("while the local runtime starts", () => {
  test("the waits grow, the last is cut to the budget, and the time-out has its own text", async () => {
    const clock = testClock();
    const options = { ...clock, budgetMs: 17_500, delaysMs: [] };
    await expect(
      runWithLocalRuntimeStartupRetry(() => Promise.reject(STARTING), options),
    ).rejects.toThrow("not become ready after 18 seconds. [daemon_start_timeout]");
    // The first five waits add up to 16,000 ms, so 1,500 of the 17,500 ms are left for the sixth.
    // The message gives the 17.5 seconds as 18.
    expect(clock.waits).toEqual([1000, 2000, 3000, 5000, 5000, 1500]);
  });

  test("an abort counts as starting where the caller says so", async () => {
    const operation = vi.fn().mockRejectedValueOnce(abortError()).mockResolvedValue("open");
    const options = { ...testClock(), isStarting: isTimeoutLikeError };
    expect(await runWithLocalRuntimeStartupRetry(operation, options)).toBe("open");
  });

  test.each([
    [new Error("Incorrect PIN."), false],
    [new Error("The local machine runtime crashed. [daemon_crashed]"), false],
    [STARTING, true],
  ])("%s with cancelled = %s passes through at once", async (error, cancelled) => {
    const clock = testClock();
    const options = { ...clock, isCancelled: () => cancelled };
    // Identity matters here: a cancelled start must surface its own error, not the time-out text.
    await expect(
      runWithLocalRuntimeStartupRetry(() => Promise.reject(error), options),
    ).rejects.toBe(error);
    expect(clock.waits).toEqual([]);
  });
});

test.each([
  [true, true, [500, 500, 200]],
  [true, false, []],
  [false, true, []],
])("the desktop retry, enabled: %s, retryable: %s, waits %j", async (enabled, retryable, waits) => {
  const clock = testClock();
  const options = { ...clock, enabled, timeoutMs: 1200, isRetryable: () => retryable };
  await expect(
    runWithDesktopCellStartupRetry(() => Promise.reject(STARTING), options),
  ).rejects.toBe(STARTING);
  // 500 + 500 + 200 uses up the 1,200 ms. Unlike the local runtime's retry, this one then rejects
  // with the operation's own error.
  expect(clock.waits).toEqual(waits);
});

describe("a failed key operation", () => {
  test.each([
    ["Account key operation failed at import-key (DataError: bad)", "import-key", "DataError"],
    [new DOMException("", "InvalidAccessError"), "unknown", "InvalidAccessError"],
    [{ message: "the operation is not supported." }, "unknown", "NotSupportedError"],
    ["Unable to import the raw key", "unknown", "Error"],
  ])("%s is step %s, %s", (failure, step, name) => {
    expect(describeKeyOperationFailure(failure)).toEqual({ step, name });
  });

  // Near misses of the accepted sentences: extra words or a changed verb form must not count as a
  // key operation.
  test.each(["Unable to importing a key", "The operation is not supported here", undefined])(
    "%j is none",
    (failure) => expect(describeKeyOperationFailure(failure)).toBeNull(),
  );

  test("shows one fixed sentence and logs the browser's", () => {
    const log = vi.fn();
    const failure = new DOMException("Bad padding", "OperationError");
    expect(readableUnlockFailure(failure, log)).toBe(KEY_OPERATION_UNLOCK_MESSAGE);
    expect(log).toHaveBeenCalledWith(
      "[auth-v3] Unlock failed in a key operation.",
      "OperationError: Bad padding",
    );
  });

  test("leaves a trace without foreign characters", () => {
    // The semicolon separates attempts, so it is removed from a step. Nothing of "!" remains,
    // which leaves "unknown".
    expect(formatUnlockAttempts([{ step: "a;b", name: "!" }, "ok"])).toBe(
      "attempt1:ab:unknown;attempt2:ok",
    );
  });
});
