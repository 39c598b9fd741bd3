/*
 * Checks the hierarchy and the text helpers through their return values, and the panel by
 * rendering it and pressing its buttons. Requests are answered by a test host, so a test decides
 * when and how the server replies. Times are given relative to a fixed or faked clock.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { router } from "@zanvo/zoda/platform/router";
import type { BackgroundTask } from "@zanvo/zoda/sync/backgroundTaskRecord";
import { aimAt } from "@zanvo/zoda/testing/aimAt";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterEach, expect, test, vi } from "vitest";
import { backgroundTask } from "../testing/workFixtures";
import { buildBackgroundTaskHierarchy } from "./backgroundTaskHierarchy";
import { BackgroundTaskPanel } from "./backgroundTaskPanel";
import {
  BACKGROUND_TASK_RETENTION_MS,
  backgroundTaskProgress,
  formatBackgroundTaskRetention,
} from "./backgroundTaskTexts";

// Runs after a failed test too, so faked timers do not leak into the next one.
afterEach(() => vi.useRealTimers());

/**
 * Finds a button by its accessible name, such as "Delete t". That name stays the same while the
 * visible text changes to "Deleting…".
 */
const button = (name: string) => screen.getByRole("button", { name });

// In a link, "C<B" means that B is the parent of C. The cases cover children listed before their
// parents, a parent that is missing, a cycle of two with a child hanging from it, and a task that
// is its own parent.
test.each([
  ["C<B D<missing B<A A", "D:0:0 A:0:1 B:1:1 C:2:0"],
  ["X<Y Y<X Z<X", "X:0:1 Z:1:0 Y:0:0"],
  ["S<S", "S:0:0"],
])("the tasks %s are listed as %s", (links, expected) => {
  const tasks = links.split(" ").map((link) => {
    const [id = "", parentTaskId] = link.split("<");
    return backgroundTask(id, { parentTaskId });
  });
  const rows = buildBackgroundTaskHierarchy(tasks).map(
    ({ task, depth, childCount }) => `${task.id}:${depth}:${childCount}`,
  );
  expect(rows.join(" ")).toBe(expected);
});

// 2 of 0 divides to infinity and is clamped to a full bar, while 0 of 0 counts as empty. The unit
// "percent" replaces the count with the rounded figure, and a missing total gives no progress at
// all.
test.each([
  [0, 0, null, { percent: 0, text: "0 / 0" }],
  [2, 0, null, { percent: 100, text: "2 / 0" }],
  [3, 10, "files", { percent: 30, text: "3 / 10 files" }],
  [42.6, 100, "percent", { percent: 43, text: "43%" }],
  [3, null, null, null],
])("progress %d of %s %s", (progressCurrent, progressTotal, progressUnit, expected) => {
  expect(
    backgroundTaskProgress(backgroundTask("t", { progressCurrent, progressTotal, progressUnit })),
  ).toEqual(expected);
});

// Days and hours are rounded up: 36 hours are 1.5 days and read as 2, and 23.5 hours fall within
// one day and so read as 24 hours.
test.each([
  [36, "Retained for 2 more days"],
  [23.5, "Retained for 24 more hours"],
  [0.2, "Retained for 1 more hour"],
  [0, "Eligible for automatic cleanup"],
])("a record with %d hours left", (hours, text) => {
  // Finishing at 0 makes the retention period itself the moment of expiry, so subtracting the
  // hours from it leaves exactly that much time.
  const task = backgroundTask("t", { state: "failed", finishedAt: 0 });
  expect(
    formatBackgroundTaskRetention(task, BACKGROUND_TASK_RETENTION_MS - hours * 3_600_000),
  ).toBe(text);
});

test("a task that leaves out its times and its progress has no text for them", () => {
  // The cast allows absent fields, which arrive as undefined and not as null. The helpers must
  // treat both alike.
  const failed = { state: "failed", progressCurrent: 3 } as BackgroundTask;
  expect([formatBackgroundTaskRetention(failed), backgroundTaskProgress(failed)]).toEqual([
    null,
    null,
  ]);
});

// An active task ignores canRetry and a finished one ignores canCancel. "Clear all" comes first
// because it stands in the heading above the rows.
test.each<[Partial<BackgroundTask>, string[]]>([
  [{ canRetry: true }, []],
  [{ state: "cancelling", canCancel: true }, ["Stopping…"]],
  [{ state: "failed", canCancel: true }, ["Clear all", "Delete"]],
  [{ state: "failed", canRetry: true }, ["Clear all", "Retry", "Delete"]],
])("a task %j offers %j", (changes, labels) => {
  render(<BackgroundTaskPanel tasks={[backgroundTask("t", changes)]} />);
  expect(screen.queryAllByRole("button").map(({ textContent }) => textContent)).toEqual(labels);
});

test("a row grows older while the panel stays open", () => {
  // Faked before rendering, so that updatedAt and the row's clock start from the same time. After
  // 60,000 ms the age is no longer below a minute and reads "1m".
  vi.useFakeTimers();
  render(<BackgroundTaskPanel tasks={[backgroundTask("t", { updatedAt: Date.now() })]} />);
  act(() => vi.advanceTimersByTime(60_000));
  expect(screen.getByText("1m")).toBeTruthy();
});

test("a row is locked during its request, and shows a refusal", async () => {
  // Keeps the request open, so the locked state can be observed before the reply arrives.
  const response = deferred<Response>();
  setTestHost({ answer: () => response.promise });
  render(
    <BackgroundTaskPanel tasks={[backgroundTask("t", { state: "failed", canRetry: true })]} />,
  );
  await aimAt(button("Delete t"));
  fireEvent.click(button("Delete t"));
  expect(button("Delete t").textContent).toBe("Deleting…");
  expect(button("Retry t").matches(":disabled")).toBe(true);

  response.resolve(new Response(null, { status: 500 }));
  expect((await screen.findByRole("alert")).textContent).toBe("Delete failed with HTTP 500.");
  expect(button("Retry t").matches(":disabled")).toBe(false);
});

// A thrown error stands for a request that got no reply, a returned response for a refusal by the
// server. Each has its own wording.
test.each([
  [new TypeError("Failed to fetch"), /^The server cannot be reached/],
  [Response.json({ error: "task_not_found" }, { status: 404 }), /^That action does not apply/],
])("the failure %j is put into words", async (outcome, words) => {
  setTestHost({
    async answer() {
      if (outcome instanceof Error) throw outcome;
      return outcome;
    },
  });
  render(<BackgroundTaskPanel tasks={[backgroundTask("t", { canCancel: true })]} />);
  await aimAt(button("Stop t"));
  fireEvent.click(button("Stop t"));
  expect((await screen.findByRole("alert")).textContent).toMatch(words);
});

test("a task opens its link only when the link is allowed", () => {
  const tasks = [
    backgroundTask("safe", { deepLink: "zanvocode://sessions/sess_1" }),
    backgroundTask("foreign", { deepLink: "https://evil.example/sessions/sess_2" }),
  ];
  render(<BackgroundTaskPanel tasks={tasks} />);
  // The allowed link is pressed first. If the foreign one navigated as well, the final path would
  // no longer be that of the first session.
  fireEvent.click(button("Open safe"));
  fireEvent.click(button("Open foreign"));
  expect(router.getSnapshot()).toBe("/sessions/sess_1");
});
