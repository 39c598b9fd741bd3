/*
 * Pins down how command results are read, how command lines are split, and when an exit with 1 is
 * harmless, along with the reading of session limits. The tables pair each input with its expected
 * verdict, so a change to one pattern shows which kinds of command line it affects.
 */
import { expect, it } from "vitest";
import {
  benignExitNote,
  commandOutcome,
  commandResultProvesFailure,
  splitShellCommands,
} from "./commandOutcome";
import { doubledLimitUsd, readSessionLimit } from "./sessionLimit";

// A bare `status` of 2 means failed but proves nothing, as other tools use that field too. In
// plain text, an exit code counts only at the start, while a timeout counts on any line.
it.each<[unknown, string, boolean]>([
  [{ exitZoda: 0 }, "succeeded", false],
  [{ exit_zoda: " -1 " }, "failed", true],
  [{ zoda: "no number", status: 2 }, "failed", false],
  [{ exitZoda: 0, timed_out: true }, "failed", true],
  [{ isError: false }, "succeeded", false],
  [{}, "unknown", false],
  ["Exit code: 3\nboom", "failed", true],
  ["output\nexit code: 3", "unknown", false],
  ["output\nStatus: timed out", "failed", true],
])("reads the result %j as %s (proves failure: %s)", (result, outcome, proves) => {
  expect(commandOutcome(result, "completed")).toBe(outcome);
  expect(commandResultProvesFailure(result)).toBe(proves);
});

// A pipe splits only when the second argument is true, and a single "&" never does.
it("splits a command line outside quotes only", () => {
  const line = `a && b 'c;d' || e "f\\";g" | h & i\n;`;
  expect(splitShellCommands(line)).toEqual(["a", "b 'c;d'", 'e "f\\";g" | h & i']);
  expect(splitShellCommands(line, true).slice(2)).toEqual(['e "f\\";g"', "h & i"]);
});

// A note needs a last pipeline whose end is a search or comparison, and no earlier command that
// may have caused the exit. So "make && grep x" gives null, but "cd web || exit 1; grep x" gives
// "no match", because a failed `cd` would show in the output.
it.each<[string, number, string | null]>([
  ["cat a | sudo grep x 2>/dev/null", 1, "no match"],
  ["git -C app grep x", 1, "no match"],
  ["grep x", 2, null],
  ["grep x && make", 1, null],
  ["grep x a && git status && grep y", 1, "no match"],
  ["git diff --quiet && grep x", 1, null],
  ["git diff-index HEAD && grep x", 1, null],
  ["sed -i 's/ <b>/ <i>/' a && grep x", 1, "no match"],
  ["ls src 2>&1 && cat a 2>/dev/null && grep x", 1, null],
  ["wc -l < a && grep x", 1, null],
  ["find . -exec node '{}' + && grep x", 1, null],
  ["set -o pipefail; make | tail && grep x", 1, null],
  ["make || exit 1\ngrep x", 1, null],
  ["cd web || exit 1; grep x", 1, "no match"],
  ["set -euo pipefail; git ls-files | grep x", 1, "no match"],
  ["make && grep x | sort | grep y", 1, null],
  ["make; cd web && make || (grep x)", 1, null],
  ["make; (cat a || make) | grep x", 1, "no match"],
  ["set -e\nmake\ngrep x", 1, null],
  ["make || cd web && echo; grep x", 1, "no match"],
  ["(cd web && grep '(x)' a) ", 1, "no match"],
  ["git diff HEAD --quiet", 1, "differences"],
  ["git diff HEAD", 1, null],
  ["different", 1, null],
])("notes %j with exit %i as %s", (command, exitZoda, note) => {
  expect(benignExitNote(command, { exitZoda })).toBe(note);
});

// The output can reveal that an earlier command failed. "cat: " names `cat` as the one that
// complained, whereas "cd:" inside a fingerprint has no blank after it and is ignored.
it.each([
  ["that timed out", { timedOut: true }, null],
  ["in a missing folder", { stderr: "zsh:cd:1: no such file or directory: web" }, null],
  ["behind a file that is missing", { stderr: "cat: a: No such file or directory" }, null],
  ["that the shell did not start", { stderr: "zsh:1: no matches found: *.ts" }, null],
  ["behind a fingerprint", { stdout: "ab:cd:ef:01" }, "no match"],
])("a search %s, with %j, reads %s", (_, result, note) => {
  expect(benignExitNote("cd web && cat a && grep x", { exitZoda: 1, ...result })).toBe(note);
});

// Inputs this long would make a backtracking pattern run into the test's time limit.
it.each([
  ["blanks", `grep${" ".repeat(400_000)}x`],
  ["commands", `${"cat a && ".repeat(40_000)}grep x`],
  ["ends", `${"make || exit ".repeat(40_000)} || grep x`],
])("reads a line of many %s in linear time", (_, line) => {
  const stdout = "cats ".repeat(200_000);
  expect(benignExitNote(line, { exitZoda: 1, stdout })).toBe("no match");
});

// Unknown fields are dropped, but one invalid field rejects the whole record. The doubled limit
// starts from the larger amount here: twice the 7.255 used is 14.51, not twice the limit of 5.
it("reads a session limit whole or not at all", () => {
  const limit = { kind: "cost", used: 0, limit: 5, source: "account_budget", scope: "child" };
  expect(readSessionLimit({ ...limit, extra: 1 })).toEqual(limit);
  for (const fault of [{ limit: 0 }, { used: -1 }, { scope: "team" }]) {
    expect(readSessionLimit({ ...limit, ...fault })).toBeNull();
  }
  expect(doubledLimitUsd({ limit: 5, used: 7.255 })).toBe(14.51);
});
