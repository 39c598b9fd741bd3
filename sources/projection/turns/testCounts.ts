/** Reads out of a test run's output how its tests ended. */
import { terminalText } from "@zanvo/zoda/lib/terminalText";

export interface TestCounts {
  readonly passed: number;
  readonly failed: number;
}

/** How test runners sum up a run. */
const SUMMARY = lineOf(
  /\s*(?:\S{1,99}: )?Tests:? +\d+ (?:failed|passed|skipped|todo)\b/, // jest, vitest
  /test result: /, // cargo
  /\w+! +- Failed: |Test summary: |\s+(?:Passed|Failed|succeeded|failed): +\d+$/, // dotnet
  /(?:=+ )?\d+ (?:passed|failed|errors?)\b.* in \d/, // pytest
  /[ℹ#] (?:pass|fail) +\d/, // node
);
/** That of mocha, playwright, bun and ava. A log may also hold such a line, but hardly indented by two. */
const SHORT_SUMMARY = lineOf(/\s*\d+ (?:tests? )?(?:pass|fail)(?:ed|ing)?(?: \(.*\))?$/);
const INDENTED = lineOf(/ {2}(?! )/);
/** That of a whole run of jest, vitest or pytest, with the failed tests beside the passed ones. */
const WHOLE_SUMMARY = /^\s*Tests:? +\d|^(?:=+ )?\d.* in \d/;
/** Node's runner and Bun count the failed tests below the passed ones. */
const LAST_COUNTS = /^[ℹ#] fail \d+\n[ℹ#] cancelled 0$|^ *\d+ fail$/m;
/** Below the tests, it tells of another package: "Failed tasks: web". A file can be named "error.ts". */
const LATER_FAILURE = /(?<![\w./-])(?:failed|failing|error|[1-9]\d* errors)(?![\w./-])/i;
/** What jest and vitest report apart from their tests. Its tests are missing if a file does not load. */
const OTHER_FAILURES = lineOf(
  /\s*(?:\S{1,99}: )?(?:Test (?:Files|Suites:)|Errors) +\d+ (?:failed|errors?)\b/,
);
/** "3 failed, retrying" is a log's. */
const OTHER_SUMMARY = /(?<!\d)\d+ passed(?=\s*(?:[,;|()]|$))|\bPassed: *\d|^\W*\d+ failed$/i;

// The look-behinds keep the search linear on a long run of digits.
const PASSED =
  /(?<!\d)(\d+) (?:tests? )?(?:passed|passing|pass)\b|\b(?:passed|succeeded|pass):? +(\d+)/gi;
const FAILED =
  /(?<!\d)(\d+) (?:tests? )?(?:failed|failing|fail|errors?)\b|\b(?:failed|fail):? +(\d+)/gi;

/**
 * Scripts that test a whole workspace put the package's name in front of each line. Its length is limited to
 * keep the search linear on a long line.
 */
function lineOf(...summaries: readonly RegExp[]): RegExp {
  return new RegExp(
    `^(?:\\S{1,99}[ :]test: ?)?(?:${summaries.map(({ source }) => source).join("|")})`,
  );
}

/** Adds up the runs of a workspace. If no known runner wrote the output, its last counts hold. */
export function parseTestCounts(output: string): TestCounts | null {
  const lines = terminalText(output).split("\n");
  const counts = countTests(lines);
  if (counts && counts.failed > 0) return counts;
  const failures = lines.filter((line) => OTHER_FAILURES.test(line));
  if (failures.length === 0) return counts;
  return { passed: counts?.passed ?? 0, failed: countsIn(failures.join("\n")).failed };
}

/** Whether the counts hold although "tail" may have cut off the beginning of the output. */
export function survivesCut(output: string): boolean {
  const lines = terminalText(output).split("\n");
  const runs = summariesIn(lines);
  const [last = "", ...rest] = lines.slice(lines.lastIndexOf(runs.at(-1) ?? ""));
  const below = rest.join("\n");
  if (LATER_FAILURE.test(below)) return false;
  if (runs.length === 2) return LAST_COUNTS.test(`${last}\n${below}`);
  return runs.length === 1 && WHOLE_SUMMARY.test(last);
}

function countTests(lines: readonly string[]): TestCounts | null {
  const runs = summariesIn(lines);
  if (runs.length > 0) return countsIn(runs.join("\n"));
  const last = lines.findLast((line) => OTHER_SUMMARY.test(line));
  return last === undefined ? null : countsIn(last);
}

/** A script can start several runners. */
function summariesIn(lines: readonly string[]): string[] {
  const isCertain = lines.some((line) => SUMMARY.test(line));
  return lines.filter(
    (line) =>
      SUMMARY.test(line) || (SHORT_SUMMARY.test(line) && (!isCertain || INDENTED.test(line))),
  );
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
