/*
 * Draws a page's tabs as a horizontal strip with a chevron on each side that hides tabs, and also
 * the row that holds the navigation under the title bar. Layout, content-size and scroll events
 * feed widths and an offset into state, from which the chevrons are worked out. Refs hold the
 * newest offset, the offset left by the last reveal and the measured tab bounds. With them, layout
 * effects can reveal the active tab without waiting for a render and can tell the user's scrolling
 * from their own.
 */
import { revealOnKeyboardFocus } from "@zanvo/zoda/ui/controls/revealOnKeyboardFocus";
import { Slot } from "@zanvo/zoda/ui/controls/slot";
import { IconButton, Interactive } from "@zanvo/zoda/ui/controls/uiKit";
import { DESKTOP_TITLE_BAR_HEIGHT } from "@zanvo/zoda/ui/pageLayout/shellHost/desktopTitleBarMetrics";
import {
  type SharedShellPresentation,
  type SharedShellTab,
  useSidebarSectionsHosted,
} from "@zanvo/zoda/ui/pageLayout/shellHost/sharedShellHost";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { TAB_FONT_SIZE, TAB_GAP } from "@zanvo/zoda/ui/tokens/controlMetrics";
import { PAGE_GUTTER } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import {
  type ComponentProps,
  type ReactElement,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { type LayoutChangeEvent, ScrollView, StyleSheet, Text, View } from "react-native";
import { CS } from "../layoutPresets";
import { SIDEBAR_WIDTH, variableLength } from "../styleVariables";
import {
  type PresentationProps,
  sharedShellTabsOnSecondRow,
  usePresentationOrPublished,
} from "./navigationPlacement";
import { hiddenTabSides, offsetAfterStep, offsetRevealing, type TabBounds } from "./tabStripScroll";

/**
 * Used both for the row's minimum height and for the tabs in it, so that the tabs fill the row and
 * the indicator sits on its bottom edge.
 */
export const SHARED_SHELL_TABS_ROW_HEIGHT = 40;

export interface SharedShellTabStripProps {
  readonly presentation: SharedShellPresentation;
  readonly height?: number;
  /**
   * Horizontal padding inside the scrolled content, so it counts towards the content width and
   * scrolls away with the tabs.
   */
  readonly inset?: number;
}

/** A page's tabs in one scrolling row that keeps the active tab in view. */
export function SharedShellTabStrip({
  presentation,
  height = DESKTOP_TITLE_BAR_HEIGHT,
  inset = 2,
}: SharedShellTabStripProps): ReactElement | null {
  const { tabs, title, activeTab, onTabChange } = presentation;
  // Must run before the empty check below: React needs the same hooks on every render, and the
  // tabs may come or go between renders.
  const { hidden, step, recordTab, scrollView, onStripLayout } = useStripScroll(presentation);
  if (!tabs?.length) return null;
  return (
    <View style={styles.strip} onLayout={onStripLayout}>
      {hidden.before && (
        <Slot>
          <IconButton
            icon="chevron-left"
            size="sm"
            accessibilityLabel="Show earlier navigation tabs"
            onPress={() => step(-1)}
          />
        </Slot>
      )}
      <ScrollView
        {...scrollView}
        horizontal
        showsHorizontalScrollIndicator={false}
        scrollEventThrottle={16}
        role="tablist"
        aria-label={`${title} navigation`}
        style={styles.scrollArea}
        contentContainerStyle={[styles.tabs, { minHeight: height, paddingHorizontal: inset }]}
      >
        {tabs.map((tab) => (
          <StripTab
            key={tab.id}
            tab={tab}
            height={height}
            selected={tab.id === activeTab}
            onPress={() => onTabChange?.(tab.id)}
            onLayout={({ nativeEvent }) => recordTab(tab.id, nativeEvent.layout)}
          />
        ))}
      </ScrollView>
      {hidden.after && (
        <Slot>
          <IconButton
            icon="chevron-right"
            size="sm"
            accessibilityLabel="Show more navigation tabs"
            onPress={() => step(1)}
          />
        </Slot>
      )}
    </View>
  );
}

/**
 * Three widths are tracked because they change for different reasons. The strip follows its
 * surroundings, the content follows the tabs, and the visible part also changes when a chevron
 * comes or goes. A change of the first two always asks for the active tab to be revealed; a change
 * of the visible width does so only if nobody has scrolled since the last reveal.
 */
function useStripScroll({ product, title, activeTab = "" }: SharedShellPresentation) {
  const view = useRef<ScrollView>(null);
  const [stripWidth, setStripWidth] = useState(0);
  const [visibleWidth, setVisibleWidth] = useState(0);
  const [contentWidth, setContentWidth] = useState(0);
  const [offset, setOffset] = useState(0);
  // Revealing a tab must not wait for the render that follows a scroll event.
  const latestOffset = useRef(0);
  // Where the last reveal left the view. If `latestOffset` is more than 1 pixel away from it, the
  // strip has been scrolled since.
  const revealedOffset = useRef(0);
  // Filled by each tab's layout event. It is a ref because a new measurement need not cause a
  // render by itself.
  const tabBounds = useRef(new Map<string, TabBounds>());

  const recordOffset = useCallback((x: number) => {
    latestOffset.current = x;
    setOffset(x);
  }, []);

  // Writes the new offset to the ref at once, because the scroll event that confirms it comes
  // later. The revealed offset is stored even when nothing moves or the tab has no bounds yet, so
  // the current position becomes the baseline for the next comparison.
  function revealActiveTab(): void {
    const bounds = tabBounds.current.get(activeTab);
    const x = bounds
      ? offsetRevealing({ visibleWidth, contentWidth, offset: latestOffset.current }, bounds)
      : null;
    if (x !== null) {
      latestOffset.current = x;
      view.current?.scrollTo({ x, animated: false });
    }
    revealedOffset.current = latestOffset.current;
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: another page starts at its first tab
  useLayoutEffect(() => {
    // React runs a component's layout effects in the order they are declared. When the page and
    // its active tab change together, the view first returns to 0 and the tab is then revealed
    // from there; in the reverse order this reset would undo the reveal.
    view.current?.scrollTo({ x: 0, animated: false });
    recordOffset(0);
    revealedOffset.current = 0;
  }, [product, title, recordOffset]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only these changes reveal the tab
  useLayoutEffect(revealActiveTab, [activeTab, contentWidth, stripWidth]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new visible width is the trigger
  useLayoutEffect(() => {
    // The user's own scrolling shows or hides a chevron, which changes the visible width.
    // Revealing the active tab then would undo that scroll.
    if (Math.abs(latestOffset.current - revealedOffset.current) <= 1) revealActiveTab();
  }, [visibleWidth]);

  const scroll = { visibleWidth, contentWidth, offset };
  const events: ComponentProps<typeof ScrollView> = {
    onLayout: ({ nativeEvent }) => setVisibleWidth(nativeEvent.layout.width),
    onContentSizeChange: setContentWidth,
    onScroll({ nativeEvent }) {
      // A chevron that hides widens the view, and the browser may clamp the offset before it reports
      // the new layout. With the old width, that offset would bring the chevron back over the last tab.
      setVisibleWidth(nativeEvent.layoutMeasurement.width);
      recordOffset(nativeEvent.contentOffset.x);
    },
  };
  return {
    hidden: hiddenTabSides(scroll),
    onStripLayout: ({ nativeEvent }: LayoutChangeEvent) => setStripWidth(nativeEvent.layout.width),
    scrollView: { ...events, ref: view },
    // Leaves `revealedOffset` alone, so a chevron press counts as the user's own scroll. The
    // scroll events of the animation update the offset, and a later change of visible width does
    // not pull the view back.
    step: (direction: -1 | 1) =>
      view.current?.scrollTo({ x: offsetAfterStep(scroll, direction), animated: true }),
    // Layout events can arrive after the effects have run. The active tab is therefore revealed
    // again once its own bounds are known, while the other tabs only store theirs.
    recordTab(id: string, bounds: TabBounds): void {
      tabBounds.current.set(id, bounds);
      if (id === activeTab) revealActiveTab();
    },
  };
}

interface StripTabProps {
  readonly tab: SharedShellTab;
  readonly height: number;
  readonly selected: boolean;
  readonly onPress: () => void;
  readonly onLayout: (event: LayoutChangeEvent) => void;
}

/** A centred tab stays clear of the chevrons that scrolling brings up. */
const centerOnKeyboardFocus = revealOnKeyboardFocus({ block: "nearest", inline: "center" });

/**
 * The rest props are `onPress` and `onLayout`. Both go to the outer element, so the bounds that
 * the strip records cover the whole tab and not just its label.
 */
function StripTab({ tab, height, selected, ...events }: StripTabProps): ReactElement {
  const { text, muted, textFaint, accent } = useZodaTheme();
  // A disabled tab gets the faint colour instead, even when it is selected.
  const enabledColor = selected ? text : muted;
  return (
    <Interactive
      {...events}
      role="tab"
      aria-label={tab.label}
      aria-selected={selected}
      disabled={tab.disabled}
      onFocus={centerOnKeyboardFocus}
      style={[styles.tab, { minHeight: height }]}
    >
      <View>
        {/* Reserves the width of the heavier selected label, so that selecting a tab moves no other. */}
        <Text aria-hidden style={[styles.label, styles.selectedLabel, styles.placeholder]}>
          {tab.label}
        </Text>
        <Text
          style={[
            styles.label,
            selected && styles.selectedLabel,
            styles.overPlaceholder,
            { color: tab.disabled ? textFaint : enabledColor },
          ]}
        >
          {tab.label}
        </Text>
      </View>
      {selected && (
        <View
          testID={`shared-shell-tab-indicator-${tab.id}`}
          style={[styles.indicator, { backgroundColor: accent }]}
        />
      )}
    </Interactive>
  );
}

/** The row under the title bar. It holds the page's navigation when a breadcrumb takes the bar. */
export function SharedShellTabsRow(props: PresentationProps): ReactElement | null {
  const presentation = usePresentationOrPublished(props);
  const sidebarHostsSections = useSidebarSectionsHosted();
  // The title bar leaves the navigation out under this same condition. A missing breadcrumb, a
  // hidden page header, or tabs hosted by the sidebar with no separate navigation each give null.
  if (!presentation || !sharedShellTabsOnSecondRow(presentation, sidebarHostsSections)) return null;
  return (
    <View
      testID="shared-shell-tabs-row"
      style={[styles.tabsRow, variableLength("marginLeft", SIDEBAR_WIDTH)]}
    >
      {presentation.navigation ? (
        <View style={[CS.fillMinW, CS.row]}>{presentation.navigation}</View>
      ) : (
        <SharedShellTabStrip
          presentation={presentation}
          height={SHARED_SHELL_TABS_ROW_HEIGHT}
          inset={0}
        />
      )}
    </View>
  );
}

/**
 * The scroll area does not grow, so the right chevron follows directly after the last tab. It may
 * shrink below its content, which is what makes it scroll. The negative outline offset keeps a
 * tab's focus ring inside the area, whose edges would clip it.
 */
const styles = StyleSheet.create({
  strip: { ...CS.fillMinW, ...CS.row, alignSelf: "stretch", pointerEvents: "box-none" },
  scrollArea: { flexGrow: 0, flexShrink: 1, minWidth: 0, alignSelf: "stretch" },
  tabs: { alignItems: "stretch", gap: TAB_GAP },
  tab: { flexShrink: 0, justifyContent: "center", outlineOffset: -2 },
  label: { ...Typography.text(TAB_FONT_SIZE), fontWeight: "400" },
  selectedLabel: { fontWeight: "500" },
  placeholder: { opacity: 0 },
  overPlaceholder: { position: "absolute", top: 0, left: 0 },
  indicator: { position: "absolute", left: 0, right: 0, bottom: 0, height: 2 },
  tabsRow: {
    flexDirection: "row",
    minHeight: SHARED_SHELL_TABS_ROW_HEIGHT,
    paddingHorizontal: PAGE_GUTTER,
    zIndex: 2,
  },
});
