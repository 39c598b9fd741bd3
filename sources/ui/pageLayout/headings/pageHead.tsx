/*
 * Builds the head of a page: a title row with actions, and optionally tabs below it. PageHead
 * wraps PageTitle and the tabs in the sticky header and takes over the spacing, which is why it
 * passes `flush` to the title. Both components work out separately whether the page is already
 * named elsewhere, and the two answers must agree for the gaps to fit what is drawn.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { type ControlTab, ControlTabs } from "../../controls/fields/tabs";
import { UnifiedLookScope, usePhonePageBar } from "../../controls/styles/controlScopes";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { Typography } from "../../tokens/typeScale";
import { boxStyles, centredRow } from "../boxStyles";
import { StickyPageHeader } from "./stickyPageHeader";

export const PAGE_TITLE_GAP = 18;
export const PAGE_HEAD_TABS_GAP = 22;

export interface PageTitleProps {
  readonly title: string;
  readonly actions?: ReactNode;
  /** Something else already names the page. */
  readonly headed?: boolean;
  /** Leaves no space below. */
  readonly flush?: boolean;
  readonly testID?: string;
  // The compact title accepts these four but does not show them.
  readonly icon?: string;
  readonly iconNode?: ReactNode;
  readonly subtitle?: string;
  readonly description?: string;
}

/** A page's title and actions. Under a phone frame's bar, which names the page, only the actions remain. */
export function PageTitle({
  title,
  actions,
  headed = false,
  flush = false,
  testID,
}: PageTitleProps): ReactElement | null {
  const { text } = useZodaTheme();
  // The hook stands first because `||` stops at a true operand: with `headed` in front, the hook
  // would be skipped on some renders and the hook order would change.
  const isNamedElsewhere = usePhonePageBar() || headed;
  // Returning null avoids an empty row, which would still take up its minimum height of 32.
  if (isNamedElsewhere && !actions) return null;
  return (
    <View testID={testID} style={[styles.titleRow, !flush && styles.spaceBelow]}>
      {isNamedElsewhere ? (
        <View style={boxStyles.fill} />
      ) : (
        <Text
          role="heading"
          numberOfLines={1}
          style={[boxStyles.fill, styles.title, { color: text }]}
        >
          {title}
        </Text>
      )}
      {actions ? <View style={styles.actions}>{actions}</View> : null}
    </View>
  );
}

export interface PageHeadProps extends Omit<PageTitleProps, "flush" | "subtitle"> {
  /** Shown only together with `onTabChange`. */
  readonly tabs?: readonly ControlTab[];
  readonly activeTab?: string;
  readonly onTabChange?: (id: string) => void;
  readonly tabsLabel?: string;
  /**
   * Drops the whole title row, including its actions.
   */
  readonly hideTitle?: boolean;
}

export function PageHead({
  tabs = [],
  activeTab,
  onTabChange,
  tabsLabel,
  hideTitle = false,
  testID,
  ...title
}: PageHeadProps): ReactElement {
  const isNamedElsewhere = usePhonePageBar() || title.headed;
  // The second half repeats the condition under which PageTitle returns null. If one changes, the
  // other must too, or a gap would remain around a title that is not there.
  const isTitleHidden = hideTitle || (isNamedElsewhere && !title.actions);
  const [firstTab] = tabs;
  // The first tab doubles as the test for an empty list and as the selected tab when `activeTab`
  // is not given.
  const hasTabs = firstTab !== undefined && onTabChange !== undefined;
  // Used only when there are no tabs: 18 below a visible title row and 0 below a hidden one. With
  // tabs the margin is 22 either way.
  const titleGap = isTitleHidden ? 0 : PAGE_TITLE_GAP;
  return (
    <UnifiedLookScope>
      <StickyPageHeader page={`${title.title}/${activeTab ?? ""}`}>
        <View testID={testID} style={{ marginBottom: hasTabs ? PAGE_HEAD_TABS_GAP : titleGap }}>
          {!hideTitle && <PageTitle {...title} flush />}
          {hasTabs && (
            <View style={{ marginTop: isTitleHidden ? 0 : SPACING.xs }}>
              <ControlTabs
                tabs={tabs}
                value={activeTab ?? firstTab.id}
                onChange={onTabChange}
                label={tabsLabel ?? title.title}
                testID={testID && `${testID}-tabs`}
              />
            </View>
          )}
        </View>
      </StickyPageHeader>
    </UnifiedLookScope>
  );
}

const styles = StyleSheet.create({
  titleRow: { ...centredRow(SPACING.s), minHeight: 32 },
  spaceBelow: { marginBottom: SPACING.md },
  title: Typography.text(15, "semiBold"),
  actions: centredRow(SPACING.s),
});
