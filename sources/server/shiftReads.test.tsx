/*
 * Checks how the read hook behaves over time and which text each kind of failure gets. A helper
 * renders the hook with a spied reader, so a test can steer the answers and count the reads. The
 * tests then advance a fake clock inside `act`, which fires the 80 ms reread timer and lets
 * promises settle before the state is inspected. The realtime connection is state shared outside
 * the hook, so it is reset after each test.
 */
import { act, renderHook } from "@testing-library/react";
import {
  emitControlInvalidation,
  setControlRealtimeConnected,
} from "@zanvo/zoda/realtime/controlInvalidation";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { HttpResponseError } from "./requests";
import { shiftReadFailure, useShiftRead } from "./shiftReads";

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
  setControlRealtimeConnected(false);
});

/**
 * Without an argument this fires no delayed reread, but it still lets settled promises reach the
 * rendered state.
 */
const pass = (milliseconds = 0) =>
  act(async () => {
    await vi.advanceTimersByTimeAsync(milliseconds);
  });

function showRead(reader: (signal: AbortSignal) => Promise<string>) {
  const read = vi.fn(reader);
  const screen = renderHook(
    // The topics array is new on every render.
    ({ key }: { key: string | null }) => useShiftRead(key, read, ["entities"]),
    { initialProps: { key: "board" as string | null } },
  );
  return { ...screen, read };
}

test("a failure says what the user can do about it", () => {
  const explain = (status: number, zoda: string | null = null) => {
    const { message, retryable, setup } = shiftReadFailure(new HttpResponseError(status, zoda, ""));
    return [message, retryable, setup];
  };
  // A known setup code wins over the status: this 404 leads to setup instead of the "not found"
  // text.
  expect(explain(404, "package_not_installed")).toEqual([
    "Shift is not set up on this server yet. Open Shift setup to connect it.",
    false,
    true,
  ]);
  expect(explain(401)).toEqual(["Sign in again to read Shift.", false, false]);
  // Every plain object inherits a `constructor` member. The lookup must not take it for a message,
  // so the status decides here.
  expect(explain(404, "constructor")).toEqual([
    "This part of Shift was not found on this server.",
    false,
    false,
  ]);
  expect(explain(503)).toEqual(["The server could not read Shift data. Try again.", true, false]);
  expect(explain(400)[1]).toBe(true);
  expect(shiftReadFailure(new Error("offline")).message).toBe("Could not read Shift data.");
});

test("a burst of server changes triggers one refetch", async () => {
  let version = 0;
  const { result, read, rerender } = showRead(async () => `v${++version}`);
  expect(result.current).toMatchObject({ data: null, loading: true });
  await pass();
  expect(result.current).toMatchObject({ data: "v1", loading: false });

  // Neither a new array with the same topic nor a topic that was not subscribed to may cause a
  // read, even after more than 80 ms.
  rerender({ key: "board" });
  emitControlInvalidation({ topic: "analytics" });
  await pass(100);
  expect(read).toHaveBeenCalledTimes(1);

  // The first event starts the timer and the second finds it pending. The one reread therefore
  // comes 80 ms after the first event, at 79 + 1.
  emitControlInvalidation({ topic: "entities" });
  emitControlInvalidation({ topic: "all" });
  await pass(79);
  expect(read).toHaveBeenCalledTimes(1);
  await pass(1);
  expect(read).toHaveBeenCalledTimes(2);
  expect(result.current.data).toBe("v2");

  // A returning connection rereads after the same delay. Losing the connection reads nothing, so
  // the count stays at three.
  setControlRealtimeConnected(true);
  await pass(80);
  expect(result.current.data).toBe("v3");
  setControlRealtimeConnected(false);
  await pass(80);
  expect(read).toHaveBeenCalledTimes(3);
});

test("data is kept after a transient failure and cleared when access is lost", async () => {
  const answers = [
    "board",
    new HttpResponseError(500, null, ""),
    new HttpResponseError(404, null, ""),
  ];
  const { result } = showRead(async () => {
    const answer = answers.shift();
    if (typeof answer === "string") return answer;
    throw answer;
  });
  await pass();
  act(() => result.current.refresh());
  expect(result.current).toMatchObject({ data: "board", loading: true });
  await pass();
  expect(result.current).toMatchObject({ data: "board", loading: false, retryable: true });
  expect(result.current.error).not.toBeNull();
  // This read meets the 404. Unlike the 500 before it, that status means the data is no longer
  // readable, so the old data goes too.
  act(() => result.current.refresh());
  await pass();
  expect(result.current).toMatchObject({ data: null, retryable: false });
});

test("a superseded read changes nothing, even when it fails", async () => {
  const answers: ((data: string) => void)[] = [];
  const { result, rerender } = showRead(
    (signal) =>
      new Promise((resolve, reject) => {
        answers.push(resolve);
        signal.addEventListener("abort", () => reject(signal.reason));
      }),
  );
  // The refresh aborts the first read, whose promise then rejects. The hook must swallow that
  // rejection, because the second read is still loading.
  act(() => result.current.refresh());
  await pass();
  expect(result.current).toMatchObject({ loading: true, error: null });
  answers[1]?.("board");
  answers[0]?.("older");
  await pass();
  expect(result.current).toMatchObject({ data: "board", loading: false });

  rerender({ key: "list" });
  expect(result.current).toMatchObject({ key: "list", data: null, loading: true });
});

test("a new reader is used from the next read on", async () => {
  const { result, rerender } = renderHook(
    ({ filter }) => useShiftRead("board", async () => filter),
    { initialProps: { filter: "all" } },
  );
  await pass();
  // The new reader is only stored. Rendering with it starts no read, so the old answer stays until
  // the refresh.
  rerender({ filter: "mine" });
  await pass();
  expect(result.current.data).toBe("all");
  act(() => result.current.refresh());
  await pass();
  expect(result.current.data).toBe("mine");
});

test("only the current key's read is shown, and none after unmount", async () => {
  const answers: ((data: string) => void)[] = [];
  const signals: AbortSignal[] = [];
  const { result, rerender, unmount, read } = showRead((signal) => {
    signals.push(signal);
    // This reader ignores its signal, so the late "board" answer does resolve. Only the hook's own
    // check of the signal after the await keeps it off the screen.
    return new Promise((resolve) => answers.push(resolve));
  });
  rerender({ key: "list" });
  expect(signals[0]?.aborted).toBe(true);
  answers[1]?.("list");
  await pass();
  answers[0]?.("board");
  await pass();
  expect(result.current).toMatchObject({ key: "list", data: "list" });

  emitControlInvalidation({ topic: "entities" });
  // Dropping the key must also cancel the reread that the invalidation has just scheduled.
  rerender({ key: null });
  expect(result.current).toMatchObject({ data: null, loading: false });
  act(() => result.current.refresh());
  unmount();
  result.current.refresh();
  emitControlInvalidation({ topic: "entities" });
  await pass(100);
  // The two reads are those for "board" and "list". The refreshes without a key and after the
  // unmount added none.
  expect(read).toHaveBeenCalledTimes(2);
});
