import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { hasDesktopShell } from "./target";

/** An event as the shell delivers it. */
export interface ShellEvent {
  readonly event: string;
  readonly id: number;
  readonly payload: unknown;
}

export type ShellEventListener = (event: ShellEvent) => void;

export interface ShellWindow {
  readonly label: string;
  /** Listens for events addressed to this window. */
  listen(event: string, listener: ShellEventListener): Promise<() => void>;
}

export interface DesktopShell {
  invoke(command: string, argument?: UnknownRecord): Promise<unknown>;
  emit(event: string): Promise<void>;
  /** Listens for every event with this name, whichever window it is addressed to. */
  listen(event: string, listener: ShellEventListener): Promise<() => void>;
  currentWindow(): ShellWindow;
}

/** Imports the shell's library lazily, so that the phone and the browser never load it. */
export async function loadDesktopShell(): Promise<DesktopShell> {
  if (!hasDesktopShell()) throw new Error("This is only available in the Zanvo desktop app.");
  const [core, events, windows] = await Promise.all([
    import("@tauri-apps/api/core"),
    import("@tauri-apps/api/event"),
    import("@tauri-apps/api/window"),
  ]);
  return {
    invoke: (command, argument) => core.invoke(command, argument),
    emit: (event) => events.emit(event),
    listen: (event, listener) => events.listen(event, listener),
    currentWindow: windows.getCurrentWindow,
  };
}

export async function invokeShell(command: string, argument?: UnknownRecord): Promise<unknown> {
  const shell = await loadDesktopShell();
  return shell.invoke(command, argument);
}

export async function listenToShell(
  event: string,
  listener: ShellEventListener,
): Promise<() => void> {
  const shell = await loadDesktopShell();
  return shell.listen(event, listener);
}
