/*
 * Renders the bar along the top of the window, from an optional left cell through the brand,
 * navigation or window title to the app tools and, with native chrome, the window buttons. The
 * main component combines its props with the chrome state, the stored window title and the number
 * of open overlays into one layout object. The sections and the backdrop all read that object, so
 * they agree on offsets, stacking and blocking. While an overlay is active, the navigation and app
 * tools stop taking input, but the window buttons keep working.
 */
import { useStore } from "@zanvo/zoda/lib/useStore";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { openOverlays, windowTitleBarHeight } from "@zanvo/zoda/ui/overlays/windowTitleBar";
import {
  DESKTOP_TITLE_BAR_HEIGHT,
  TITLE_BAR_ACTIONS_GUTTER,
} from "@zanvo/zoda/ui/pageLayout/shellHost/desktopTitleBarMetrics";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES } from "@zanvo/zoda/ui/tokens/typeScale";
import {
  memo,
  type ReactElement,
  type ReactNode,
  useLayoutEffect,
  useSyncExternalStore,
} from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { CS } from "../layoutPresets";
import { SIDEBAR_WIDTH, variableLength } from "../styleVariables";
import { getDesktopTitle, subscribeDesktopTitle } from "./desktopTitleStore";
import { type NativeDesktopChrome, useZanvoNativeDesktopChrome } from "./nativeDesktopChrome";
import { TitleBarBackdrop, type TitleBarLayout, titleBarBorderColor } from "./titleBarBackdrop";
import {
  TITLE_BAR_CONTROL_ICON_SIZE,
  TitleBarButton,
  WindowStateGlyph,
  ZanvoTrayMark,
} from "./titleBarControls";

export { DESKTOP_TITLE_BAR_NAV_ICON_SIZE } from "@zanvo/zoda/ui/pageLayout/shellHost/desktopTitleBarMetrics";

export const DESKTOP_TITLE_BAR_ICON_SIZE = TITLE_BAR_CONTROL_ICON_SIZE;
export const DESKTOP_TITLE_BAR_BUTTON_WIDTH = 42;
export const WEB_TITLE_BAR_ACTIONS_WIDTH = 362;
export const NATIVE_TITLE_BAR_ACTIONS_WIDTH = 499;

export interface DesktopTitleBarProps {
  readonly title?: string;
  readonly status?: string | null;
  /** Without the brand, the content starts after the sidebar and the window title may show. */
  readonly showBrand?: boolean;
  /** Replaces the tray mark. */
  readonly mark?: ReactNode;
  readonly appNavigation?: ReactNode;
  readonly extensionStatus?: ReactNode;
  readonly appTools?: ReactNode;
  readonly topRowItems?: ReactNode;
  readonly leftCell?: ReactNode;
  /** Renders the bar outside the desktop shell too. */
  readonly webChrome?: boolean;
  /**
   * Minimal mode drops the left cell, brand, navigation, window title and app tools. The backdrop
   * and any window buttons stay.
   */
  readonly chromeMode?: "full" | "minimal";
  readonly overlayActive?: boolean;
  /**
   * Leaves out the minimize and maximize buttons; the close button still shows whenever native
   * chrome is available.
   */
  readonly closeOnly?: boolean;
}

interface SectionProps {
  readonly bar: DesktopTitleBarProps;
  readonly layout: TitleBarLayout;
}

/**
 * `memo` compares props shallowly, so a caller that passes freshly created nodes renders the bar
 * again each time. The stores and hooks read inside cause their own updates, whatever the props
 * do.
 */
