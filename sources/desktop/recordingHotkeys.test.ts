/*
 * Checks the validation of hotkey data from the shell, the note shown beside the setting and the
 * choice of recorder action. One valid state serves as the base, and the cases change a single
 * detail of it at a time. The recorder is replaced by functions that only record their names, so
 * each run shows both the reported outcome and what was really called.
 */
import { expect, test, vi } from "vitest";
import {
  checkedRecordingHotkeyAction,
  checkedRecordingHotkeys,
  type RecordingHotkeysState,
  recordingHotkeysNote,
  runRecordingHotkey,
} from "./recordingHotkeys";

const binding = { accelerator: "Alt+R", registered: true, error: null };
const state: RecordingHotkeysState = {
  supported: true,
  reason: null,
  granted: true,
  startStop: binding,
  pauseResume: binding,
};

test("a hotkeys record is accepted only in its exact shape", () => {
  const withBinding = (change: object) => ({ ...state, startStop: { ...binding, ...change } });
  // Removes the key altogether. Null is a valid reason, but a missing key is not, so the two need
  // separate cases.
  const { reason: _, ...withoutReason } = state;
  // The cases sit on the limits: 64 characters pass as an accelerator and 65 do not, while an
  // error may have 400. The character U+0085 is a line break outside ASCII, which needs its own
  // rejection beside the plain newline.
  const cases: [value: unknown, passes: boolean][] = [
    [state, true],
    [withBinding({ accelerator: null, error: "e".repeat(400) }), true],
    [withBinding({ accelerator: "k".repeat(64) }), true],
    [withBinding({ accelerator: "k".repeat(65) }), false],
    [withBinding({ accelerator: "" }), false],
    [withBinding({ error: "two\nlines" }), false],
    [withBinding({ error: "next\u0085line" }), false],
    [withBinding({ registered: "true" }), false],
    [{ ...state, more: 1 }, false],
    [{ ...state, reason: "consent" }, false],
    [withoutReason, false],
    [[state], false],
    [null, false],
  ];
  for (const [value, passes] of cases) {
    expect(checkedRecordingHotkeys(value), JSON.stringify(value)).toEqual(passes ? value : null);
  }
  expect(checkedRecordingHotkeyAction({ action: "startStop" })).toBe("startStop");
  expect(checkedRecordingHotkeyAction({ action: "stop" })).toBeNull();
  expect(checkedRecordingHotkeyAction({ action: "startStop", more: 1 })).toBeNull();
});

test("the note explains why the hotkeys are off", () => {
  // The state is still granted here, which shows that missing support is reported first.
  expect(recordingHotkeysNote({ ...state, supported: false })).toContain(
    "only available on Windows",
  );
  expect(recordingHotkeysNote(state)).toBeNull();
  expect(recordingHotkeysNote({ ...state, granted: false })).toContain("Off until you allow them");
});

test("a hotkey runs the action that the recorder currently allows, and never starts a recording", async () => {
  const run = async (
    action: "startStop" | "pauseResume",
    capabilities?: { stop?: boolean; pause?: boolean; resume?: boolean },
  ) => {
    const done = vi.fn<(what: string) => void>();
    const outcome = await runRecordingHotkey(action, {
      controls: capabilities && {
        capabilities,
        stop: async () => done("stop"),
        pause: async () => done("pause"),
        resume: async () => done("resume"),
      },
      openRecorder: async () => done("open"),
    });
    // The outcome comes first, followed by the names of the functions called. A result of only
    // "ignored" therefore also proves that the recorder was left alone.
    return [outcome, ...done.mock.calls.flat()];
  };
  expect(await run("startStop")).toEqual(["opened", "open"]);
  // A recorder that cannot stop at the moment is treated like no recorder: the hotkey opens it.
  expect(await run("startStop", { pause: true })).toEqual(["opened", "open"]);
  expect(await run("startStop", { stop: true })).toEqual(["stopped", "stop"]);
  // Pause wins when both are reported as possible.
  expect(await run("pauseResume", { pause: true, resume: true })).toEqual(["paused", "pause"]);
  expect(await run("pauseResume", { resume: true })).toEqual(["resumed", "resume"]);
  // The ability to stop does not matter to the pause key, which does nothing here and does not
  // open the recorder either.
  expect(await run("pauseResume", { stop: true })).toEqual(["ignored"]);
});
