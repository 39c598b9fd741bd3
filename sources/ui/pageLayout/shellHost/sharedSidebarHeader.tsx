/*
 * Renders the top of the sidebar, either as one row of leading content, identity and actions or,
 * with identityBelow, as an actions row above an identity row. Both forms carry the same test ID
 * on their outermost view, so a lookup by it finds the header either way.
 */
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";
import {
  ALIGNMENT_TEST_IDS,
  SHELL_PROJECT_ROW_HEIGHT,
  sidebarHeaderHeight,
} from "./shellAlignment";

export interface SharedSidebarHeaderProps {
  readonly identity?: ReactNode;
  readonly leading?: ReactNode;
  readonly actions?: ReactNode;
  /**
   * Handed to sidebarHeaderHeight along with the window's height. It sizes the first row only, not
   * the identity row below.
   */
  readonly height?: number;
  /** Accepted for callers that share props with the title bar; only the bar moves the window. */
  readonly dragRegion?: boolean;
  /** Gives the identity a row of its own. */
  readonly identityBelow?: boolean;
}

export function SharedSidebarHeader({
  identity,
  leading,
  actions,
  height,
  identityBelow = false,
}: SharedSidebarHeaderProps): ReactElement {
  const testID = ALIGNMENT_TEST_IDS.app.sidebar;
  // Computed before the branch, so that the window hook runs in both forms.
  const row = [styles.row, { height: sidebarHeaderHeight(useWindowSize().height, height) }];
  if (!identityBelow)
    return (
      <View testID={testID} style={row}>
        {leading}
        {identity}
        {actions}
      </View>
    );
  // The empty filler takes the identity's place in the first row and pushes the actions to the far
  // end.
  return (
    <View testID={testID}>
      <View testID={`${testID}-actions`} style={row}>
        {leading}
        <View style={boxStyles.fill} />
        {actions}
      </View>
      <View testID={`${testID}-identity`} style={[styles.row, styles.identity]}>
        {identity}
      </View>
    </View>
  );
}

/**
 * The identity row adds only a minimum height to the shared row style, so it keeps the same side
 * padding and can grow with its content.
 */
const styles = StyleSheet.create({
  row: { ...centredRow(0), paddingLeft: SPACING.md, paddingRight: SPACING.xs },
  identity: { minHeight: SHELL_PROJECT_ROW_HEIGHT },
});
