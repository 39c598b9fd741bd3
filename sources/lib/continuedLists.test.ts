import { expect, test } from "vitest";
import { continueList, sharedLength } from "./continuedLists";

test("two lists share the items up to their first difference, however they came about", () => {
  const start = continueList(["a"], ["b"]);
  const long = continueList(continueList(start, ["c"]), ["d", "e"]);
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
