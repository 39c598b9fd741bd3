/** A page with one session's composer, which the browser test and the draft benchmark drive. */
import "@zanvo/zoda/ui/theme/styleRuntimeSetup";
import { createComposerHarness } from "@zanvo/zoda/app/composer/testing/composerHarness";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { startWithThemePref } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { View } from "react-native";

export const harness = createComposerHarness({ accountId: location.hash.slice(1) });

export function open(): void {
  startWithThemePref();
  document.body.style.margin = "0";
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const style = { height: innerHeight, backgroundColor: ZODA_THEME.background };
  flushSync(() => root.render(<View style={style}>{harness.screen()}</View>));
}

/** Milliseconds for one typed character at the caret, with its render and layout. */
export function timeKeystroke(keystrokes: number): number {
  const start = performance.now();
  for (let count = 0; count < keystrokes; count += 1) {
    flushSync(() => document.execCommand("insertText", false, count % 6 ? "a" : " "));
    document.body.getBoundingClientRect();
  }
  return (performance.now() - start) / keystrokes;
}
