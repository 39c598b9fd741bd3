/*
 * Checks that `readBoundedBytes` releases its reader on each way out: the end of the stream, the
 * exceeded limit and the abort.
 */
import { expect, test } from "vitest";
import { readBoundedBytes } from "./responseBody";

test.each([
  ["whole", 3, undefined],
  ["up to its limit", 2, undefined],
  ["until an abort", 3, AbortSignal.abort()],
])("a body that is read %s is free for its next reader", async (_how, maximum, signal) => {
  const response = new Response("abc");
  // The aborted read rejects; only the lock matters here.
  await readBoundedBytes(response, maximum, { signal }).catch(() => undefined);
  expect(response.body?.locked).toBe(false);
});
