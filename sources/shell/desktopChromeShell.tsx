/*
 * Surrounds a page with a title bar, a tab row and a sidebar rail, as far as the page's
 * registrations and the current path allow. Each `DesktopChromeShell` owns one registry and hands
 * it to its children through context; what they register lands in the registry's stores.
 * `WindowChrome` is a sibling of the content and subscribes to those stores, so a new mode, status
 * or navigation element redraws the chrome without the page. The overlay flag is read one level
 * higher, because it also changes how the content is stacked.
 */
import { useAppBrand } from "@zanvo/zoda/desktop/brandMark";
import { isZanvoNativeAvailable, zanvoNativeOpenManager } from "@zanvo/zoda/desktop/desktopShell";
import { productMarks } from "@zanvo/zoda/desktop/productMarks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { loadDesktopShell } from "@zanvo/zoda/platform/desktopShell";
import { router, useCurrentPath } from "@zanvo/zoda/platform/router";
import { DESKTOP_TITLE_BAR_HEIGHT } from "@zanvo/zoda/ui/pageLayout/shellHost/desktopTitleBarMetrics";
import {
  useSharedShellGlobalActions,
  useSharedShellPresentation,
  useSharedShellTopRowItems,
  useSharedShellTopRowLeft,
} from "@zanvo/zoda/ui/pageLayout/shellHost/sharedShellHost";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import {
  Fragment,
  memo,
  type ReactElement,
  type ReactNode,
  useEffect,
  useMemo,
  useState,
} from "react";
import { StyleSheet, View } from "react-native";
import {
  ChromeManagerContext,
  type ChromeRegistry,
  ChromeRegistryContext,
  createChromeRegistry,
  type DesktopChromeManager,
  effectiveChromeMode,
} from "./chromeRegistrations";
import { SharedShellContextualHeader } from "./header/sharedShellContextualHeader";
import { SharedShellTabsRow } from "./header/sharedShellTabStrip";
import { CS } from "./layoutPresets";
import { ShellSafeArea } from "./shellSafeArea";
import { SIDEBAR_WIDTH, variableColor, variableLength } from "./styleVariables";
import { DesktopTitleBar } from "./titleBar/desktopTitleBar";

const MANAGER_PATH = "/desktop";
/**
 * Both the label of a window and the first segment of a path; either one removes the chrome.
 */
const LIVE_SESSIONS = "live-sessions";

export interface DesktopChromeShellProps {
  readonly children?: ReactNode;
  /**
   * Replaces the default window title.
   */
  readonly title?: string;
  /**
   * When false, the manager is reported as unavailable and `open` does nothing.
   */
  readonly showOpenManager?: boolean;
  /**
   * Takes the place of both the native call and the route.
   */
  readonly onOpenManager?: () => void;
}

/** The outermost frame of a page: window chrome in the desktop shell, a plain safe area elsewhere. */
export const DesktopChromeShell = memo(function DesktopChromeShell({
  children,
  title,
  showOpenManager = true,
  onOpenManager,
}: DesktopChromeShellProps): ReactElement {
  // Passed as a function so that the registry is created once per shell. A new one on a later
  // render would lose what the page has registered.
  const [registry] = useState(createChromeRegistry);
  const overlayActive = useStore(registry.overlayActive);
  const { isDesktop, windowLabel } = useShellWindow();

  // Memoized because it is a context value: a new object on each render would redraw every
  // component that reads it.
  const manager = useMemo<DesktopChromeManager>(
    () => ({
      available: showOpenManager,
      open() {
        // Repeated here because callers can reach `open` without looking at `available`.
        if (!showOpenManager) return;
        if (onOpenManager) onOpenManager();
        else if (isDesktop) quietly(zanvoNativeOpenManager);
        else router.push(MANAGER_PATH);
      },
    }),
    [showOpenManager, onOpenManager, isDesktop],
  );

  // The manager context covers the chrome as well, the registry context only the page. While the
  // label is unknown the chrome is shown, so a live sessions window loses it only once the label
  // has loaded.
  return (
    <ShellSafeArea>
      <ChromeManagerContext value={manager}>
        <View style={CS.fill}>
          {isDesktop && windowLabel !== LIVE_SESSIONS && (
            <WindowChrome registry={registry} title={title} overlayActive={overlayActive} />
          )}
          <View
            testID="desktop-shell-content"
            style={[CS.fillMinH, { zIndex: overlayActive ? 10_000 : 1 }]}
          >
            <ChromeRegistryContext value={registry}>{children}</ChromeRegistryContext>
          </View>
        </View>
      </ChromeManagerContext>
    </ShellSafeArea>
  );
});

