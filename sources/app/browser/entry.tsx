/** The entry of the browser and desktop builds. */
import "@zanvo/zoda/ui/theme/styleRuntimeSetup";

import { completeBrowserOpenRouterOAuthCallback } from "@zanvo/zoda/providers/signIn/openRouter/callbackPage";
import { OPENROUTER_CALLBACK_PATH_PREFIX } from "@zanvo/zoda/providers/signIn/openRouter/callbackProtocol";
import { constrainZodaViewport } from "@zanvo/zoda/shell/shellLayout";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { installSafeWebFontLoader } from "@zanvo/zoda/ui/controls/text/safeFontLoader";
import { startWithThemePref } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { createRoot } from "react-dom/client";
import { BrowserRoot } from "./browserRoot";

const root = document.getElementById("root");

if (window !== window.top) {
  // A page around the client could lead the pointer to "Allow" without showing what it allows.
  document.body.textContent = "Zanvo does not run inside another page. Open it in its own window.";
} else if (location.pathname.startsWith(OPENROUTER_CALLBACK_PATH_PREFIX)) {
  // This window is a provider's sign-in pop-up: it only hands the result to its opener.
  // Where it may not close itself afterwards, it must not ask for a reload.
  document.getElementById("late")?.remove();
  completeBrowserOpenRouterOAuthCallback();
} else if (root) {
  installSafeWebFontLoader();
  requireAimedPresses();
  startWithThemePref();
  constrainZodaViewport(document);
  createRoot(root).render(<BrowserRoot />);
}
