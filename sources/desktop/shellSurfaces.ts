/**
 * Commands and events for the shell's extra surfaces: the lip at the screen's edge, the tools
 * palette, the live session mini window and the recorder. Each subscription resolves to an
 * unsubscribe function. Outside the shell a call rejects, unless its comment says otherwise.
 */
import { isFilledText, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { invokeShell, listenToShell, type ShellEvent } from "@zanvo/zoda/platform/desktopShell";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";

// The lip

/** Null outside the shell. */
export async function zanvoNativeLipSettings(): Promise<unknown> {
  return hasDesktopShell() ? invokeShell("lip_settings_get") : null;
}

export function zanvoNativeSetLipSettings(settings: UnknownRecord): Promise<unknown> {
  return invokeShell("lip_settings_set", settings);
}

/** Null outside the shell. */
export async function zanvoNativeScreenMatchSettings(): Promise<unknown> {
  return hasDesktopShell() ? invokeShell("screen_matches_settings_get") : null;
}

export function zanvoNativeSetScreenMatchSettings(settings: UnknownRecord): Promise<unknown> {
  return invokeShell("screen_matches_settings_set", settings);
}

/** Does nothing outside the shell. */
export async function zanvoNativeLipPublish(source: unknown, view: unknown): Promise<void> {
  if (hasDesktopShell()) await invokeShell("lip_publish", { source, view });
}

export async function zanvoNativeLipTakeoverTitle(
  sessionId: unknown,
  title: unknown,
): Promise<void> {
  await invokeShell("lip_takeover_title", { sessionId, title });
}

export function zanvoNativeSubscribeLipTakeoverSessions(
  listener: (sessionId: unknown) => void,
): Promise<() => void> {
  return listenToShell("lip:takeover-session", ({ payload }) => {
    if (isRecord(payload)) listener(payload.sessionId);
  });
}

export function zanvoNativeSubscribeLipCommands(
  listener: (command: unknown) => void,
): Promise<() => void> {
  return listenToShell("lip:command", ({ payload }) => listener(payload));
}

// The tools palette and the suite's own windows

export async function zanvoNativeToolsPaletteReady(): Promise<void> {
  await invokeShell("tools_palette_ready");
}

export async function zanvoNativeToolsPaletteHide(): Promise<void> {
  await invokeShell("tools_palette_hide");
}

export async function zanvoNativeSubscribeToolsPalette(
  onShow: (event: ShellEvent) => void,
  onHidden: (event: ShellEvent) => void,
): Promise<() => void> {
  const endShow = await listenToShell("tools-palette:show", onShow);
  try {
    const endHidden = await listenToShell("tools-palette:hidden", onHidden);
    return () => {
      endShow();
      endHidden();
    };
  } catch (error) {
    endShow();
    throw error;
  }
}

export function zanvoNativeSubscribeManagerOpenRequested(
  listener: (event: ShellEvent) => void,
): Promise<() => void> {
  return listenToShell("suite-manager-open-requested", listener);
}

export function zanvoNativeSubscribeWorkflowDesignerOpenRequested(
  listener: (event: ShellEvent) => void,
): Promise<() => void> {
  return listenToShell("suite-designer-open-requested", listener);
}

// The live session mini window

export interface LiveSessionMiniWindowState {
  readonly enabled: boolean;
  readonly ownerAccountId: unknown;
  readonly ownerRuntimeEpoch: unknown;
  readonly summaries: readonly unknown[];
}

export async function zanvoNativeSyncLiveSessionMiniWindow({
  enabled,
  ownerAccountId,
  ownerRuntimeEpoch,
  summaries,
}: LiveSessionMiniWindowState): Promise<void> {
  await invokeShell("sync_live_session_mini_window", {
    enabled,
    ownerAccountId,
    ownerRuntimeEpoch,
    summaries,
  });
}

export async function zanvoNativeHideLiveSessionMiniWindow(): Promise<void> {
  await invokeShell("hide_live_session_mini_window");
}

export function zanvoNativeGetLiveSessionSummaries(): Promise<unknown> {
  return invokeShell("get_live_session_summaries");
}

export function zanvoNativeSubscribeLiveSessionSummaries(
  listener: (summaries: readonly unknown[]) => void,
): Promise<() => void> {
  return listenToShell("live-session-summaries", ({ payload }) => {
    if (Array.isArray(payload)) listener(payload);
  });
}

export async function zanvoNativeOpenLiveSession(sessionId: unknown): Promise<void> {
  await invokeShell("open_live_session", { sessionId });
}

export function zanvoNativeSubscribeLiveSessionOpen(
  listener: (sessionId: string) => void,
): Promise<() => void> {
  return listenToShell("live-session-open", ({ payload }) => {
    if (isFilledText(payload)) listener(payload);
  });
}

// The recorder

export async function zanvoNativeOpenRecorderEntry(): Promise<void> {
  await invokeShell("recording_start_open");
}

export async function zanvoNativeClearRecorderEntry(): Promise<void> {
  await invokeShell("recording_start_take");
}

/**
 * Calls the listener for each recorder entry that this window takes, including one requested while
 * the window was starting. Taking an entry removes it from the shell, so subscribe only once: an
 * entry taken just before unsubscribing is lost.
 */
export async function zanvoNativeSubscribeRecorderEntry(listener: () => void): Promise<() => void> {
  let active = true;
  const takeEntry = async (): Promise<void> => {
    try {
      const taken = await invokeShell("recording_start_take");
      if (active && taken === true) listener();
    } catch {
      // The command failed, so no entry was taken.
    }
  };
  const end = await listenToShell("recording-start-open", takeEntry);
  void takeEntry();
  return () => {
    active = false;
    end();
  };
}
