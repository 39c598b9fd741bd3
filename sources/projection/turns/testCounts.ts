/** Reads out of a test run's output how its tests ended. */
import { terminalText } from "@zanvo/zoda/lib/terminalText";

export interface TestCounts {
  readonly passed: number;
  readonly failed: number;
}

/** How test runners sum up a run, from what can be mistaken for nothing else to what a log may also hold. */
const SUMMARIES = [
  lineOf(
    /\s*(?:\S+: )?Tests:? +\d+ (?:failed|passed|skipped|todo)\b/, // jest, vitest
    /test result: /, // cargo
    /\w+! +- Failed: |Test summary: |\s+(?:Passed|Failed|succeeded|failed): +\d+$/, // dotnet
    /(?:=+ )?\d+ (?:passed|failed|errors?)\b.* in \d/, // pytest
    /[ℹ#] (?:pass|fail) +\d/, // node
  ),
  // mocha, playwright, bun, ava
  lineOf(/\s*\d+ (?:tests? )?(?:pass|fail)(?:ed|ing)?(?: \(.*\))?$/),
];
/** "3 failed, retrying" is a log's. */
const OTHER_SUMMARY = /(?<!\d)\d+ passed(?=\s*(?:[,;|()]|$))|\bPassed: *\d|^\W*\d+ failed$/i;

// The look-behinds keep the search linear on a long run of digits.
const PASSED =
  /(?<!\d)(\d+) (?:tests? )?(?:passed|passing|pass)\b|\b(?:passed|succeeded|pass):? +(\d+)/gi;
const FAILED =
  /(?<!\d)(\d+) (?:tests? )?(?:failed|failing|fail|errors?)\b|\b(?:failed|fail):? +(\d+)/gi;

/** Scripts that test a whole workspace put the package's name in front of each line. */
function lineOf(...summaries: readonly RegExp[]): RegExp {
  return new RegExp(`^(?:\\S+[ :]test: ?)?(?:${summaries.map(({ source }) => source).join("|")})`);
}

/** Adds up the runs of a workspace. If no known runner wrote the output, its last counts hold. */
export function parseTestCounts(output: string): TestCounts | null {
  const lines = terminalText(output).split("\n");
  for (const summary of SUMMARIES) {
    const runs = lines.filter((line) => summary.test(line));
    if (runs.length > 0) return countsIn(runs.join("\n"));
  }
  const last = lines.findLast((line) => OTHER_SUMMARY.test(line));
  return last === undefined ? null : countsIn(last);
}

function countsIn(summary: string): TestCounts {
  return { passed: sumOf(summary, PASSED), failed: sumOf(summary, FAILED) };
}

function sumOf(text: string, counts: RegExp): number {
  return Array.from(text.matchAll(counts), ([, before, behind]) => Number(before ?? behind)).reduce(
    (sum, count) => sum + count,
    0,
  );
}
