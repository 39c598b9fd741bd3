/*
 * Lays out search, filters, actions and the view switch in one wrapping row, leaving out the box
 * of any part that is not given. The bar measures its own width to size the search field, and an
 * automatic left margin pushes the actions and view switch to the far end.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";
import { useMeasuredWidth } from "../measuredWidth";

const NARROW_BELOW = 640;
const SEARCH_WIDTH = 240;

export interface FilterBarProps {
  readonly search?: ReactNode;
  readonly filters?: ReactNode;
  /** The switch between views of the list. */
  readonly view?: ReactNode;
  readonly actions?: ReactNode;
  readonly testID?: string;
}

/** The row above a list. When it is narrow, the search field takes a line of its own. */
export function FilterBar({
  search,
  filters,
  view,
  actions,
  testID,
}: FilterBarProps): ReactElement {
  const { width, measured } = useMeasuredWidth();
  // An undefined width counts as wide, so the search field is 240 until a width is known. At 639
  // it fills the line; at 640 it does not.
  const isNarrow = width !== undefined && width < NARROW_BELOW;
  return (
    <View {...measured} testID={testID} style={[styles.wrapping, styles.bar]}>
      {search ? <View style={{ width: isNarrow ? "100%" : SEARCH_WIDTH }}>{search}</View> : null}
      {filters ? (
        <View role="toolbar" style={[styles.wrapping, boxStyles.shrink]}>
          {filters}
        </View>
      ) : null}
      {view || actions ? (
        <View style={styles.end}>
          {actions}
          {view}
        </View>
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  wrapping: { ...centredRow(SPACING.sm), flexWrap: "wrap" },
  bar: { marginBottom: 14 },
  end: { ...centredRow(SPACING.md), marginLeft: "auto" },
});
