/*
 * Checks which ids a session link may carry. Each id is tried separately, so a refused request id
 * does not cost the link its run id.
 */
import { expect, test } from "vitest";
import { buildZodaSessionNotificationDeepLink } from "./sessionLinks";

const LINK = "zanvocode:///sessions/sess_1/notifications/approval";

// The lone surrogate in the last row cannot be percent-encoded, so that id is dropped and the link
// still works.
test.each([
  ["zoda:edit:src/a.ts:1", "wrun_1", "/requests/zoda%3Aedit%3Asrc%2Fa.ts%3A1/workflow-runs/wrun_1"],
  ["zoda:edit:app/[id]/page.tsx:1", "wrun_1", "/workflow-runs/wrun_1"],
  ["../a", "run 1", ""],
  ["..", undefined, ""],
  ["\uD800", undefined, ""],
])("a link to the request %j of the run %s ends in %j", (requestId, workflowRunId, end) => {
  const target = { sessionId: "sess_1", focus: "approval", requestId, workflowRunId };
  expect(buildZodaSessionNotificationDeepLink(target)).toBe(LINK + end);
});
