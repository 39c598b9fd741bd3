import { expect, test } from "vitest";
import {
  isAgentWaitCommand,
  parseBackgroundCommandOutcome,
  presentBackgroundCommandNotice,
} from "./backgroundCommandNotices";

test.each([
  ["task.done", "make build\noutput\nExit code: 2", "make build failed (exit 2)"],
  ["task.done", "Exit code: 0", "Background command finished"],
  ["task.done", "Command timed out.", "Background command timed out"],
  ["task.done", "ls\nExit code: 1\nmore", "ls finished"],
  ["task.failed", "ls", "ls failed"],
])("%s with %j", (category, body, title) => {
  expect(
    presentBackgroundCommandNotice({ outcome: parseBackgroundCommandOutcome(category, body) }),
  ).toEqual({ title });
});

test.each([
  ["sleep 30", true],
  ["sleep 1.5m && echo done", true],
  ["sleep 2s;echo x", true],
  ["sleep 30; ls", false],
  ["sleep", false],
])("%j is a wait: %s", (command, waits) => {
  expect(isAgentWaitCommand(command)).toBe(waits);
});
