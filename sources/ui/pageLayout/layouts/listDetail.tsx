/*
 * Shows two panes in a row or stacked, depending on whether the measured width is below a
 * threshold the caller can set. The same panes go into one of two roots: a scroll view when the
 * layout fills its box and is stacked, otherwise a plain view. Exactly one level scrolls when
 * filling, and none does otherwise, since the surrounding page is then expected to scroll.
 */
import type { ReactElement, ReactNode } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { RaisedSurfaceScope } from "../../controls/styles/controlScopes";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { boxStyles } from "../boxStyles";
import { useLayoutWidth } from "../measuredWidth";

export interface ListDetailProps {
  readonly list?: ReactNode;
  readonly detail?: ReactNode;
  /**
   * Applies only side by side; a stacked list takes the full width.
   */
  readonly listWidth?: number;
  /**
   * Exclusive: with the default, 899 stacks the panes and 900 puts them side by side.
   */
  readonly stackBelow?: number;
  /** The layout fills a box of fixed height and does its own scrolling. */
  readonly fill?: boolean;
  readonly testID?: string;
}

/** A list beside the detail of its selected item, or above it on a narrow page. */
export function ListDetail({
  list,
  detail,
  listWidth = 380,
  stackBelow = 900,
  fill = false,
  testID,
}: ListDetailProps): ReactElement {
  const { panel } = useZodaTheme();
  const { width, measured } = useLayoutWidth();
  const isStacked = width < stackBelow;
  // The detail gets its own scroll view only when filling side by side. When stacked, the root
  // scrolls both panes together, and a second vertical scroll view inside it would compete for the
  // same gesture.
  const panes = (
    <>
      <View
        testID={testID && `${testID}-list`}
        style={[styles.list, { width: isStacked ? "100%" : listWidth }]}
      >
        {list}
      </View>
      <View
        testID={testID && `${testID}-detail`}
        style={[
          styles.detail,
          styles.entries,
          !isStacked && boxStyles.fill,
          { backgroundColor: panel },
        ]}
      >
        <RaisedSurfaceScope>
          {fill && !isStacked ? (
            <ScrollView style={boxStyles.fill} contentContainerStyle={styles.entries}>
              {detail}
            </ScrollView>
          ) : (
            detail
          )}
        </RaisedSurfaceScope>
      </View>
    </>
  );
  // This root is a different element type from the one below, so a filling layout that crosses the
  // threshold remounts both panes and drops their local state.
  if (fill && isStacked) {
    return (
      <ScrollView
        testID={testID}
        onLayout={measured.onLayout}
        style={boxStyles.fill}
        contentContainerStyle={styles.entries}
      >
        {panes}
      </ScrollView>
    );
  }
  return (
    <View
      {...measured}
      testID={testID}
      style={[
        fill ? boxStyles.fill : styles.growing,
        styles.entries,
        !isStacked && styles.sideBySide,
      ]}
    >
      {panes}
    </View>
  );
}

const styles = StyleSheet.create({
  // Inside a scrolling page, `flex: 1` would ignore the height of the content.
  growing: { flexGrow: 1, minWidth: 0 },
  sideBySide: { flexDirection: "row" },
  entries: { gap: SPACING.xl },
  list: { gap: SPACING.xs },
  detail: { borderRadius: RADIUS.card, paddingVertical: SPACING.xl, paddingHorizontal: 18 },
});
