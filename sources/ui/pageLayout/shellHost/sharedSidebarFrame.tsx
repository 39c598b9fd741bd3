/*
 * Lays out the sidebar as a row of outer content, strip and context column, with notices and a
 * footer underneath. The props pass whole from the frame to the column and on to its content,
 * which takes one of three forms: the notifications view alone, a stack whose body is clipped, or
 * the same stack inside one scroll view. With v2 blocks, the stack ends in measured blocks, and
 * the providers around the frame let the strip read their heights and its own width.
 */
import type { ReactElement, ReactNode } from "react";
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { boxStyles } from "../boxStyles";
import {
  ALIGNMENT_TEST_IDS,
  SHELL_ACCOUNT_ROW_HEIGHT,
  SHELL_DIVIDER,
  SHELL_FIXED_MIN_HEIGHT,
  SHELL_LIST_HEADER_HEIGHT,
  SHELL_PROJECT_ROW_HEIGHT,
  SHELL_STRIP_WIDTH,
  sidebarTone,
} from "./shellAlignment";
import { MeasuredBlock, ShellAlignmentProvider } from "./shellAlignmentScope";
import { ShellStripWidthProvider } from "./shellStripWidth";

export { SharedSidebarHeader } from "./sharedSidebarHeader";
export { SHELL_PROJECT_ROW_HEIGHT, sidebarHeaderHeight } from "./shellAlignment";

/** The blocks at the bottom of the sidebar whose heights the strip follows. */
export interface SharedSidebarV2Blocks {
  readonly notices?: ReactNode;
  readonly legacyNotices?: ReactNode;
  readonly fixedBlock?: ReactNode;
  /**
   * Falls back to SHELL_FIXED_MIN_HEIGHT only when left out; an explicit 0 is kept.
   */
  readonly fixedBlockMinHeight?: number;
  /** The account row. */
  readonly bottomRow?: ReactNode;
}

export interface SharedSidebarFrameProps {
  /**
   * Anything but "right" gives the left layout.
   */
  readonly side?: "left" | "right";
  readonly strip?: ReactNode;
  /** Stands between the window's edge and the strip. */
  readonly outer?: ReactNode;
  /** Covers the context column. */
  readonly panel?: ReactNode;
  /**
   * Counted from the top of the sidebar body, and 0 when left out.
   */
  readonly panelTopInset?: number;
  readonly header?: ReactNode;
  readonly searchRow?: ReactNode;
  readonly projectRow?: ReactNode;
  readonly sectionRows?: ReactNode;
  readonly listHeader?: ReactNode;
  readonly children?: ReactNode;
  /**
   * Spans the full width under the body and scrolls by itself, unlike the v2 notices, which are
   * measured blocks inside the context column.
   */
  readonly notices?: ReactNode;
  readonly footer?: ReactNode;
  readonly contextFooter?: ReactNode;
  /** A hidden context column stays mounted. */
  readonly contextVisible?: boolean;
  /**
   * Without a width the column takes the fill style instead.
   */
  readonly contextWidth?: number;
  readonly style?: StyleProp<ViewStyle>;
  /**
   * Applied before the v2 background and the hidden style, so it can override neither.
   */
  readonly contextStyle?: StyleProp<ViewStyle>;
  /**
   * Applied after the clipping style, so it can override that.
   */
  readonly bodyStyle?: StyleProp<ViewStyle>;
  /**
   * Its presence alone, even as an empty object, switches on the bottom blocks, the providers, the
   * sidebar tone and the fixed project row, and drops the rail divider.
   */
  readonly v2?: SharedSidebarV2Blocks;
  /** Replaces everything below the project row. */
  readonly notificationsView?: ReactNode;
  /** Scrolls everything below the project row as one. */
  readonly scrollContext?: boolean;
}