export const DesktopTitleBar = memo(function DesktopTitleBar(
  bar: DesktopTitleBarProps,
): ReactElement | null {
  // Navigation reads the same prop with the same default. If the two defaults differed, the
  // layout's offset would no longer match whether the brand is drawn.
  const { showBrand = true } = bar;
  const { border } = useZodaTheme();
  const chrome = useZanvoNativeDesktopChrome();
  const windowTitle = useSyncExternalStore(subscribeDesktopTitle, getDesktopTitle);
  const hasOpenOverlay = useStore(openOverlays) > 0;
  // Without native chrome the number of open overlays is ignored, and only the caller's prop can
  // block the bar.
  const overlayActive = bar.overlayActive || (chrome.available && hasOpenOverlay);
  useLayoutEffect(() => {
    if (!chrome.available) return;
    // Published only while native chrome is available, and set back to 0 when that ends or the bar
    // unmounts. Being a layout effect, it runs before the browser paints, so readers of the height
    // do not show a frame with the old value.
    windowTitleBarHeight.set(DESKTOP_TITLE_BAR_HEIGHT);
    return () => windowTitleBarHeight.set(0);
  }, [chrome.available]);
  // Comes after all the hooks, which must run on every render even when the bar draws nothing.
  if (!chrome.available && !bar.webChrome) return null;

  const isMinimal = bar.chromeMode === "minimal";
  // The brand excludes both the left cell and the session surface. With the brand, content starts
  // at the window's edge; without it, content starts after the sidebar. `overlayOverNative` is
  // narrower than `overlayActive`: it also needs native chrome, and it alone raises the bar from
  // 10 to 10,001 and fades the app tools.
  const layout: TitleBarLayout = {
    isMinimal,
    isSessionSurface: windowTitle?.surface === "session" && !showBrand,
    showsLeftCell: Boolean(bar.leftCell) && !isMinimal && !showBrand,
    overlayActive,
    overlayOverNative: overlayActive && chrome.available,
    leftOffset: showBrand ? "0px" : SIDEBAR_WIDTH,
  };
  const hasBorder = layout.isSessionSurface && !isMinimal && !layout.showsLeftCell;
  return (
    <View
      style={[
        styles.bar,
        { zIndex: layout.overlayOverNative ? 10_001 : 10 },
        hasBorder && { borderBottomWidth: 1, borderBottomColor: titleBarBorderColor(border) },
      ]}
    >
      <TitleBarBackdrop layout={layout} movesWindow={chrome.isTauri} />
      {layout.showsLeftCell && (
        <View
          testID="shared-shell-titlebar-left"
          style={[
            styles.leftCell,
            variableLength("minWidth", layout.leftOffset),
            contentTouches(layout),
          ]}
        >
          {bar.leftCell}
        </View>
      )}
      <Navigation bar={bar} layout={layout} windowTitle={windowTitle?.title} />
      <Actions bar={bar} layout={layout} chrome={chrome} />
    </View>
  );
});

/**
 * With `boxNone`, the gaps in a section let the pointer through to the backdrop behind it, while
 * the children can still be pressed. An active overlay turns the children off as well.
 */
function contentTouches({ overlayActive }: TitleBarLayout): ViewStyle {
  return overlayActive ? pointerEventStyles.none : pointerEventStyles.boxNone;
}

/** A browser still lets the keyboard and opted-in children through `pointerEvents: "none"`. */
function blockedByOverlay({ overlayActive }: TitleBarLayout): object {
  // `inert` is an HTML attribute, so native builds get only the aria flag.
  return { "aria-hidden": overlayActive, ...(!isNativeBuild && { inert: overlayActive }) };
}

function Navigation({
  bar,
  layout,
  windowTitle,
}: SectionProps & { readonly windowTitle?: string }): ReactElement {
  const { textBright } = useZodaTheme();
  const { showBrand = true, appNavigation } = bar;
  // The left cell already reserves the sidebar's width through its minimum width. Navigation
  // therefore takes the left margin only when that cell is absent; with both, its content would
  // start a sidebar's width too far right.
  const { isMinimal, isSessionSurface, showsLeftCell } = layout;
  // The window title gives way to page navigation and to the brand. Outside a session surface it
  // is also centred.
  const showsWindowTitle = !isMinimal && !appNavigation && !showBrand && windowTitle !== undefined;
  const padding = showBrand || isSessionSurface ? SPACING.md : SPACING["4xl"];
  return (
    <View
      testID="shared-shell-titlebar-navigation"
      {...blockedByOverlay(layout)}
      style={[
        styles.navigation,
        { paddingLeft: padding, paddingRight: showsLeftCell ? SPACING.xxs : padding },
        !showsLeftCell && variableLength("marginLeft", layout.leftOffset),
        showsWindowTitle && !isSessionSurface && styles.centred,
        contentTouches(layout),
      ]}
    >
      {!isMinimal && showBrand && <Brand {...bar} />}
      {!isMinimal && appNavigation}
      {showsWindowTitle && (
        <View testID="shared-shell-session-title" style={styles.windowTitle}>
          <ControlText
            size={FONT_SIZES.body}
            color={textBright}
            numberOfLines={1}
            style={styles.windowTitleText}
          >
            {windowTitle}
          </ControlText>
        </View>
      )}
    </View>
  );
}

