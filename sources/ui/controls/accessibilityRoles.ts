import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { AccessibilityRole } from "react-native";

/** The roles that Android's accessibility service accepts unchanged. */
const PHONE_ROLES: ReadonlySet<string> = new Set([
  "none",
  "button",
  "togglebutton",
  "link",
  "search",
  "image",
  "imagebutton",
  "keyboardkey",
  "text",
  "adjustable",
  "header",
  "summary",
  "alert",
  "checkbox",
  "combobox",
  "menu",
  "menubar",
  "menuitem",
  "progressbar",
  "radio",
  "radiogroup",
  "scrollbar",
  "spinbutton",
  "switch",
  "tab",
  "tablist",
  "timer",
  "list",
  "toolbar",
  "grid",
  "pager",
  "scrollview",
  "horizontalscrollview",
  "viewgroup",
  "webview",
  "drawerlayout",
  "slidingdrawer",
  "iconmenu",
]);

const NEAREST_PHONE_ROLES: ReadonlyMap<string, string> = new Map([
  ["menuitemradio", "radio"],
  ["menuitemcheckbox", "checkbox"],
]);

/** The role that a control gives its element, on the platform that this client runs on. */
export function roleOnThisPlatform(role: string | null | undefined): AccessibilityRole | undefined {
  return platformAccessibilityRole(role, isNativeBuild ? "android" : "web");
}

/**
 * Maps a role to one that the platform accepts. Android rejects unknown roles, so a role without an
 * equivalent becomes undefined there.
 */
export function platformAccessibilityRole(
  role: string | null | undefined,
  platform = "android",
): AccessibilityRole | undefined {
  if (!role) return undefined;
  const accepted =
    platform === "web" || PHONE_ROLES.has(role) ? role : NEAREST_PHONE_ROLES.get(role);
  // React Native's type lists fewer roles than its platforms accept.
  return accepted as AccessibilityRole | undefined;
}
