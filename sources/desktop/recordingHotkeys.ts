/*
 * Validates the hotkey state and hotkey events that the desktop shell sends, and carries out the
 * action of a pressed key. Untrusted values go through strict schemas, from which the exported
 * types are derived, and anything that does not fit becomes null. A valid action is then matched
 * against what the recorder can do at that moment, and the outcome tells the caller which step was
 * taken.
 */
import { isBoundedText } from "@zanvo/zoda/lib/records";
import * as v from "valibot";

const recordingHotkeyAction = v.picklist(["startStop", "pauseResume"]);

/**
 * Strict, so an unexpected field makes the whole state invalid instead of being dropped.
 */
const recordingHotkeyBinding = v.strictObject({
  /** The key combination, or null when none is bound. */
  accelerator: v.nullable(shellText(64)),
  registered: v.boolean(),
  /** Why the system refused the combination. */
  error: v.nullable(shellText(400)),
});

const recordingHotkeysState = v.strictObject({
  supported: v.boolean(),
  reason: v.nullable(v.picklist(["os", "consentRequired"])),
  granted: v.boolean(),
  startStop: recordingHotkeyBinding,
  pauseResume: recordingHotkeyBinding,
});

export type RecordingHotkeyAction = v.InferOutput<typeof recordingHotkeyAction>;
export type RecordingHotkeyBinding = v.InferOutput<typeof recordingHotkeyBinding>;
export type RecordingHotkeysState = v.InferOutput<typeof recordingHotkeysState>;
export type RecordingHotkeyOutcome = "opened" | "stopped" | "paused" | "resumed" | "ignored";

export interface RecordingHotkeyContext {
  /** The running recorder's controls. */
  readonly controls?: {
    /** What the recorder can do now. */
    readonly capabilities?: {
      readonly stop?: boolean;
      readonly pause?: boolean;
      readonly resume?: boolean;
    };
    stop(): Promise<unknown>;
    pause(): Promise<unknown>;
    resume(): Promise<unknown>;
  };
  openRecorder(): Promise<unknown>;
}

/**
 * Accepts all or nothing: one bad field in either binding gives null, never a partly filled state.
 */
export function checkedRecordingHotkeys(value: unknown): RecordingHotkeysState | null {
  const state = v.safeParse(recordingHotkeysState, value);
  return state.success ? state.output : null;
}

export function checkedRecordingHotkeyAction(value: unknown): RecordingHotkeyAction | null {
  const event = v.safeParse(v.strictObject({ action: recordingHotkeyAction }), value);
  return event.success ? event.output.action : null;
}

/** The note beside the setting, or null if none is needed. */
export function recordingHotkeysNote(state: RecordingHotkeysState): string | null {
  // Support is tested before consent, since asking for permission would be pointless on a system
  // without hotkeys.
  if (!state.supported) return "Recording hotkeys are only available on Windows for now.";
  if (state.granted) return null;
  return "Off until you allow them. Zanvo only watches for these keys while it is running, and you can turn this off at any time.";
}

/** A hotkey never starts a recording by itself: it opens the recorder. */
export async function runRecordingHotkey(
  action: RecordingHotkeyAction,
  { controls, openRecorder }: RecordingHotkeyContext,
): Promise<RecordingHotkeyOutcome> {
  const can = controls?.capabilities;
  if (action === "pauseResume") {
    // Each call is awaited before its outcome is returned, so a recorder that fails rejects here
    // and is never reported as paused.
    if (can?.pause) {
      await controls?.pause();
      return "paused";
    }
    if (can?.resume) {
      await controls?.resume();
      return "resumed";
    }
    return "ignored";
  }
  if (can?.stop) {
    await controls?.stop();
    return "stopped";
  }
  // Reached without a recorder, without capabilities, or when stopping is not possible now.
  await openRecorder();
  return "opened";
}

/**
 * A function declaration, because the schemas above call it while the module loads. The pattern
 * adds the control characters U+0080 to U+009F to what `isBoundedText` refuses.
 */
function shellText(maximum: number) {
  return v.custom<string>((text) => isBoundedText(text, maximum) && !/[\u0080-\u009f]/.test(text));
}
