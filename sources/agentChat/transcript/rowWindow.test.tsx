/*
 * Runs the window hook alone, with numbers as rows and their text as keys, and compares the range
 * of rows after each move.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { type RowWindow, useRowWindow } from "./rowWindow";

function openWindow(length: number) {
  const { result, rerender } = renderHook(
    (props) =>
      useRowWindow(
        Array.from({ length: props.length }, (_, index) => index),
        String,
        props.isFollowing,
        false,
      ),
    { initialProps: { length, isFollowing: true } },
  );
  // The steps have reached 30 rows by now, so leaving pins the window at row 70 of 100, or 970 of
  // 1000.
  rerender({ length, isFollowing: false });
  return {
    rerender,
    range: () => [result.current.start, result.current.end],
    show: (move: (rows: RowWindow) => void) => {
      act(() => move(result.current));
      return [result.current.start, result.current.end];
    },
  };
}

test("the window keeps its first row while the reader is away, and returns to the newest rows", () => {
  const { rerender, range, show } = openWindow(100);
  rerender({ length: 110, isFollowing: false });
  expect(range()).toEqual([70, 110]);
  expect(show((rows) => rows.showOlder(0))).toEqual([40, 110]);
  expect(show((rows) => rows.showAround(35))).toEqual([5, 65]);
  rerender({ length: 110, isFollowing: true });
  expect(range()).toEqual([80, 110]);
});

// Eleven pages up from 970 give 640, and the limit of 90 rows ends the window at 730. Keeping 85
// rows then needs 640 + 85 = 725, beyond the limit's 700. On the way down, 755 - 88 = 667 likewise
// wins over 785 - 90 = 695.
test("the window lets go of the rows behind the reader, but of none that are needed", () => {
  const { show } = openWindow(1000);
  for (let page = 0; page < 10; page += 1) show((rows) => rows.showOlder(20));
  expect(show((rows) => rows.showOlder(20))).toEqual([640, 730]);
  expect(show((rows) => rows.showOlder(85))).toEqual([610, 725]);
  expect(show((rows) => rows.showNewer(20))).toEqual([665, 755]);
  expect(show((rows) => rows.showNewer(88))).toEqual([667, 785]);
});
