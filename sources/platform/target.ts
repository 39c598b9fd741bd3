import { Platform } from "react-native";
import { buildSettings } from "./buildSettings";

/** Where this client runs. Nothing else in the tree asks the device for it. */
export type ClientTarget = "phone" | "browser" | "desktop";

/** True on a real phone, where the native libraries are. */
export const isNativeBuild = Platform.OS !== "web";

/**
 * Read at the time of use, since the desktop shell puts its markers into the page. The browser build
 * can be made to run as the phone, so that the phone's screens can be tried on a computer.
 */
export function clientTarget(): ClientTarget {
  if (isNativeBuild || buildSettings.runAsPhone) return "phone";
  return hasDesktopShell() ? "desktop" : "browser";
}

/** Either of the shell's two markers is on the window. A worker has no window and so no shell. */
export function hasDesktopShell(): boolean {
  const page = (globalThis as { window?: object }).window;
  return page !== undefined && ("__TAURI_INTERNALS__" in page || "__TAURI__" in page);
}
