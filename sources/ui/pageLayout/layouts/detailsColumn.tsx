/*
 * Arranges main content and a column of details by the width the layout measures for itself, and
 * supplies the cards that fill the column. DetailsColumn picks one of two arrangements on each
 * render and moves the attention box accordingly. DetailsBlock is independent of that choice: it
 * draws a panel and puts its children in a raised surface scope.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { RaisedSurfaceScope, UnifiedLookScope } from "../../controls/styles/controlScopes";
import { SectionHeading } from "../../controls/text/sectionHeading";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { boxStyles } from "../boxStyles";
import { useLayoutWidth } from "../measuredWidth";

export const DETAILS_COLUMN_WIDTH = 340;
export const DETAILS_COLUMN_GAP = 40;
/**
 * At exactly this width the columns stand side by side, and the main content gets 1040 - 340 - 40
 * = 660. At 1039 they stack.
 */
export const DETAILS_COLUMN_BREAKPOINT = 1040;

export interface DetailsColumnProps {
  readonly main?: ReactNode;
  readonly side?: ReactNode;
  /** Leads the side column, or the whole layout when it is stacked. */
  readonly attention?: ReactNode;
  readonly testID?: string;
}

/** Main content beside a column of details, or above it on a narrow page. */
export function DetailsColumn({ main, side, attention, testID }: DetailsColumnProps): ReactElement {
  const { width, measured } = useLayoutWidth();
  const isStacked = width < DETAILS_COLUMN_BREAKPOINT;
  // The box is created once and placed in one of two parents. Crossing the breakpoint therefore
  // mounts it anew, and state held inside the attention content is lost, while the main and side
  // content keep their places.
  const attentionBox = attention ? (
    <View testID={testID && `${testID}-attention`}>{attention}</View>
  ) : null;
  return (
    <View {...measured} testID={testID} style={isStacked ? styles.stacked : styles.sideBySide}>
      {isStacked && attentionBox}
      <View style={[styles.main, !isStacked && boxStyles.fill]}>{main}</View>
      <View
        testID={testID && `${testID}-side`}
        style={[styles.side, { width: isStacked ? "100%" : DETAILS_COLUMN_WIDTH }]}
      >
        {!isStacked && attentionBox}
        {side}
      </View>
    </View>
  );
}

export interface DetailsBlockProps {
  /**
   * Also decides whether there is a heading at all: without a title, or with an empty one, `count`
   * and `action` are not shown.
   */
  readonly title?: string;
  readonly count?: number;
  readonly action?: ReactNode;
  readonly children?: ReactNode;
  readonly testID?: string;
}

/** One titled card of details. */
export function DetailsBlock({
  title,
  count,
  action,
  children,
  testID,
}: DetailsBlockProps): ReactElement {
  const { panel } = useZodaTheme();
  return (
    <UnifiedLookScope>
      <View testID={testID} style={[styles.block, { backgroundColor: panel }]}>
        {title ? <SectionHeading first title={title} count={count} action={action} /> : null}
        <RaisedSurfaceScope>{children}</RaisedSurfaceScope>
      </View>
    </UnifiedLookScope>
  );
}

const styles = StyleSheet.create({
  stacked: { gap: SPACING["4xl"], minWidth: 0 },
  sideBySide: {
    flexDirection: "row",
    alignItems: "flex-start",
    gap: DETAILS_COLUMN_GAP,
    minWidth: 0,
  },
  main: { alignSelf: "stretch" },
  side: { gap: SPACING.xl },
  block: { borderRadius: RADIUS.card, padding: SPACING.xl },
});
