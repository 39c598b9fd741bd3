/*
 * Checks which coordinates win when an event carries several kinds or none that can be used.
 */
import { expect, test } from "vitest";
import { pressPoint } from "./pressPoint";

const row = (box: object) => ({ getBoundingClientRect: () => box });
/**
 * The expected numbers follow from this box: location 7, 8 becomes 10 + 7 and 20 + 8, and the
 * centre is 10 + 50 and 20 + 20.
 */
const placed = row({ left: 10, top: 20, width: 100, height: 40 });

test.each([
  [{ clientX: 1, clientY: 2, pageX: 3, pageY: 4 }, placed, [1, 2]],
  [{ nativeEvent: { clientX: 1, clientY: 2 } }, placed, [1, 2]],
  [
    { pageX: 3, pageY: 4, nativeEvent: { changedTouches: [{ clientX: 5, clientY: 6 }] } },
    placed,
    [5, 6],
  ],
  [{ nativeEvent: { pageX: 3, pageY: 4, locationX: 7, locationY: 8 } }, placed, [3, 4]],
  [{ nativeEvent: { pageX: 3, pageY: Number.NaN, locationX: 7, locationY: 8 } }, placed, [17, 28]],
  [{ touches: [{ locationX: 7, locationY: 8 }] }, undefined, [0, 0]],
  [{}, placed, [60, 40]],
  [{}, row({ left: 10, top: 20 }), [0, 0]],
  [undefined, null, [0, 0]],
])("press %# uses the first available coordinates", (event, element, [x, y]) => {
  expect(pressPoint(event, element)).toEqual({ x, y });
});
