/*
 * Exercises the receive window with one-byte frames, so the released order can be read from their
 * contents.
 */
import { wipe } from "@zanvo/zoda/lib/bytes";
import { expect, test } from "vitest";
import { ProtectedFrameReceiveWindow } from "./protectedFrameReceiveWindow";

const frame = (sequence: number): Uint8Array => Uint8Array.of(sequence);

test("frames are released in sequence order", () => {
  const window = new ProtectedFrameReceiveWindow();
  expect(window.accept(2, frame(2))).toEqual([]);
  expect(window.accept(3, frame(3))).toEqual([]);
  expect(window.accept(1, frame(1))).toEqual([frame(1), frame(2), frame(3)]);
  expect(window.accept(4, frame(4))).toEqual([frame(4)]);
});

test("a rejected frame changes nothing", () => {
  const window = new ProtectedFrameReceiveWindow();
  window.accept(1, frame(1));
  window.accept(3, frame(3));
  // Frame 1 is released and 3 is waiting, so 2 is next: 0, -1 and 1 are too low, 3 is a duplicate,
  // and 1.5 and 2 ** 53 are not safe integers.
  for (const sequence of [0, -1, 1, 1.5, 3, 2 ** 53]) {
    expect(() => window.accept(sequence, frame(9))).toThrow(
      "The daemon sent a replayed protected frame.",
    );
  }
  // With 2 next and 256 places, 257 is the last number to fit, since 257 - 2 = 255.
  expect(() => window.accept(258, frame(9))).toThrow("outside the receive window");
  expect(window.accept(257, frame(7))).toEqual([]);
  expect(window.accept(2, frame(2))).toEqual([frame(2), frame(3)]);
});

test("clearing wipes the buffered frames and keeps the next sequence number", () => {
  const window = new ProtectedFrameReceiveWindow();
  const waiting = frame(2);
  window.accept(2, waiting);
  window.clear(wipe);
  // The window holds the caller's own array, not a copy, so the wipe shows here.
  expect(waiting).toEqual(frame(0));
  expect(window.accept(1, frame(1))).toEqual([frame(1)]);
});

test("the window size must be a positive integer", () => {
  for (const size of [0, 1.5]) {
    expect(() => new ProtectedFrameReceiveWindow(size)).toThrow("must be a positive safe integer");
  }
});
