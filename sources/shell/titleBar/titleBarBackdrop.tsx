/** The layers behind the title bar's content: divider, glass, drag region and overlay scrim. */

import { appPlatform } from "@zanvo/zoda/appVersion/appVersion";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { ZODA_CHROME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { withAlpha } from "@zanvo/zoda/ui/tokens/colorConstants";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import { SESSION_RIGHT_INSET, variableColor, variableLength } from "../styleVariables";

/**
 * The share of the background colour that the glass keeps on a Mac. On other platforms
 * `desktopTitleBarGlassStyle` leaves the colour as it was passed.
 */
export const DESKTOP_CHROME_GLASS_OPACITY = 0.7;

/** Translucent on a Mac. An iPad also reports "macos", but has several touch points. */
export function desktopTitleBarGlassStyle(backgroundColor: string = ZODA_CHROME.background): {
  readonly backgroundColor: string;
} {
  // Only the test and the tint use the trimmed colour. A colour that fails the test is returned
  // untouched, surrounding spaces included.
  const color = backgroundColor.trim();
  // `navigator` is read only once the platform is "macos", so elsewhere it may be missing. A
  // browser that doesn't report touch points counts as having none.
  const isMac = appPlatform() === "macos" && (globalThis.navigator.maxTouchPoints ?? 0) <= 1;
  // Only a six-digit hex colour turns translucent: "#1a1a1a" gets an alpha of 0.7, while "#fff" or
  // an rgb() value comes back unchanged and stays as opaque as it was.
  return {
    backgroundColor:
      isMac && /^#[0-9a-f]{6}$/i.test(color)
        ? withAlpha(color, DESKTOP_CHROME_GLASS_OPACITY)
        : backgroundColor,
  };
}

export function titleBarBorderColor(fallback: string): string {
  return variableColor("--zanvo-code-titlebar-border-color", fallback);
}

/** The facts on which the title bar's layout depends. */
export interface TitleBarLayout {
  /**
   * Keeps the divider inside the bar, at bottom 0, even without a left cell. Otherwise the divider
   * hangs one pixel below.
   */
  readonly isMinimal: boolean;
  readonly isSessionSurface: boolean;
  /**
   * With a left cell, the drag region ignores `leftOffset` and spans the whole bar, and the glass
   * of a session runs to the right edge instead of stopping at the inset.
   */
  readonly showsLeftCell: boolean;
  readonly overlayActive: boolean;
  /** An overlay covers a native window, whose controls must stay usable above it. */
  readonly overlayOverNative: boolean;
  /** Where the bar's content starts, as a CSS length. */
  readonly leftOffset: string;
}

/**
 * Stacking follows `zIndex`, not the order of the elements: the divider (2) is rendered first but
 * lies above the drag region (1), and the scrim (4) lies above both.
 */
export function TitleBarBackdrop({
  layout,
  movesWindow,
}: {
  readonly layout: TitleBarLayout;
  /**
   * Marks the drag region for Tauri and keeps it receiving the pointer even while an overlay is
   * active.
   */
  readonly movesWindow: boolean;
}): ReactElement {
  const { border, background, overlay } = useZodaTheme();
  const { isMinimal, isSessionSurface, showsLeftCell } = layout;
  // Must come after `styles.layer` in a style array, as it replaces that style's `left: 0`.
  const fromOffset = variableLength("left", layout.leftOffset);
  return (
    <>
      {isSessionSurface && (
        <View
          testID="shared-shell-session-titlebar-divider"
          style={[
            styles.divider,
            fromOffset,
            {
              bottom: isMinimal || showsLeftCell ? 0 : -1,
              backgroundColor: showsLeftCell ? titleBarBorderColor(border) : border,
            },
          ]}
        />
      )}
      <View
        testID="shared-shell-titlebar-glass"
        style={[
          styles.layer,
          pointerEventStyles.none,
          fromOffset,
          isSessionSurface && !showsLeftCell && variableLength("right", SESSION_RIGHT_INSET),
          desktopTitleBarGlassStyle(background),
        ]}
      />
      <View
        testID="shared-shell-titlebar-drag-region"
        {...(movesWindow && { dataSet: { tauriDragRegion: "" } })}
        style={[
          styles.layer,
          styles.dragRegion,
          !showsLeftCell && fromOffset,
          layout.overlayActive && !movesWindow ? pointerEventStyles.none : pointerEventStyles.auto,
        ]}
      />
      {layout.overlayOverNative && (
        <View
          testID="shared-shell-titlebar-overlay-scrim"
          style={[styles.layer, styles.scrim, { backgroundColor: overlay }]}
        />
      )}
    </>
  );
}

const styles = StyleSheet.create({
  layer: { position: "absolute", top: 0, bottom: 0, left: 0, right: 0 },
  divider: { position: "absolute", right: 0, height: 1, zIndex: 2, pointerEvents: "none" },
  dragRegion: { zIndex: 1 },
  scrim: { zIndex: 4, pointerEvents: "none" },
});
