/*
 * Runs the scroller and its stick rules against a fake viewport that logs scroll calls as strings.
 * start builds a scroller whose opening scroll is already queued, flush lets fake time pass and
 * hands back the log, and isStuck reads whether the list follows. Frames, timers and the clock are
 * all faked, so grace periods and retries run without real waiting. A test that wants a clean log
 * has to flush the opening scroll first or do something that cancels it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getNextStuckToBottom, nextTranscriptScrollRequest } from "./scrollRules";
import { TranscriptScroller } from "./transcriptScroller";

const FRAME_MS = 16;

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("requestAnimationFrame", (run: () => void) => setTimeout(run, FRAME_MS));
  // Has to come after useFakeTimers, since clearTimeout is read here at once and must be the fake
  // one that knows the ids handed out above.
  vi.stubGlobal("cancelAnimationFrame", clearTimeout);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/**
 * The index of a key is its position. The array is kept by reference, so a test can push or
 * unshift keys later and positionOf sees the change.
 */
function start(newestFirst = ["c", "b", "a"]) {
  const scrolls: string[] = [];
  const still = { isKept: false };
  const scroller = new TranscriptScroller({
    viewport: () => ({
      scrollToOffset: (offset, animated) =>
        scrolls.push(`${animated ? "glide" : "offset"} ${offset}`),
      scrollToPosition: (position, viewPosition) =>
        scrolls.push(`row ${position} at ${viewPosition}`),
    }),
    positionOf: (key) => (newestFirst.includes(key) ? newestFirst.indexOf(key) : null),
    onBeforeScrollToItem: () => {},
    keepsStill: () => still.isKept,
  });
  scroller.reset();
  return {
    still,
    scroller,
    isStuck: scroller.stuckToBottom.getSnapshot,
    /** Lets all frames and timers run, and returns the scrolls since the last call. */
    flush() {
      // Outlasts the 80 ms re-aim delay and both grace periods of 700 and 1000 ms, so a scrolled
      // call after a flush is judged and not ignored.
      vi.advanceTimersByTime(2000);
      return scrolls.splice(0);
    },
  };
}

test("requests before the next frame merge, and glide only if all of them did", () => {
  const { scroller, flush } = start();
  scroller.contentSizeChanged(true);
  // The opening scroll from reset does not glide, and false && true stays false, so the merged
  // scroll jumps.
  expect(flush()).toEqual(["offset 0"]);
  scroller.contentSizeChanged(true);
  scroller.newestItemChanged(true);
  expect(flush()).toEqual(["glide 0"]);
});

test("new output scrolls nothing while the host keeps the rows still", () => {
  const { scroller, still, flush } = start();
  flush();
  still.isKept = true;
  scroller.newestItemChanged(false);
  scroller.contentSizeChanged(false);
  expect(flush()).toEqual([]);
  still.isKept = false;
  scroller.newestItemChanged(false);
  expect(flush()).not.toEqual([]);
});

test("only a drag ends following, and only coming near the bottom resumes it", () => {
  const { scroller, isStuck, flush } = start();
  scroller.scrolled(1000, {});
  expect(isStuck()).toBe(true);
  // Cancels the queued opening scroll and clears its grace period, so the two scrolled calls below
  // count at once and the log ends empty.
  scroller.dragStarted();
  scroller.newestItemChanged(false);
  scroller.scrolled(65, {});
  expect(isStuck()).toBe(false);
  scroller.scrolled(64, {});
  expect([isStuck(), flush()]).toEqual([true, []]);
});

test("after a reader intent only the jump resumes following", () => {
  const { scroller, isStuck, flush } = start();
  scroller.signalReaderIntent();
  // Lets the grace period run out, so that only the reader intent can be what keeps scrolled(0)
  // from resuming.
  flush();
  scroller.scrolled(0, {});
  expect(isStuck()).toBe(false);
  scroller.jumpToLatest();
  expect([isStuck(), flush()]).toEqual([true, ["glide 0"]]);
});

test.each([
  ["follows what comes next", 0, true, true],
  ["stays put while more was on its way", 0, false, false],
  ["stays put above the end", 3, true, false],
])("a reader who opened something and came back %s", (_, distance, isSettled, follows) => {
  const { scroller, isStuck } = start();
  scroller.signalReaderIntent();
  // Marks the list as resting at the end only if it is settled and within the slack. The next new
  // item then jumps to the latest.
  scroller.endMoved(distance, isSettled);
  expect(isStuck()).toBe(false);
  scroller.newestItemChanged(false);
  expect(isStuck()).toBe(follows);
});

test("a request waits for its key, is handled once, and replaces the opening scroll", () => {
  const keys = ["a"];
  const { scroller, isStuck, flush } = start(keys);
  const request = { requestId: 1, key: "old", viewPosition: 1.7 };
  scroller.scrollToItem(request);
  // The key is not in the list yet, so the id stays unhandled and following goes on. Once "old" is
  // pushed it sits at position 1, and 1.7 is clamped to 1.
  expect(isStuck()).toBe(true);
  keys.push("old");
  scroller.scrollToItem(request);
  scroller.scrollToItem({ requestId: 1, key: "a" });
  expect([isStuck(), flush()]).toEqual([false, ["row 1 at 1"]]);
});

test("an unmeasured row is retried four times, at its current position", () => {
  const keys = ["b", "a"];
  const { scroller, flush } = start(keys);
  scroller.scrollToItem({ requestId: 1, key: "a" });
  flush();
  keys.unshift("c");
  // The row was aimed at position 1, so a failure at 0 is ignored. The failure at 1 scrolls to 1 *
  // 50 = 50 and re-aims at 2, where the unshifted key has moved the row. Three more failures at 2
  // use up the four retries, and the last does nothing.
  const retries = [0, 1, 2, 2, 2, 2].map((position) => {
    scroller.scrollToPositionFailed(position, 50);
    return flush().join();
  });
  const again = "offset 100,row 2 at 0.35";
  expect(retries).toEqual(["", "offset 50,row 2 at 0.35", again, again, again, ""]);
});

test("stopping cancels the pending re-aim", () => {
  const { scroller, flush } = start();
  scroller.scrollToItem({ requestId: 1, key: "a" });
  flush();
  // An average length of 0 yields no estimate, so nothing is scrolled at once and only the re-aim
  // timer is left for stop to cancel.
  scroller.scrollToPositionFailed(2, 0);
  scroller.stop();
  expect(flush()).toEqual([]);
});

test("the stick rule's far threshold, and retry frames", () => {
  // A list that follows lets go only beyond 240, while one that does not has to come within 64.
  // The gap keeps it from flickering between the two.
  expect(
    [240, 241].map((distanceFromBottom) =>
      getNextStuckToBottom({ distanceFromBottom, currentlyStuck: true }),
    ),
  ).toEqual([true, false]);
  const first = { animated: true, settleFrames: 1, retryFrames: 2 };
  const second = { animated: false, settleFrames: 0, retryFrames: 1 };
  expect(nextTranscriptScrollRequest(first, true)).toBeNull();
  expect(nextTranscriptScrollRequest(first, false)).toEqual(second);
  expect(nextTranscriptScrollRequest(second, false)).toBeNull();
});