/** The shell's permanent sidebar: a narrow strip beside a context column. */
export function SharedSidebarFrame(props: SharedSidebarFrameProps): ReactElement {
  const { strip, outer, panel, notices, v2 } = props;
  const { chromeSurface, line } = useZodaTheme();
  const side = props.side === "right" ? rightSide : leftSide;
  // The divider is drawn only where a strip stands beside a visible context column, with neither
  // outer content nor v2 blocks. The panel follows the column in the body and is positioned
  // absolutely, so opening it does not resize the column.
  const frame = (
    <View testID="permanent-sidebar-frame" style={[boxStyles.fill, props.style]}>
      <View testID="permanent-sidebar-body" style={[boxStyles.fill, side.body]}>
        {outer}
        {strip}
        <ContextColumn {...props} />
        {panel ? (
          <View
            testID="shared-sidebar-panel"
            style={[
              styles.panel,
              side.panel,
              { top: props.panelTopInset ?? 0, backgroundColor: chromeSurface, borderColor: line },
            ]}
          >
            {panel}
          </View>
        ) : null}
        {strip && props.contextVisible && !outer && !v2 ? (
          <View style={[styles.railDivider, side.railDivider, { backgroundColor: line }]} />
        ) : null}
      </View>
      {notices ? (
        <ScrollView
          testID="shared-sidebar-notices"
          nestedScrollEnabled
          keyboardShouldPersistTaps="handled"
          style={styles.notices}
        >
          {notices}
        </ScrollView>
      ) : null}
      {props.footer}
    </View>
  );
  // The providers must enclose the whole frame, since the strip and the blocks that it follows sit
  // in different branches of it. A missing strip is published as width 0.
  if (!v2) return frame;
  return (
    <ShellAlignmentProvider>
      <ShellStripWidthProvider value={strip ? SHELL_STRIP_WIDTH : 0}>
        {frame}
      </ShellStripWidthProvider>
    </ShellAlignmentProvider>
  );
}

/**
 * The hidden style comes last and sets display to none, so a hidden column keeps its state and
 * shows again without mounting anew. The project row has only a minimum height by default; with v2
 * it gets exactly that height and is raised above its neighbours.
 */
function ContextColumn(props: SharedSidebarFrameProps): ReactElement {
  const { contextWidth, searchRow, projectRow, v2 } = props;
  const palette = useZodaTheme();
  return (
    <View
      testID="shared-sidebar-context"
      style={[
        contextWidth === undefined ? boxStyles.fill : { width: contextWidth },
        props.contextStyle,
        v2 && { backgroundColor: sidebarTone(palette) },
        !props.contextVisible && styles.hidden,
      ]}
    >
      {props.header}
      {searchRow ? (
        <View testID="shared-sidebar-search-slot" style={styles.fixedRow}>
          {searchRow}
        </View>
      ) : null}
      {projectRow ? (
        <View
          testID={ALIGNMENT_TEST_IDS.project.sidebar}
          style={[styles.projectRow, v2 && [styles.fixedRow, styles.raised]]}
        >
          {projectRow}
        </View>
      ) : null}
      <ContextContent {...props} />
      {props.contextFooter}
    </View>
  );
}

/**
 * The notifications view takes precedence over the rest, so while it shows, the section rows, the
 * list and the v2 blocks are unmounted, not merely covered.
 */
function ContextContent(props: SharedSidebarFrameProps): ReactElement {
  const { notificationsView, sectionRows, listHeader, scrollContext = false, v2 } = props;
  if (notificationsView)
    return (
      <View testID="shared-sidebar-notifications-view" style={styles.clippedFill}>
        {notificationsView}
      </View>
    );
  // Unscrolled, the body takes the height left over and clips, which pushes the blocks to the
  // bottom. Scrolled, the body keeps its natural height and the empty growing view takes any spare
  // height, so short content still leaves the blocks at the bottom.
  const stack = (
    <>
      {sectionRows ? <View testID={ALIGNMENT_TEST_IDS.sections.sidebar}>{sectionRows}</View> : null}
      {listHeader ? (
        <View testID={ALIGNMENT_TEST_IDS.list.sidebar} style={styles.listHeader}>
          {listHeader}
        </View>
      ) : null}
      <View
        testID="contextual-sidebar-body"
        style={[!scrollContext && styles.clippedFill, props.bodyStyle]}
      >
        {props.children}
      </View>
      {scrollContext && <View testID="contextual-sidebar-fill" style={styles.growing} />}
      {v2 && <BottomBlocks {...v2} />}
    </>
  );
  // Returned as a fragment, so its parts become direct flex children of the column and the body
  // can claim the column's spare height.
  if (!scrollContext) return stack;
  // The scroll view extends under the strip, so that it does not clip the blocks that span it.
  const overlap = props.strip ? SHELL_STRIP_WIDTH : 0;
  // The negative margin and the padding cancel out: with a strip of 48 the view begins 48 further
  // left and its content is padded by 48, so the content does not shift. The growing content
  // container is at least as tall as the view, which gives the filler its space.
  return (
    <ScrollView
      testID="shared-sidebar-context-scroll"
      keyboardShouldPersistTaps="handled"
      style={[boxStyles.fill, { marginLeft: -overlap }]}
      contentContainerStyle={[styles.growing, { paddingLeft: overlap }]}
    >
      {stack}
    </ScrollView>
  );
}

