/*
 * Checks that `sharedLength` gives the same count whether it can skip a common origin or must
 * compare from the first item.
 */
import { expect, test } from "vitest";
import { continueList, sharedLength, unchangingList } from "./continuedLists";

test("two lists share the items up to their first difference, however they came about", () => {
  const start = continueList(["a"], ["b"]);
  const long = continueList(continueList(start, ["c"]), ["d", "e"]);
  // In the third case both origins lead back to `start`, so counting begins at 2; "c" matches and
  // "d" against "x" ends it at 3.
  const cases: [readonly string[], readonly string[], number][] = [
    [start, long, 2],
    [long, start, 2],
    [long, continueList(start, ["c", "x"]), 3],
    [long, continueList(start, ["x", "d", "e"]), 2],
    [long, [...long], 5],
    [long, ["x"], 0],
    [long, continueList([], ["a", "x"]), 1],
    [long, long, 5],
    [[], long, 0],
  ];
  for (const [left, right, shared] of cases) expect(sharedLength(left, right)).toBe(shared);
});

test("a list is compared as it is now, also once a longer one has continued it", () => {
  const start = ["a", "b"];
  const long = continueList(start, ["c"]);
  // `start` is a plain array without an origin, so nothing is skipped: "a" matches, "x" against
  // the copied "b" does not.
  start[1] = "x";
  expect(sharedLength(start, long)).toBe(1);
  expect(unchangingList(start)).not.toBe(start);
});
