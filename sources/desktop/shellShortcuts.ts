/**
 * Access to the system-wide shortcuts that the shell registers. Each port is null outside the
 * shell.
 */
import { invokeShell, listenToShell } from "@zanvo/zoda/platform/desktopShell";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";
import {
  checkedRecordingHotkeyAction,
  checkedRecordingHotkeys,
  type RecordingHotkeyAction,
  type RecordingHotkeysState,
} from "./recordingHotkeys";

/**
 * Every state and action that comes through this port has passed its check. Bad answers reject,
 * while bad events are skipped.
 */
export interface RecordingHotkeysPort {
  read(): Promise<RecordingHotkeysState>;
  grant(granted: boolean): Promise<RecordingHotkeysState>;
  set(action: RecordingHotkeyAction, accelerator: string | null): Promise<RecordingHotkeysState>;
  subscribe(listener: (state: RecordingHotkeysState) => void): Promise<() => void>;
  onPressed(listener: (action: RecordingHotkeyAction) => void): Promise<() => void>;
}

/**
 * Shortcut values pass through as unknown in both directions, so the caller has to check what it
 * receives.
 */
export interface CaptureShortcutPort {
  read(): Promise<unknown>;
  write(accelerator: unknown): Promise<unknown>;
  subscribe(listener: (shortcut: unknown) => void): Promise<() => void>;
}

export interface PaletteShortcutPort {
  read(): Promise<unknown>;
  write(accelerator: unknown): Promise<unknown>;
}

export function zanvoNativeRecordingHotkeysPort(): RecordingHotkeysPort | null {
  if (!hasDesktopShell()) return null;
  return {
    read: () => recordingHotkeys("recording_hotkeys_get"),
    grant: (granted) => recordingHotkeys("recording_hotkeys_grant", { granted }),
    set: (action, accelerator) =>
      recordingHotkeys("recording_hotkeys_set", { action, accelerator }),
    subscribe: (listener) =>
      listenToShell("recording-hotkeys:changed", ({ payload }) => {
        // An event has no caller to reject to, so a malformed payload is dropped and the listener
        // keeps its last state.
        const state = checkedRecordingHotkeys(payload);
        if (state) listener(state);
      }),
    onPressed: (listener) =>
      listenToShell("recording-hotkeys:pressed", ({ payload }) => {
        const action = checkedRecordingHotkeyAction(payload);
        if (action) listener(action);
      }),
  };
}

/**
 * Shared by read, grant and set, which all expect the full state as the answer. A rejection by the
 * shell itself passes through unchanged; the message below is for an answer that fails the check.
 */
async function recordingHotkeys(
  command: string,
  argument?: Readonly<Record<string, unknown>>,
): Promise<RecordingHotkeysState> {
  const state = checkedRecordingHotkeys(await invokeShell(command, argument));
  if (!state) throw new Error("Recording hotkeys are unavailable. Update and restart Zanvo.");
  return state;
}

export function zanvoNativeCaptureShortcutPort(mode: unknown): CaptureShortcutPort | null {
  if (!hasDesktopShell()) return null;
  const read = async (): Promise<unknown> => {
    try {
      // The await keeps a rejection inside this try. Returning the bare promise would let the
      // shell's own error past the catch.
      return await invokeShell("capture_shortcut_get", { mode });
    } catch {
      throw new Error("Capture shortcut settings are unavailable. Update and restart Zanvo.");
    }
  };
  return {
    read,
    async write(accelerator) {
      try {
        return await invokeShell("capture_shortcut_set", { accelerator, mode });
      } catch (error) {
        throw new Error(
          shellRefusal(error) ??
            "The capture shortcut could not be changed. Update and restart Zanvo.",
        );
      }
    },
    async subscribe(listener) {
      let active = true;
      // Numbers the change events so that a slow read can tell whether a newer change has
      // overtaken it.
      let latestChange = 0;
      const end = await listenToShell("capture-shortcut:changed", () => {
        latestChange += 1;
        const change = latestChange;
        // The event serves only as a signal, and the value is read again for this port's mode. A
        // failed read is swallowed, so the listener hears nothing for that change.
        read().then(
          (shortcut) => {
            // Reads may finish out of order. With two events, the read for change 2 is reported,
            // and the one for change 1 is dropped even if it finishes last, as 1 is no longer the
            // latest.
            if (active && change === latestChange) listener(shortcut);
          },
          () => undefined,
        );
      });
      return () => {
        // Ending the shell subscription does not stop a read already under way, so this flag
        // silences its result.
        active = false;
        end();
      };
    },
  };
}

/**
 * The shell's own reason for rejecting a shortcut. Null for the error of a shell too old to know
 * the command, which would mean nothing to the user.
 */
function shellRefusal(error: unknown): string | null {
  // A command may fail with an Error or with a bare string. Anything else, or an empty text, gives
  // null and so the caller's general message.
  const text = error instanceof Error ? error.message : error;
  if (typeof text !== "string" || text === "") return null;
  // The match ignores case and spans line breaks. "Command set_it not found" gives null, while
  // "Alt+R is taken by another app." is returned as it is.
  return /capture_shortcut|__tauri|command.*not found|not allowed/is.test(text) ? null : text;
}

export function zanvoNativePaletteShortcutPort(): PaletteShortcutPort | null {
  if (!hasDesktopShell()) return null;
  return { read: zanvoNativePaletteShortcutStatus, write: zanvoNativeSetPaletteShortcut };
}

/** Null outside the shell. */
export async function zanvoNativePaletteShortcutStatus(): Promise<unknown> {
  return hasDesktopShell() ? invokeShell("palette_shortcut_get") : null;
}

/**
 * Has no shell check of its own, unlike the status function above. The palette port hands it out
 * only inside the shell.
 */
export function zanvoNativeSetPaletteShortcut(accelerator: unknown): Promise<unknown> {
  return invokeShell("palette_shortcut_set", { accelerator });
}