/**
 * Renders its blocks from top to bottom, passing on empty slots too. Only the legacy notices stay
 * within the column instead of spanning the strip, and they are capped at 40%. The account block
 * names no segment, and asks for its fixed height only when there is a row to show.
 */
function BottomBlocks({
  notices,
  legacyNotices,
  fixedBlock,
  fixedBlockMinHeight = SHELL_FIXED_MIN_HEIGHT,
  bottomRow,
}: SharedSidebarV2Blocks): ReactElement {
  return (
    <>
      <MeasuredBlock spansStrip segment="notices" testID={ALIGNMENT_TEST_IDS.notices.sidebar}>
        {notices}
      </MeasuredBlock>
      <MeasuredBlock segment="legacy" testID="shared-sidebar-v2-legacy-notices" maxHeight="40%">
        {legacyNotices}
      </MeasuredBlock>
      <MeasuredBlock
        spansStrip
        segment="fixed"
        testID={ALIGNMENT_TEST_IDS.fixed.sidebar}
        minHeight={fixedBlockMinHeight}
      >
        {fixedBlock}
      </MeasuredBlock>
      <MeasuredBlock
        spansStrip
        testID={ALIGNMENT_TEST_IDS.account.sidebar}
        height={bottomRow ? SHELL_ACCOUNT_ROW_HEIGHT : undefined}
      >
        {bottomRow}
      </MeasuredBlock>
    </>
  );
}

/**
 * The zero minimum height lets a clipped area shrink below its content instead of pushing its
 * siblings out. The notices do not grow, but take the height of their content up to 65% and scroll
 * beyond that. The divider ignores the pointer, so presses reach what lies under it.
 */
const styles = StyleSheet.create({
  hidden: { display: "none" },
  growing: { flexGrow: 1 },
  clippedFill: { flex: 1, minHeight: 0, overflow: "hidden" },
  fixedRow: { height: SHELL_PROJECT_ROW_HEIGHT, justifyContent: "center" },
  projectRow: { minHeight: SHELL_PROJECT_ROW_HEIGHT },
  raised: { zIndex: 1 },
  listHeader: { height: SHELL_LIST_HEADER_HEIGHT, justifyContent: "center" },
  panel: { position: "absolute", bottom: 0, minWidth: 320, zIndex: 10 },
  railDivider: {
    position: "absolute",
    top: 0,
    bottom: 0,
    width: SHELL_DIVIDER,
    pointerEvents: "none",
  },
  notices: { maxHeight: "65%", flexGrow: 0, flexShrink: 1 },
});

/**
 * The panel leaves a strip's width free at the left. The divider is set back by its own width, so
 * it lies on the strip's inner edge rather than on the column.
 */
const leftSide = StyleSheet.create({
  body: { flexDirection: "row" },
  panel: { left: SHELL_STRIP_WIDTH, right: 0, borderRightWidth: 1 },
  railDivider: { left: SHELL_STRIP_WIDTH - SHELL_DIVIDER },
});

/**
 * Mirrors the left side. The reversed row puts the strip at the right while the order of the
 * children stays the same.
 */
const rightSide = StyleSheet.create({
  body: { flexDirection: "row-reverse" },
  panel: { left: 0, right: SHELL_STRIP_WIDTH, borderLeftWidth: 1 },
  railDivider: { right: SHELL_STRIP_WIDTH - SHELL_DIVIDER },
});
