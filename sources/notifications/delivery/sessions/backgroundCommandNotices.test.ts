import { expect, test } from "vitest";
import {
  isAgentWaitCommand,
  parseBackgroundCommandOutcome,
  presentBackgroundCommandNotice,
} from "./backgroundCommandNotices";

test.each([
  ["task.done", "make build\noutput\nExit code: 2", "Failed (exit 2): make build"],
  ["task.done", "Exit code: 0", "Background command finished"],
  ["task.done", "Command timed out.", "Background command timed out"],
  ["task.done", "ls\nExit code: 1\nmore", "ls finished"],
  ["task.failed", "ls", "Failed: ls"],
  ["task.failed", "PASSWORD=correct-horse make", "Failed: [Sensitive value hidden]"],
  ["task.done", "ls -R /\nCommand timed out.", "Timed out: ls -R /"],
  ["task.done", 'cd "/a b/c" && cd d; npm ci && npm test', "npm ci && npm test finished"],
  ["task.done", "(cd a\\ b && make -j)\nExit code: 137", "Failed (exit 137): make -j"],
  ["task.done", "cd /a/ls\nsleep 5\nls | wc\nfile\nExit code: -1", "Failed (exit -1): ls | wc"],
  ["task.done", "#!/bin/sh\nset -e\nmake\nExit code: 2", "Failed (exit 2): make"],
  ["task.done", "cd /srv || exit 1; ls\nExit code: 1", "Failed (exit 1): cd /srv || exit 1; ls"],
])("%s with %j", (category, body, title) => {
  expect(
    presentBackgroundCommandNotice({ outcome: parseBackgroundCommandOutcome(category, body) }),
  ).toEqual({ title });
});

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
