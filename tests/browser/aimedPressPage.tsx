/** A page with a button that takes only aimed presses, and with what can get in its way. */
import "@zanvo/zoda/ui/theme/styleRuntimeSetup";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { type ReactElement, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { ScrollView, StyleSheet, View } from "react-native";

// Runs when the module loads, before `open` draws any button.
requireAimedPresses();

/**
 * Importers see the current value of an exported `let`, so the tests can read the count after each
 * press.
 */
export let removals = 0;
/**
 * Set by each render of `Page`, so the obstacles that change its state work only after `open` has
 * drawn it.
 */
let change: (state: object) => void;

function Page(): ReactElement {
  const [{ hasNotice, isCovered }, setState] = useState({ hasNotice: false, isCovered: false });
  // `flushSync` puts the new layout into the document before the call returns. A press in the same
  // script run therefore meets the moved or uncovered button.
  change = (state) => flushSync(() => setState((before) => ({ ...before, ...state })));
  return (
    <View style={{ height: 400 }}>
      <ScrollView role="region" aria-label="List">
        <View style={{ height: hasNotice ? 240 : 200 }} />
        <Button label="Look" onPress={() => {}} />
        <Button label="Remove" variant="danger" onPress={() => (removals += 1)} />
        <View style={{ height: 2000 }} />
      </ScrollView>
      {isCovered && <View style={StyleSheet.absoluteFill} />}
    </View>
  );
}

export function open(): void {
  createRoot(document.body.appendChild(document.createElement("div"))).render(<Page />);
}

export const cover = () => change({ isCovered: true });

/**
 * The notice and the scroll both shift the button by 40 pixels, down and up respectively.
 */
export const obstacles = {
  "a notice that appears above it": () => change({ hasNotice: true }),
  "a list that scrolls by itself": () => document.querySelector("[role=region]")?.scrollBy(0, 40),
  "a picker that no longer covers it": () => change({ isCovered: false }),
  "a press on another button": () => press("Look"),
};

/**
 * `click()` ignores whatever covers the element, and a label that matches nothing is passed over
 * silently.
 */
export function press(label: string): void {
  document.querySelector<HTMLElement>(`[aria-label=${label}]`)?.click();
}
