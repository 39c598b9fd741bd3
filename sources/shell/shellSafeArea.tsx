/*
 * Applies the top and bottom window insets in one place and tells the components below through a
 * context flag. The wrapper pads its content and sets the flag; the insets hook reads the flag and
 * reports zeros there, so nested screens do not add the same padding again. On native builds the
 * wrapper also mounts a component that draws nothing and keeps the status bar in line with the
 * theme.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useWindowInsets, type WindowInsets } from "@zanvo/zoda/ui/overlays/windowInsets";
import { useActiveZodaTheme, useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { createContext, type ReactElement, type ReactNode, useContext, useEffect } from "react";
import { StatusBar, View } from "react-native";
import { CS } from "./layoutPresets";

/**
 * False by default, so a component outside the wrapper gets the real insets.
 */
const SafeAreaApplied = createContext(false);
/**
 * One shared object, so its identity stays the same between renders.
 */
const NO_INSETS: WindowInsets = { top: 0, bottom: 0, left: 0, right: 0 };

export function isNativeMobilePlatform(): boolean {
  return isNativeBuild;
}

/** Keeps its content clear of the system bars at the top and bottom, and colours them to match the theme. */
export function ShellSafeArea({ children }: { readonly children?: ReactNode }): ReactElement {
  const { background } = useZodaTheme();
  const { top, bottom } = useWindowInsets();
  return (
    <SafeAreaApplied value={true}>
      <View
        style={[CS.fill, { backgroundColor: background, paddingTop: top, paddingBottom: bottom }]}
      >
        {isNativeMobilePlatform() && <NativeSystemBarChrome />}
        {children}
      </View>
    </SafeAreaApplied>
  );
}

function NativeSystemBarChrome(): null {
  const theme = useActiveZodaTheme();
  const { background } = useZodaTheme();
  useEffect(() => {
    // The bar style names the colour of the icons and text, so a light theme needs dark content.
    StatusBar.setBarStyle(theme === "light" ? "dark-content" : "light-content");
    StatusBar.setBackgroundColor(background);
    StatusBar.setTranslucent(false);
  }, [theme, background]);
  return null;
}

export function useShellSafeAreaApplied(): boolean {
  return useContext(SafeAreaApplied);
}

/** The device's insets, or zeros inside a `ShellSafeArea`, which has applied them already. */
export function useZodaSafeAreaInsets(): WindowInsets {
  const insets = useWindowInsets();
  return useShellSafeAreaApplied() ? NO_INSETS : insets;
}
