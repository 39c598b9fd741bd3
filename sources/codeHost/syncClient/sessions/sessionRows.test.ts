/*
 * Checks how server rows are read before and after decryption: malformed optional fields fall back
 * to defaults, while a missing id, a malformed message list or the wrong session throws.
 */
import { expect, test } from "vitest";
import { normalizeSession, toRequestedSessionWire, toSessionWire } from "./sessionRows";

const CREATED = Date.UTC(2026, 0, 2);

// `toMatchObject` compares only the fields named in each case. With `createdAt` alone, the other
// times and `seq` all take its value; 201 characters is one more than a work item id may have.
test.each([
  [
    { createdAt: "2026-01-02T00:00:00Z" },
    { seq: CREATED, updatedAt: CREATED, activeAt: CREATED, active: false, presence: 0 },
  ],
  [{ active: true }, { runnerAttached: true, presence: "online" }],
  [
    { lastMessageAt: 0, attention: "idle" },
    { lastMessageAt: null, attention: null },
  ],
  [
    { copiedHistoryFence: 3.5, kind: "other" },
    { copiedHistoryFence: 0, kind: null },
  ],
  [{ workItemId: " item " }, { workItemId: " item " }],
  [
    { workItemId: "x".repeat(201), thoughtMode: "auto" },
    { workItemId: null, thoughtMode: null },
  ],
])("the row %j reads as %j", (row, session) => {
  expect(normalizeSession({ id: "s", ...row })).toMatchObject(session);
});

// "constructor" fails for lack of the `msg_` prefix, and the last id fails on length, with 4 + 200
// characters against a limit of 200.
test("a fork's id map keeps only pairs of message ids", () => {
  const forkMessageIdMap = {
    msg_a: "msg_b",
    constructor: "msg_c",
    msg_d: `msg_${"x".repeat(200)}`,
  };
  expect(normalizeSession({ id: "s", forkMessageIdMap }).forkMessageIdMap).toEqual({
    msg_a: "msg_b",
  });
});

test.each([
  [{ id: " " }, "Server response is missing 'id'."],
  [{ id: "s", lastMessages: {} }, "expected an array at 'lastMessages'."],
  [{ id: "s", lastMessages: [{ id: "m" }] }, "Server response is missing 't'."],
])("the row %j is refused", (row, message) => {
  expect(() => toSessionWire(row)).toThrow(message);
});

test.each([
  [{}, "expected an object at 'session'."],
  [{ session: { id: "other" } }, "requested session id does not match the returned session."],
])("the response %j is not the requested session", (response, message) => {
  expect(() => toRequestedSessionWire(response, "s")).toThrow(message);
});
