import { expect, it } from "vitest";
import { parseTestCounts, survivesCut } from "./testCounts";

it.each([
  [
    "cargo's workspace",
    "test result: ok. 34 passed; 0 failed; 1 ignored\ntest result: FAILED. 0 passed; 1 failed; 0 ignored",
    [34, 1],
  ],
  [
    "dotnet's solution",
    "Passed!  - Failed:     0, Passed:    45, Skipped:     0\nFailed!  - Failed:     2, Passed:    12, Skipped:     1",
    [57, 2],
  ],
  ["dotnet in detail", "Total tests: 12\n     Passed: 10\n     Failed: 2", [10, 2]],
  [
    "jest in a monorepo",
    "web:test: Test Suites: 1 passed, 1 total\nweb:test: Tests:       12 passed, 12 total\napi:test: Tests:       1 failed, 5 passed, 6 total",
    [17, 1],
  ],
  [
    "vitest in packages",
    "packages/a test:  Test Files  1 passed (1)\npackages/a test:       Tests  12 passed (12)\npackages/b test:       Tests  3 passed (3)",
    [15, 0],
  ],
  [
    "vitest with a file that does not load",
    " Test Files  1 failed | 2 passed (3)\n      Tests  12 passed (12)",
    [12, 1],
  ],
  [
    "jest with files that do not load",
    "Test Suites: 2 failed, 2 total\nTests:       0 total\nSnapshots:   0 total",
    [0, 2],
  ],
  ["vitest with a stray error", "      Tests  12 passed (12)\n     Errors  1 error", [12, 1]],
  [
    "pytest",
    "3 failed\nretrying 3 failed, 2 left\n=== 11 passed, 2 errors in 75.20s (0:01:15) ===",
    [11, 2],
  ],
  [
    "mocha",
    "  ✔ rounds 3 failed orders\n\n  12 passing (30ms)\n  1 pending\n  2 failing\n",
    [12, 2],
  ],
  ["mocha behind a pipe", "12 passing (30ms)\n  2 failing", [12, 2]],
  ["node", "ℹ tests 14\nℹ suites 0\nℹ pass 12\nℹ fail 2\nℹ cancelled 0", [12, 2]],
  [
    "playwright",
    "  1 failed\n    [chromium] › a.spec.ts:3:1 › orders\n  11 passed (3.4s)",
    [11, 1],
  ],
  [
    "two runners",
    "3 failed\n    3 failed\n      Tests  40 passed (40)\n\n  2 failed\n    [chromium] › a.spec.ts:3:1\n  10 passed (31s)",
    [50, 2],
  ],
  ["an unknown runner", "3 passed, 1 failed\n4 passed, 0 failed\nDone.", [4, 0]],
  [
    "a log",
    "2026/01/01 retrying 3 failed jobs\n2026/01/01 3 failed, 2 left\nok  \tshop\t0.012s",
    null,
  ],
])("counts the tests of %s", (_, output, counts) => {
  const [passed, failed] = counts ?? [];
  expect(parseTestCounts(output)).toEqual(counts && { passed, failed });
});

it.each([
  ["ℹ pass 41\nℹ fail 0\nℹ cancelled 0\nℹ skipped 0", true],
  ["ℹ pass 41\nℹ fail 0\nℹ cancelled 2\nℹ skipped 0", false],
  [" 34 pass\n 0 fail\n 71 expect() calls", true],
  [" 34 pass\n 0 fail\n 2 errors\n 71 expect() calls", false],
  ["Tests:  12 passed, 12 total\n error.ts | 100 |", true],
  ["Tests:  12 passed, 12 total\nFailed tasks: web", false],
  ["Tests:  12 passed, 12 total\nTests:  9 passed, 9 total", false],
])("the counts of %j hold without what stood above: %s", (output, holds) => {
  expect(survivesCut(output)).toBe(holds);
});

it("reads a long line in linear time", () => {
  expect(parseTestCounts("a:test:".repeat(60_000))).toBeNull();
});
