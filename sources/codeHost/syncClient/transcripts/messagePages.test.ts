/*
 * Drives `fetchMessagesAfter` with canned pages to check how it sizes the next page, where a
 * bounded read ends, which pages it refuses and when it gives up waiting.
 */
import { onAbort } from "@zanvo/zoda/lib/abort";
import { afterEach, expect, test, vi } from "vitest";
import { fetchMessagesAfter } from "./messagePages";

const row = (seq: number, c = "") => ({ id: `m${seq}`, seq, content: { t: "encrypted", c } });

/**
 * Each request takes the next response, whatever its path.
 */
function pages(...responses: unknown[]) {
  return { fetchJson: vi.fn(async (_path: string) => responses.shift()) };
}

afterEach(() => vi.useRealTimers());

// A row counts as its length plus 128. At 200 characters, 100 rows make 32,800, which would fit
// 3196 rows and is capped at 500. At 4000 they make 412,800, which gives 254. At 20,000 only 52
// would fit, so the minimum of 100 holds. A page of 99 rows is not full and leaves the limit
// alone.
test.each([
  { rows: 100, length: 200, limit: 500 },
  { rows: 100, length: 4000, limit: 254 },
  { rows: 100, length: 20_000, limit: 100 },
  { rows: 99, length: 200, limit: 100 },
])("$rows rows of $length characters are followed by limit $limit", async (page) => {
  const messages = Array.from({ length: page.rows }, (_, i) => row(i + 1, "c".repeat(page.length)));
  const requests = pages({ messages, hasMore: true }, { messages: [], hasMore: false });
  expect(await fetchMessagesAfter(requests, "a/b", 0)).toHaveLength(page.rows);
  expect(requests.fetchJson.mock.lastCall?.[0]).toBe(
    `/v3/sessions/a%2Fb/messages?after_seq=${page.rows}&limit=${page.limit}`,
  );
});

// Seq 12 is the first to reach 10, so it is included and 13 is not.
test("a bounded read ends at the first row that reaches the bound", async () => {
  const requests = pages({ messages: [8, 9, 12, 13].map((seq) => row(seq)), hasMore: true });
  expect((await fetchMessagesAfter(requests, "s", 7, 10)).map(({ seq }) => seq)).toEqual([
    8, 9, 12,
  ]);
});

// Seq 5 is not above the cursor, and 2 ** 53 is no safe integer.
test.each([
  [{ messages: [] }, "expected messages and hasMore."],
  [{ messages: [], hasMore: true }, "hasMore without a message page."],
  [{ messages: [row(5)], hasMore: false }, "message sequence did not advance."],
  [{ messages: [row(2 ** 53)], hasMore: false }, "message sequence did not advance."],
])("the page %j is refused", async (page, message) => {
  await expect(fetchMessagesAfter(pages(page), "s", 5)).rejects.toThrow(message);
});

test("every field of a row is kept", async () => {
  const sent = { ...row(1), localId: "l", createdAt: 5, sender: "a" };
  const message = { ...sent, content: { ...sent.content, keyId: 2 } };
  expect(await fetchMessagesAfter(pages({ messages: [message], hasMore: false }), "s", 0)).toEqual([
    message,
  ]);
});

test.each([
  { request: "goes on", isHeeding: false },
  { request: "fails on the abort", isHeeding: true },
])("a page that never comes fails after 15 seconds if its request $request", async (how) => {
  vi.useFakeTimers();
  const fetchJson = (_path: string, init?: RequestInit) =>
    new Promise((_resolve, reject) => how.isHeeding && onAbort(init?.signal, reject));
  const read = fetchMessagesAfter({ fetchJson }, "s", 0);
  // The rejection is awaited before the clock moves, so it has a handler when it occurs.
  await Promise.all([
    expect(read).rejects.toThrow("Zanvo backend did not respond."),
    vi.advanceTimersByTimeAsync(15_000),
  ]);
});
