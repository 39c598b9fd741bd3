import {
  isZanvoNativeAvailable,
  zanvoNativeGetWindowState,
  zanvoNativeOpenManager,
  zanvoNativeWindowClose,
  zanvoNativeWindowMaximizeToggle,
  zanvoNativeWindowMinimize,
} from "@zanvo/zoda/desktop/desktopShell";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { isRecord } from "@zanvo/zoda/lib/records";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { useEffect, useMemo, useState } from "react";

export interface NativeDesktopChrome {
  /** The window has no frame of its own, so the page must render its controls. */
  readonly available: boolean;
  readonly isTauri: boolean;
  readonly maximized: boolean;
  minimize(): void;
  maximizeToggle(): void;
  close(): void;
  openManager(): void;
}

/** The state and commands of the desktop shell's window. A failed command is ignored. */
export function useZanvoNativeDesktopChrome(): NativeDesktopChrome {
  const available = isZanvoNativeAvailable();
  const [maximized, setMaximized] = useState(false);
  const { width, height } = useWindowSize();

  // biome-ignore lint/correctness/useExhaustiveDependencies: the system can maximize the window too, which shows as a resize
  useEffect(() => {
    if (!available) return undefined;
    let isCurrent = true;
    quietly(async () => {
      const state = await zanvoNativeGetWindowState();
      if (isCurrent && isRecord(state) && typeof state.maximized === "boolean")
        setMaximized(state.maximized);
    });
    return () => {
      isCurrent = false;
    };
  }, [available, width, height]);

  return useMemo(
    () => ({
      available,
      isTauri: available,
      maximized,
      minimize: () => quietly(zanvoNativeWindowMinimize),
      maximizeToggle: () =>
        quietly(async () => setMaximized((await zanvoNativeWindowMaximizeToggle()).maximized)),
      close: () => quietly(zanvoNativeWindowClose),
      openManager: () => quietly(zanvoNativeOpenManager),
    }),
    [available, maximized],
  );
}
