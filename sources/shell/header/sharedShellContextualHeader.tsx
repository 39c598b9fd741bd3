/*
 * Lays out the current page's identity, navigation or breadcrumb, and actions as one row of the
 * title bar, all from a single presentation object. The outer component picks that object and may
 * render nothing. The row then applies the same placement rules as the tabs row under the bar, so
 * the navigation shows in only one of the two places. When the sidebar hosts the sections, or the
 * active tab merely repeats the title, a slot element can join the row; it is registered with the
 * shell host and shows a heading of its own while nothing else names the page.
 */
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { HeaderActionScope, useBreadcrumbTitleStyle } from "@zanvo/zoda/ui/controls/uiKit";
import { DESKTOP_TITLE_BAR_HEIGHT } from "@zanvo/zoda/ui/pageLayout/shellHost/desktopTitleBarMetrics";
import {
  activeTabLabel,
  normalizeTitle,
  type SharedShellPresentation,
  setSurfaceHeaderSlot,
  usePageHeaderShowsTitle,
  usePortaledHeaderActive,
  useSidebarActiveSectionLabel,
  useSidebarSectionsHosted,
} from "@zanvo/zoda/ui/pageLayout/shellHost/sharedShellHost";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { isValidElement, type ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { CS } from "../layoutPresets";
import {
  type PresentationProps,
  sharedShellHasTopNavigation,
  sharedShellTabsOnSecondRow,
  usePresentationOrPublished,
} from "./navigationPlacement";
import { SharedShellTabStrip } from "./sharedShellTabStrip";

/**
 * Below this window width the title gets the smaller limit when it shares the bar with navigation:
 * 1219 gives 112, 1220 gives 320.
 */
const WIDE_TITLE_BREAKPOINT = 1220;

/** The part of the title bar that belongs to the current page. */
export function SharedShellContextualHeader(props: PresentationProps): ReactElement | null {
  const presentation = usePresentationOrPublished(props);
  return presentation && !presentation.hidePageHeader ? (
    <HeaderRow presentation={presentation} />
  ) : null;
}

function HeaderRow({
  presentation,
}: {
  readonly presentation: SharedShellPresentation;
}): ReactElement {
  const { title, icon, tabs, actions, hideIdentity } = presentation;
  const titleStyle = useBreadcrumbTitleStyle();
  const titleLimit = useWindowSize().width < WIDE_TITLE_BREAKPOINT ? 112 : 320;
  const sidebarHostsSections = useSidebarSectionsHosted();
  const hasTopNavigation = sharedShellHasTopNavigation(presentation, sidebarHostsSections);
  // SharedShellTabsRow asks the same question with the same inputs and draws the navigation when
  // the answer is true. The two must stay in step, or the navigation shows twice or not at all.
  const usesSecondRow = sharedShellTabsOnSecondRow(presentation, sidebarHostsSections);
  const showsNavigation = hasTopNavigation && !usesSecondRow;
  const tabLabel = activeTabLabel(presentation);
  // An undefined label is ruled out first, so a page without an active tab label never counts as
  // repeating its title.
  const tabMatchesTitle =
    tabLabel !== undefined && normalizeTitle(tabLabel) === normalizeTitle(title);
  // With the sidebar hosting the sections, two tabs give true, while no tabs and a visible title
  // give false. PageSlotGroup draws the breadcrumb itself, which is why the row leaves out its own
  // BreadcrumbBox when this is true.
  const hasPageSlot =
    (sidebarHostsSections || tabMatchesTitle) && Boolean(tabs?.length || hideIdentity);
  return (
    <View
      testID="shared-shell-contextual-header"
      style={[styles.header, { gap: presentation.compactIdentity ? SPACING.sm : SPACING.xl }]}
    >
      {!hideIdentity && icon ? <View style={styles.icon}>{icon}</View> : null}
      {!hideIdentity && (
        <Text
          role="heading"
          numberOfLines={1}
          style={[
            titleStyle,
            styles.title,
            !hasTopNavigation && styles.growing,
            showsNavigation && { maxWidth: titleLimit },
          ]}
        >
          {title}
        </Text>
      )}
      {usesSecondRow && !hasPageSlot && <BreadcrumbBox presentation={presentation} />}
      {showsNavigation && (
        <View style={styles.navigation}>
          {presentation.navigation || <SharedShellTabStrip presentation={presentation} />}
        </View>
      )}
      {hasPageSlot && (
        <PageSlotGroup presentation={presentation} hasTopNavigation={hasTopNavigation} />
      )}
      {actions ? (
        <View style={styles.actions}>
          <HeaderActionScope>{actions}</HeaderActionScope>
        </View>
      ) : null}
    </View>
  );
}

/**
 * Returns null without a breadcrumb, so that no empty box adds another gap to the row.
 */
function BreadcrumbBox({
  presentation: { breadcrumb },
}: {
  readonly presentation: SharedShellPresentation;
}): ReactElement | null {
  return breadcrumb ? (
    <View testID="shared-shell-page-breadcrumb" style={styles.breadcrumb}>
      {breadcrumb}
    </View>
  ) : null;
}

/** The breadcrumb and the slot for a page's own header. The slot names the page when nothing else does. */
function PageSlotGroup({
  presentation,
  hasTopNavigation,
}: {
  readonly presentation: SharedShellPresentation;
  readonly hasTopNavigation: boolean;
}): ReactElement {
  const titleStyle = useBreadcrumbTitleStyle();
  const sectionLabel = useSidebarActiveSectionLabel();
  // The active tab comes first, then the sidebar's section, then the page title. `??` moves on
  // only past null or undefined.
  const label = activeTabLabel(presentation) ?? sectionLabel ?? presentation.title;
  const hasPortaledHeader = usePortaledHeaderActive();
  const pageShowsLabel = usePageHeaderShowsTitle(label);
  // One of these is enough to drop the label, which would otherwise repeat a name that is already
  // visible. Navigation on the second row counts too.
  const isNamedElsewhere =
    hasTopNavigation ||
    hasPortaledHeader ||
    pageShowsLabel ||
    breadcrumbIncludesTitle(presentation);
  return (
    <View style={[styles.slot, !hasTopNavigation && styles.growing]}>
      <BreadcrumbBox presentation={presentation} />
      <View
        ref={setSurfaceHeaderSlot}
        testID="shared-shell-page-slot"
        style={[styles.slot, styles.growing]}
      >
        {!isNamedElsewhere && (
          <Text role="heading" numberOfLines={1} style={[titleStyle, pointerEventStyles.none]}>
            {label}
          </Text>
        )}
      </View>
    </View>
  );
}

/**
 * The declared flag settles it at once. Otherwise the breadcrumb must be a React element with a
 * non-empty `currentLabel` prop; a plain string or an array fails `isValidElement`, so such a
 * breadcrumb needs the flag.
 */
function breadcrumbIncludesTitle({
  breadcrumb,
  breadcrumbIncludesTitle: declared,
}: SharedShellPresentation): boolean {
  return Boolean(
    declared ||
      (isValidElement<{ currentLabel?: string }>(breadcrumb) && breadcrumb.props.currentLabel),
  );
}

// Empty space and plain text let the pointer through to the title bar's drag region.
const styles = StyleSheet.create({
  header: { ...CS.fillMinW, ...CS.row, minHeight: 0, pointerEvents: "box-none" },
  icon: { alignItems: "center", justifyContent: "center" },
  title: { flexShrink: 1, minWidth: 72, pointerEvents: "none" },
  growing: { flexGrow: 1 },
  breadcrumb: { justifyContent: "center", flexShrink: 1, minWidth: 0 },
  navigation: {
    ...CS.fillMinW,
    ...CS.row,
    height: DESKTOP_TITLE_BAR_HEIGHT,
    overflow: "hidden",
    pointerEvents: "box-none",
  },
  slot: { ...CS.row, gap: SPACING.md, flexShrink: 1, minWidth: 0, pointerEvents: "box-none" },
  actions: { ...CS.row, gap: SPACING.xs, marginLeft: "auto" },
});
