/*
 * Runs the text of an ended background command through parsing and wording, and compares the
 * finished title. The tables also pin down two neighbouring rules: which line serves as the label,
 * and which commands count as mere waiting.
 */
import { expect, test } from "vitest";
import {
  isAgentWaitCommand,
  parseBackgroundCommandOutcome,
  presentBackgroundCommandNotice,
  readBackgroundCommand,
} from "./backgroundCommandNotices";

// Label length decides the word order of a failure: "npm run build -w web-app" has 24 characters
// and stays in front, while the same command with "web-shop" has 25 and moves behind the outcome.
// The length is taken before masking, so the PASSWORD row (27) and the TOKEN row (24) differ in
// order although both show the same mask.
test.each([
  ["task.done", "make build\noutput\nExit code: 2", "make build failed (exit 2)"],
  ["task.done", "Exit code: 0", "Background command finished"],
  ["task.done", "Command timed out.", "Background command timed out"],
  ["task.failed", "", "Background command failed"],
  ["task.done", "ls\nExit code: 1\nmore", "ls finished"],
  ["task.failed", "ls", "ls failed"],
  [
    "task.done",
    "npm run build -w web-app\nExit code: 1",
    "npm run build -w web-app failed (exit 1)",
  ],
  [
    "task.done",
    "npm run build -w web-shop\nExit code: 1",
    "Failed (exit 1): npm run build -w web-shop",
  ],
  [
    "task.done",
    "find / -name '*.log' -size +1G\nCommand timed out.",
    "Timed out: find / -name '*.log' -size +1G",
  ],
  ["task.failed", "PASSWORD=correct-horse make", "Failed: [Sensitive value hidden]"],
  ["task.failed", "TOKEN=correct-horse make", "[Sensitive value hidden] failed"],
  ["task.done", "ls -R /\nCommand timed out.", "ls -R / timed out"],
  ["task.done", 'cd "/a b/c" && cd d; npm ci && npm test', "npm ci && npm test finished"],
  ["task.done", "(cd a\\ b && make -j)\nExit code: 137", "make -j failed (exit 137)"],
  ["task.done", "cd /a/ls\nsleep 5\nls | wc\nfile\nExit code: -1", "ls | wc failed (exit -1)"],
  ["task.done", "sleep 300\nTerminated\nExit code: 143", "sleep 300 failed (exit 143)"],
  [
    "task.done",
    "sleep 9\nsh: line 1: 47 Killed  sleep 9\nExit code: 137",
    "sleep 9 failed (exit 137)",
  ],
  ["task.done", "#!/bin/sh\nset -e\nmake\nExit code: 2", "make failed (exit 2)"],
  ["task.done", "cd /srv || exit 1; ls\nExit code: 1", "cd /srv || exit 1; ls failed (exit 1)"],
])("%s with %j", (category, body, title) => {
  const outcome = readBackgroundCommand(category, body);
  expect(presentBackgroundCommandNotice({ outcome })).toEqual({ title });
});

// This parser keeps the first line even if it is only "cd a". A body that holds nothing but the
// outcome has no line left once that is removed, hence null.
test.each([
  ["cd a\nmake\nExit code: 0", "cd a"],
  ["make", "make"],
  ["Exit code: 0", null],
  [undefined, null],
])("the outcome of %j has the label %j", (body, label) => {
  expect(parseBackgroundCommandOutcome("task.done", body).label).toBe(label);
});

// Every part after the sleep has to be another sleep or an echo. A lone "&" disqualifies an echo,
// but the one in "2>&1" follows ">" and is accepted.
test.each([
  ["sleep 30", true],
  ["sleep 1.5m && echo done", true],
  ["sleep 2s;echo x", true],
  ["sleep 5 && echo start && echo 'a; b' 2>&1", true],
  ["sleep 5 && echo start && npm test", false],
  ["sleep 5; echo start & npm test", false],
  ["sleep 5; echo start | mail anna", false],
  ["sleep 30; ls", false],
  ["sleep", false],
])("%j is a wait: %s", (command, waits) => {
  expect(isAgentWaitCommand(command)).toBe(waits);
});