function useShellWindow(): { readonly isDesktop: boolean; readonly windowLabel?: string } {
  // The first render already uses the answer, so in the usual case the chrome does not appear
  // late.
  const [isDesktop, setIsDesktop] = useState(isZanvoNativeAvailable);
  const [windowLabel, setWindowLabel] = useState<string>();
  useEffect(() => {
    // The shell may inject its globals just after the first render.
    if (!isZanvoNativeAvailable()) return;
    setIsDesktop(true);
    // If loading fails, the label stays undefined and the window is treated like any other desktop
    // window.
    quietly(async () => setWindowLabel((await loadDesktopShell()).currentWindow().label));
  }, []);
  return { isDesktop, windowLabel };
}

interface WindowChromeProps {
  readonly registry: ChromeRegistry;
  readonly title: string | undefined;
  readonly overlayActive: boolean;
}

function WindowChrome({ registry, title, overlayActive }: WindowChromeProps): ReactElement | null {
  const mode = effectiveChromeMode(useStore(registry.modes));
  const statusItems = [...useStore(registry.extensionStatus)];
  const navigation = useStore(registry.navigation)?.element;
  // Cuts off the query and fragment, so "/desktop?tab=1" is compared as "/desktop".
  const path = useCurrentPath().replace(/[?#].*/, "");
  const brand = useAppBrand();
  const presentation = useSharedShellPresentation();
  const appTools = useSharedShellGlobalActions();
  const topRowItems = useSharedShellTopRowItems();
  const leftCell = useSharedShellTopRowLeft();

  // Matches whole path segments: "/desktop/x" lies within "/desktop", but "/desktops" does not.
  const isWithin = (root: string): boolean => path === root || path.startsWith(`${root}/`);
  // Must stay below the hooks, which React requires to run in the same order on every render.
  if (mode === "hidden" || isWithin(`/${LIVE_SESSIONS}`)) return null;
  const isManager = isWithin(MANAGER_PATH);
  const isFull = mode === "full";
  // Gives false and not an empty array when nothing is registered. The ids serve as keys, so an
  // item keeps its state when another one leaves.
  const extensionStatus =
    statusItems.length > 0 && statusItems.map(([id, item]) => <Fragment key={id}>{item}</Fragment>);
  // A published presentation takes precedence over an element registered through
  // `useDesktopChromeNavigation`. Outside full mode the title bar gets no tools, status, top row
  // items or left cell, and the rail and tab row are left out.
  return (
    <>
      {isFull && <DesktopZodaSidebarRail />}
      <DesktopTitleBar
        title={title ?? `Zanvo ${isManager ? "Manager" : productMarks[brand].name}`}
        showBrand={isManager && !leftCell}
        chromeMode={mode}
        appNavigation={
          presentation ? <SharedShellContextualHeader presentation={presentation} /> : navigation
        }
        overlayActive={overlayActive}
        {...(isFull && { appTools, extensionStatus, topRowItems, leftCell })}
      />
      {isFull && <SharedShellTabsRow presentation={presentation} />}
    </>
  );
}

/** Continues the page's sidebar behind the title bar. */
export function DesktopZodaSidebarRail(): ReactElement {
  const { chromeSurface, border } = useZodaTheme();
  // Both views take their position from `SIDEBAR_WIDTH`, so the line stays on the rail's edge when
  // the width changes.
  return (
    <>
      <View
        testID="desktop-code-sidebar-rail"
        style={[
          styles.rail,
          variableLength("width", SIDEBAR_WIDTH),
          { backgroundColor: chromeSurface },
        ]}
      />
      <View
        testID="desktop-code-sidebar-divider"
        style={[
          styles.divider,
          variableLength("left", SIDEBAR_WIDTH),
          { backgroundColor: variableColor("--zanvo-code-sidebar-divider-color", border) },
        ]}
      />
    </>
  );
}

/**
 * The margin of -1 pulls the divider, 1 wide, back inside the rail's width. Its z-index of 30 lies
 * above the content's usual 1 but below the 10,000 used under an overlay, while the rail at 0
 * stays behind the content. Neither takes pointer events, so clicks reach what is underneath.
 */
const styles = StyleSheet.create({
  rail: { position: "absolute", top: 0, bottom: 0, left: 0, zIndex: 0, pointerEvents: "none" },
  divider: {
    position: "absolute",
    top: DESKTOP_TITLE_BAR_HEIGHT,
    bottom: 0,
    width: 1,
    marginLeft: -1,
    zIndex: 30,
    pointerEvents: "none",
  },
});
