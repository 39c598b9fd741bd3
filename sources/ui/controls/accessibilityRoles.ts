import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { AccessibilityRole } from "react-native";

/** What the phone's accessibility service takes as it is. */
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

/**
 * A control's role as the platform takes it, which is the running one unless named. The phone rejects a
 * role that it does not know, so such a control carries none there.
 */
export function platformAccessibilityRole(
  role: string | null | undefined,
  platform: string = isNativeBuild ? "android" : "web",
): AccessibilityRole | undefined {
  if (!role) return undefined;
  const accepted =
    platform === "web" || PHONE_ROLES.has(role) ? role : NEAREST_PHONE_ROLES.get(role);
  // The toolkit's type lists fewer roles than its platforms take.
  return accepted as AccessibilityRole | undefined;
}
