/*
 * Checks with a fake clock how long sendWithLimit waits for a response that never begins. Each
 * case must still be pending one millisecond before its limit and fail on it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sendWithLimit } from "./responseLimit";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// 600,000 characters add 60 s to the 30 s, and 2,000,000 would make 230 s but are capped at 120.
test.each<[string, number, number?]>([
  ["/v3/sessions/s1/messages", 30],
  ["/v3/sessions/s1/messages", 90, 600_000],
  ["/v3/sessions/s1/messages", 120, 2_000_000],
  // Read before a message is sent.
  ["/v1/sessions/s1", 30],
  ["/v1/agent-sessions/s1/permission/answer", 30],
  ["/v1/agent-sessions/s1/abort", 30],
  ["/v1/agent-sessions", 120],
  ["/v1/agent-sessions/s1/run", 120],
  ["/v3/sessions/s1/forks", Number.POSITIVE_INFINITY],
])(
  "a request for %s that nothing answers is given up after %d s",
  async (path, seconds, length = 0) => {
    const failed = vi.fn();
    const init = { method: "POST", body: "x".repeat(length) };
    sendWithLimit(() => new Promise(() => {}), path, init).catch(failed);
    // An infinite limit is watched for 600 s and must not have failed by then.
    await vi.advanceTimersByTimeAsync(Math.min(seconds, 600) * 1000 - 1);
    expect(failed).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(failed).toHaveBeenCalledTimes(seconds < 600 ? 1 : 0);
  },
);
