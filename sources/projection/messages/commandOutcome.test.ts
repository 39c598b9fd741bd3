import { expect, it } from "vitest";
import {
  benignExitNote,
  commandOutcome,
  commandResultProvesFailure,
  splitShellCommands,
} from "./commandOutcome";
import { doubledLimitUsd, readSessionLimit } from "./sessionLimit";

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

it("splits a command line outside quotes only", () => {
  const line = `a && b 'c;d' || e "f\\";g" | h & i\n;`;
  expect(splitShellCommands(line)).toEqual(["a", "b 'c;d'", 'e "f\\";g" | h & i']);
  expect(splitShellCommands(line, true).slice(2)).toEqual(['e "f\\";g"', "h & i"]);
});

it.each<[string, number, string | null]>([
  ["cat a | sudo grep x 2>/dev/null", 1, "no match"],
  ["git -C app grep x", 1, "no match"],
  ["grep x", 2, null],
  ["grep x && make", 1, null],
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

it.each([
  ["that timed out", { timedOut: true }],
  ["in a missing folder", { stderr: "zsh:cd:1: no such file or directory: web" }],
])("does not excuse a search %s", (_, result) => {
  expect(benignExitNote("cd web && grep x", { exitZoda: 1, ...result })).toBeNull();
});

it("looks for redirections in linear time", () => {
  expect(benignExitNote(`grep${" ".repeat(400_000)}x`, { exitZoda: 1 })).toBe("no match");
});

it("reads a session limit whole or not at all", () => {
  const limit = { kind: "cost", used: 0, limit: 5, source: "account_budget", scope: "child" };
  expect(readSessionLimit({ ...limit, extra: 1 })).toEqual(limit);
  for (const fault of [{ limit: 0 }, { used: -1 }, { scope: "team" }]) {
    expect(readSessionLimit({ ...limit, ...fault })).toBeNull();
  }
  expect(doubledLimitUsd({ limit: 5, used: 7.255 })).toBe(14.51);
});
