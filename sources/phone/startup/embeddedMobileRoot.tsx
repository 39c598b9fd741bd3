/*
 * Puts the start-up app inside the providers its screens rely on. The gesture root is outermost
 * because gesture handlers need it as an ancestor, and the keyboard provider sits inside the safe
 * area provider.
 */
import { KeyboardProvider } from "@zanvo/zoda/platform/keyboard";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { type ReactElement, type ReactNode, useState } from "react";
import { GestureHandlerRootView } from "react-native-gesture-handler";
import { SafeAreaProvider } from "react-native-safe-area-context";
import { PairedMobileBootstrapApp } from "./pairedMobileBootstrapApp";

export function EmbeddedMobileRoot(): ReactElement {
  return (
    <PhoneProviders>
      <PairedMobileBootstrapApp />
    </PhoneProviders>
  );
}

/** The gesture, safe area and keyboard providers that every phone screen needs. */
export function PhoneProviders({ children }: { readonly children: ReactNode }): ReactElement {
  // Read once, on the first render, so the root view keeps this value even if the theme's
  // background changes later.
  const [backgroundColor] = useState(() => ZODA_THEME.background);
  return (
    <GestureHandlerRootView style={{ flex: 1, backgroundColor }}>
      <SafeAreaProvider>
        <KeyboardProvider>{children}</KeyboardProvider>
      </SafeAreaProvider>
    </GestureHandlerRootView>
  );
}
