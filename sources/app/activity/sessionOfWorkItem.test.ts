/*
 * Checks which session opens for a work item: "waiting" wins over "busy" although its updatedAt is
 * lower (3 against 4), otherwise the latest attempt wins, and an unknown work item gives
 * undefined.
 */
import { expect, test } from "vitest";
import { sessionOfWorkItem } from "./sessionOfWorkItem";

const SESSIONS = [
  { id: "first attempt", workItemId: "retried", updatedAt: 1 },
  { id: "second attempt", workItemId: "retried", updatedAt: 2 },
  { id: "busy", workItemId: "shared", updatedAt: 4 },
  { id: "waiting", workItemId: "shared", updatedAt: 3, attention: "awaiting" as const },
];

test.each([
  ["retried", "second attempt"],
  ["shared", "waiting"],
  ["unstarted", undefined],
])("the work item %s opens the session %s", (workItemId, sessionId) => {
  expect(sessionOfWorkItem(SESSIONS, workItemId)?.id).toBe(sessionId);
});
