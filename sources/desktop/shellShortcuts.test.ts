/*
 * Drives the recording and capture shortcut ports against a fake shell installed on the global
 * object. The fake records each command, answers from a table that a test can change as it runs,
 * and delivers events when the test sends them. Refused answers must surface as readable errors,
 * bad event payloads must be dropped, and late reads must not reach a listener. Each test installs
 * its own shell, which is removed afterwards.
 */
import { setImmediate as flushPromises } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { zanvoNativeCaptureShortcutPort, zanvoNativeRecordingHotkeysPort } from "./shellShortcuts";
import { installTestShell, removeTestShell } from "./testing/testShell";

afterEach(removeTestShell);

const binding = { accelerator: "Alt+R", registered: true, error: null };
const hotkeys = {
  supported: true,
  reason: null,
  granted: true,
  startStop: binding,
  pauseResume: binding,
};

test("malformed recording hotkeys from the shell are rejected", async () => {
  // The extra key makes the grant answer unacceptable, while the same fields without it pass for
  // read and set.
  const shell = installTestShell({
    recording_hotkeys_get: hotkeys,
    recording_hotkeys_grant: { ...hotkeys, more: 1 },
    recording_hotkeys_set: hotkeys,
  });
  const port = zanvoNativeRecordingHotkeysPort();
  expect(await port?.read()).toEqual(hotkeys);
  await expect(port?.grant(true)).rejects.toThrow(
    "Recording hotkeys are unavailable. Update and restart Zanvo.",
  );
  await port?.set("startStop", null);
  expect(shell.commands).toEqual([
    ["recording_hotkeys_get", {}],
    ["recording_hotkeys_grant", { granted: true }],
    ["recording_hotkeys_set", { action: "startStop", accelerator: null }],
  ]);

  const notifications: unknown[] = [];
  await port?.subscribe((state) => notifications.push(state));
  await port?.onPressed((action) => notifications.push(action));
  // The empty state and the unknown action "stop" are dropped without an error, so four events
  // give two notifications.
  shell.send("recording-hotkeys:changed", {});
  shell.send("recording-hotkeys:changed", hotkeys);
  shell.send("recording-hotkeys:pressed", { action: "stop" });
  shell.send("recording-hotkeys:pressed", { action: "pauseResume" });
  expect(notifications).toEqual([hotkeys, "pauseResume"]);
});

test("a failure to set the capture shortcut carries the shell's reason, if it has one", async () => {
  const { answers } = installTestShell();
  const port = zanvoNativeCaptureShortcutPort("area");
  const general = "The capture shortcut could not be changed. Update and restart Zanvo.";
  // Only a bare string or an Error with a non-empty message can be shown. The last case is a plain
  // object, so its message is ignored.
  const refusals: [failure: unknown, shown: string][] = [
    ["Alt+R is taken by another app.", "Alt+R is taken by another app."],
    [new Error("Pick another key."), "Pick another key."],
    ["Command capture_shortcut_set NOT FOUND", general],
    ["Command set_it not found", general],
    ["This is Not Allowed by the ACL", general],
    [new Error(""), general],
    [{ message: "no error" }, general],
  ];
  for (const [failure, shown] of refusals) {
    // The shell looks up this same object on each command, so the new answer applies to the next
    // write.
    answers.capture_shortcut_set = () => Promise.reject(failure);
    // An Error instance makes the whole message count, where a string would also accept a longer
    // message containing it.
    await expect(port?.write("Alt+R")).rejects.toThrow(new Error(shown));
  }
  answers.capture_shortcut_get = () => Promise.reject("gone");
  await expect(port?.read()).rejects.toThrow(
    "Capture shortcut settings are unavailable. Update and restart Zanvo.",
  );
});

test("of two overlapping capture shortcut changes, only the later one is reported", async () => {
  const reads: ((shortcut: unknown) => void)[] = [];
  const shell = installTestShell({
    capture_shortcut_get: () => new Promise((resolve) => reads.push(resolve)),
  });
  const notifications: unknown[] = [];
  const end = await zanvoNativeCaptureShortcutPort("area")?.subscribe((it) =>
    notifications.push(it),
  );
  shell.send("capture-shortcut:changed");
  shell.send("capture-shortcut:changed");
  // Both reads must be pending first, because the optional calls below would silently skip a
  // missing one.
  await vi.waitFor(() => expect(reads).toHaveLength(2));
  reads[1]?.("new");
  await flushPromises();
  reads[0]?.("old");
  await flushPromises();
  expect(notifications).toEqual(["new"]);
  expect(shell.commands[0]).toEqual(["capture_shortcut_get", { mode: "area" }]);

  shell.send("capture-shortcut:changed");
  await vi.waitFor(() => expect(reads).toHaveLength(3));
  // The third read is the latest one, so only the ended subscription can hold back its result.
  end?.();
  reads[2]?.("late");
  await flushPromises();
  expect(notifications).toEqual(["new"]);
});
