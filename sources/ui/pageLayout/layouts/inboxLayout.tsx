/*
 * Shows a list of items and the one being read, as two panes or as one at a time. InboxLayout
 * measures its width and, together with `open`, decides which panes to mount; it keeps no record
 * of the selected item, so the caller supplies `open`, the content and the way back. InboxRow
 * draws a single entry for the list and likewise takes its unread and selected marks from the
 * caller.
 */
import type { ReactElement, ReactNode } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { ControlButton } from "../../controls/buttons/buttons";
import { ControlPressable } from "../../controls/interaction";
import { UnifiedLookScope } from "../../controls/styles/controlScopes";
import { ControlIcon, ControlText, isActiveState } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";
import { useLayoutWidth } from "../measuredWidth";

export const INBOX_LIST_WIDTH = 420;
export const INBOX_READING_WIDTH = 760;
/**
 * At exactly 900 both panes show: the list takes 420, which leaves 480 for reading, or 400 after
 * the padding of 40 on each side. The reading column reaches its full 760 once the layout is 1260
 * wide.
 */
export const INBOX_BREAKPOINT = 900;

export interface InboxLayoutProps {
  readonly list?: ReactNode;
  readonly reading?: ReactNode;
  /** Whether an item is open. A narrow layout then shows it instead of the list. */
  readonly open?: boolean;
  /**
   * Without it a narrow layout shows no Back button, so the host must offer another way to close
   * the item. A wide layout does not show the button at all.
   */
  readonly onBack?: () => void;
  // For hosts with keyboard shortcuts; this layout does not call them.
  readonly onNext?: () => void;
  readonly onPrevious?: () => void;
  readonly listLabel?: string;
  readonly testID?: string;
}

/** A list of items beside a reading pane. */
export function InboxLayout({
  list,
  reading,
  open = false,
  onBack,
  listLabel = "Inbox items",
  testID = "inbox-layout",
}: InboxLayoutProps): ReactElement {
  const { background, line } = useZodaTheme();
  const { width, measured } = useLayoutWidth();
  // A wide layout mounts both panes whatever `open` says, and a narrow one mounts exactly one.
  // Opening an item on a narrow layout therefore unmounts the list, and its scroll position is
  // lost unless the host restores it.
  const isWide = width >= INBOX_BREAKPOINT;
  return (
    <UnifiedLookScope>
      <View
        {...measured}
        testID={testID}
        style={[boxStyles.fill, styles.root, { backgroundColor: background }]}
      >
        {(isWide || !open) && (
          <ScrollView
            testID={`${testID}-list`}
            aria-label={listLabel}
            style={isWide ? [styles.listColumn, { borderRightColor: line }] : boxStyles.fill}
            contentContainerStyle={styles.list}
          >
            {list}
          </ScrollView>
        )}
        {(isWide || open) && (
          <ScrollView
            testID={`${testID}-reading`}
            style={boxStyles.fill}
            contentContainerStyle={[styles.reading, { paddingHorizontal: isWide ? 40 : 16 }]}
          >
            <View style={styles.readingColumn}>
              {!isWide && onBack && (
                <ControlButton
                  label="Back"
                  variant="ghost"
                  size="sm"
                  testID={`${testID}-back`}
                  onPress={() => onBack()}
                />
              )}
              {reading}
            </View>
          </ScrollView>
        )}
      </View>
    </UnifiedLookScope>
  );
}

export interface InboxRowProps {
  /** An avatar, as a rule. */
  readonly actor?: ReactNode;
  readonly title: string;
  readonly time?: string;
  readonly snippet?: string;
  readonly icon?: string;
  /**
   * Makes the title bolder and adds a dot. The dot is hidden from screen readers because the row's
   * label already ends with "Unread".
   */
  readonly unread?: boolean;
  readonly selected?: boolean;
  /**
   * A row without it is still announced as a button, but pressing it does nothing.
   */
  readonly onPress?: () => void;
  readonly testID?: string;
}

/**
 * The spoken label joins only the parts that are present: the title "Build failed" with the time
 * "2h", no snippet and `unread` set gives "Build failed, 2h, Unread". In the row's style the
 * selected background comes after the hover one, so a selected row keeps its colour while it is
 * hovered or pressed.
 */
export function InboxRow({
  actor,
  title,
  time,
  snippet,
  icon,
  unread = false,
  selected = false,
  onPress,
  testID,
}: InboxRowProps): ReactElement {
  const palette = useZodaTheme();
  return (
    <ControlPressable
      role="button"
      aria-label={[title, time, snippet, unread && "Unread"].filter(Boolean).join(", ")}
      aria-selected={selected}
      testID={testID}
      onPress={() => onPress?.()}
      style={(state) => [
        styles.row,
        isActiveState(state) && { backgroundColor: palette.hoverSoft },
        selected && { backgroundColor: palette.selected },
      ]}
    >
      <View style={styles.actor}>{actor}</View>
      <View style={[boxStyles.fill, styles.lines]}>
        <View style={styles.titleLine}>
          <ControlText
            size={14}
            color={unread || selected ? palette.text : palette.textSubtle}
            numberOfLines={1}
            style={[boxStyles.fill, unread && boxStyles.semiBold]}
          >
            {title}
          </ControlText>
          <ControlText size={12} color={palette.textFaint}>
            {time}
          </ControlText>
        </View>
        <View style={styles.snippetLine}>
          {icon ? <ControlIcon name={icon} size={13} color={palette.textFaint} /> : null}
          <ControlText size={13} color={palette.muted} numberOfLines={1} style={boxStyles.fill}>
            {snippet}
          </ControlText>
          {unread && (
            <View
              aria-hidden
              testID={testID && `${testID}-unread`}
              style={[styles.unread, { backgroundColor: palette.accent }]}
            />
          )}
        </View>
      </View>
    </ControlPressable>
  );
}

/**
 * The list column turns off growing and shrinking because a ScrollView does both by default, which
 * would override its fixed width. The actor box keeps its width of 28 even when it is empty, so
 * titles line up from row to row.
 */
const styles = StyleSheet.create({
  root: { flexDirection: "row" },
  listColumn: { width: INBOX_LIST_WIDTH, flexGrow: 0, flexShrink: 0, borderRightWidth: 1 },
  list: { paddingTop: 8, paddingHorizontal: 10, paddingBottom: 24 },
  reading: { paddingTop: 22, paddingBottom: 48 },
  readingColumn: { width: "100%", maxWidth: INBOX_READING_WIDTH, alignSelf: "center", gap: 18 },
  row: { flexDirection: "row", gap: SPACING.md, padding: SPACING.m, borderRadius: 9 },
  actor: { width: 28 },
  lines: { gap: SPACING.xxs },
  titleLine: centredRow(SPACING.sm),
  snippetLine: centredRow(7),
  unread: { width: 7, height: 7, borderRadius: RADIUS.pill },
});
