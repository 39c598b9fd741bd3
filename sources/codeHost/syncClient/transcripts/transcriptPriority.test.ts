/*
 * Checks which requests count as secondary and how long they are held during first loads. Loads
 * live in module-wide sets, so each test is followed by a reset.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  beginForegroundTranscriptLoad,
  isSecondarySessionRequest,
  resetTranscriptPriority,
  waitForTranscriptPriority,
} from "./transcriptPriority";

afterEach(() => {
  resetTranscriptPriority();
  vi.useRealTimers();
});

// "/v1/workspaces-archive" fails because the name must be followed by a slash, a question mark or
// the end.
test.each([
  ["get", "/v1/workspaces?x=1", true],
  ["GET", "/v1/machines?online=1", true],
  ["POST", "/v1/machines/abc/list-directory", true],
  ["GET", "/v1/workspaces-archive", false],
  ["GET", "/v1/machines/abc", false],
  ["POST", "/v1/workspaces", false],
  ["GET", "v1/kv", false],
])("%s %s is secondary: %s", (method, path, expected) => {
  expect(isSecondarySessionRequest(path, method)).toBe(expected);
});

test("a secondary request waits for the last load, but no longer than its limit", async () => {
  vi.useFakeTimers();
  const [endFirst, endSecond] = [beginForegroundTranscriptLoad(), beginForegroundTranscriptLoad()];
  const sent: string[] = [];
  void waitForTranscriptPriority("/v1/kv").then(() => sent.push("patient"));
  void waitForTranscriptPriority("/v1/kv", "GET", 100).then(() => sent.push("impatient"));
  endFirst();
  // Ending the same load twice must not count as the end of the second.
  endFirst();
  await vi.advanceTimersByTimeAsync(100);
  expect(sent).toEqual(["impatient"]);
  endSecond();
  // Advancing by 0 lets the released promise's callbacks run.
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toEqual(["impatient", "patient"]);
});
