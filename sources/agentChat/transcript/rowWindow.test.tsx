import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useRowWindow } from "./rowWindow";

test("the window keeps its first row while the reader is away, and returns to the newest rows", () => {
  const { result, rerender } = renderHook(
    ({ length, isFollowing }) =>
      useRowWindow(
        Array.from({ length }, (_, index) => index),
        String,
        isFollowing,
        false,
      ),
    { initialProps: { length: 100, isFollowing: false } },
  );
  const range = () => [result.current.start, result.current.end];
  rerender({ length: 110, isFollowing: false });
  expect(range()).toEqual([70, 110]);
  act(() => result.current.showOlder());
  expect(range()).toEqual([40, 110]);
  act(() => result.current.showAround(35));
  expect(range()).toEqual([5, 65]);
  rerender({ length: 110, isFollowing: true });
  expect(range()).toEqual([80, 110]);
});
