import { Platform } from "react-native";
import { buildSettings } from "./buildSettings";

/** Where this client runs. Only this module detects it. */
export type ClientTarget = "phone" | "browser" | "desktop";

/** True on a real phone, where the native libraries are available. */
export const isNativeBuild = Platform.OS !== "web";

/**
 * Evaluated on each call, since the desktop shell injects its markers into the page. The browser
 * build can be set to run as the phone, to try the phone's screens on a computer.
 */
export function clientTarget(): ClientTarget {
  if (isNativeBuild || buildSettings.runAsPhone) return "phone";
  return hasDesktopShell() ? "desktop" : "browser";
}

/**
 * True if either of the shell's markers is on the window. Always false in a worker, which has no
 * window.
 */
export function hasDesktopShell(): boolean {
  const page = (globalThis as { window?: object }).window;
  return page !== undefined && ("__TAURI_INTERNALS__" in page || "__TAURI__" in page);
}