/**
 * The title does not shrink but the status does, so in a narrow bar the status is cut short first.
 * A null mark falls back to the tray mark, while the default title replaces only undefined.
 */
function Brand({ mark, title = "Zanvo Zoda", status }: DesktopTitleBarProps): ReactElement {
  const { textBright, muted } = useZodaTheme();
  return (
    <View style={styles.brand}>
      {mark ?? <ZanvoTrayMark size={DESKTOP_TITLE_BAR_ICON_SIZE} />}
      <ControlText
        size={FONT_SIZES.body}
        color={textBright}
        numberOfLines={1}
        style={styles.brandTitle}
      >
        {title}
      </ControlText>
      {status ? (
        <ControlText
          size={FONT_SIZES.sm}
          color={muted}
          numberOfLines={1}
          style={styles.brandStatus}
        >
          {status}
        </ControlText>
      ) : null}
    </View>
  );
}

/**
 * The window buttons sit beside the inner group and not in it, because that group is what an
 * overlay hides from assistive technology, blocks and fades. Moving them inside would leave the
 * user unable to minimize or close the window while an overlay is open.
 */
function Actions({
  bar,
  layout,
  chrome,
}: SectionProps & { readonly chrome: NativeDesktopChrome }): ReactElement {
  // Used only without native chrome; next to the window buttons the smaller spacing applies.
  const webGutter = layout.showsLeftCell ? 22 : TITLE_BAR_ACTIONS_GUTTER;
  return (
    <View
      testID="shared-shell-titlebar-actions"
      style={[
        styles.actions,
        pointerEventStyles.auto,
        {
          zIndex: layout.overlayOverNative ? 10_002 : 20,
          paddingRight: chrome.available ? SPACING.sm : webGutter,
        },
      ]}
    >
      <View
        testID="shared-shell-titlebar-app-actions"
        {...blockedByOverlay(layout)}
        style={[
          styles.actions,
          layout.overlayOverNative && styles.faded,
          layout.overlayActive && pointerEventStyles.none,
        ]}
      >
        {!layout.isMinimal && (
          <>
            {bar.extensionStatus ? (
              <View
                testID="shared-shell-titlebar-extension-status"
                role="toolbar"
                aria-label="Extension status"
                style={styles.extensionStatus}
              >
                {bar.extensionStatus}
              </View>
            ) : null}
            {bar.appTools}
            {bar.topRowItems}
          </>
        )}
      </View>
      {chrome.available && !bar.closeOnly && (
        <>
          <TitleBarButton label="Minimize" icon="minus" onPress={chrome.minimize} />
          <TitleBarButton
            label={chrome.maximized ? "Restore down" : "Maximize"}
            onPress={chrome.maximizeToggle}
          >
            <WindowStateGlyph restore={chrome.maximized} />
          </TitleBarButton>
        </>
      )}
      {chrome.available && <TitleBarButton label="Close" icon="x" onPress={chrome.close} />}
    </View>
  );
}

/**
 * The bar and the text in it let the pointer through, so that a press on empty space or on a title
 * reaches the backdrop. The extension status is capped at 160 and clipped, which stops long
 * content from squeezing out the tools beside it.
 */
const styles = StyleSheet.create({
  bar: {
    flexDirection: "row",
    height: DESKTOP_TITLE_BAR_HEIGHT,
    minHeight: DESKTOP_TITLE_BAR_HEIGHT,
    pointerEvents: "box-none",
  },
  leftCell: { ...CS.row, zIndex: 3 },
  navigation: { ...CS.fillMinW, ...CS.rowGapM, zIndex: 3 },
  centred: { justifyContent: "center" },
  brand: { ...CS.rowGapM, flexShrink: 1, minWidth: 0, pointerEvents: "none" },
  brandTitle: { fontWeight: "600", flexShrink: 0 },
  brandStatus: { flexShrink: 1 },
  windowTitle: { ...CS.row, gap: SPACING.s, maxWidth: "55%", pointerEvents: "none" },
  windowTitleText: { flexShrink: 1, lineHeight: 17, fontWeight: "500" },
  actions: { ...CS.row, gap: SPACING.xxs },
  faded: { opacity: 0.1 },
  extensionStatus: {
    ...CS.row,
    justifyContent: "center",
    maxWidth: 160,
    flexShrink: 1,
    overflow: "hidden",
  },
});
