/** The two containers of a page frame's aside: a column beside the content and a card below it. */

import type { ReactElement, ReactNode } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { roleOnThisPlatform } from "../../controls/accessibilityRoles";
import { RaisedSurfaceScope } from "../../controls/styles/controlScopes";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles } from "../boxStyles";

export const PAGE_FRAME_ASIDE_WIDTH = 380;
export const PAGE_FRAME_ASIDE_MARGIN = 16;

interface AsideProps {
  readonly label: string;
  readonly children: ReactNode;
  /** The frame's own test id. */
  readonly testID: string;
}

/**
 * Resolved once when the module loads and shared by both containers.
 */
const ASIDE_ROLE = roleOnThisPlatform("complementary");

/**
 * The column stays beside the content and scrolls on its own unless fill is set. In that case the
 * children get the remaining height and have to handle their own overflow.
 */
export function AsideColumn({
  label,
  width = PAGE_FRAME_ASIDE_WIDTH,
  fill,
  attention,
  children,
  testID,
}: AsideProps & {
  /**
   * Undefined selects the default of 380, so PageFrame can pass its optional asideWidth straight
   * through.
   */
  readonly width?: number;
  readonly fill?: boolean;
  readonly attention: ReactNode;
}): ReactElement {
  const { card } = useZodaTheme();
  // Shared by the filling and the scrolling variant. Attention content stays outside the raised
  // surface scope, which covers only the aside itself.
  const content = (
    <>
      {attention ? <View testID={`${testID}-attention`}>{attention}</View> : null}
      <RaisedSurfaceScope>{children}</RaisedSurfaceScope>
    </>
  );
  return (
    <View
      testID={`${testID}-aside`}
      accessibilityRole={ASIDE_ROLE}
      aria-label={label}
      style={[styles.column, { width, backgroundColor: card }]}
    >
      {fill ? (
        <View testID={`${testID}-aside-fill`} style={[boxStyles.fill, styles.body]}>
          {content}
        </View>
      ) : (
        <ScrollView
          testID={`${testID}-aside-scroll`}
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={styles.body}
        >
          {content}
        </ScrollView>
      )}
    </View>
  );
}

/**
 * Uses the same test id as AsideColumn, which works because PageFrame shows the card only on
 * narrow frames and the column only on wide ones. It has no scroll view and relies on the column
 * around it.
 */
export function AsideCard({
  label,
  inFullLayout,
  children,
  testID,
}: AsideProps & { readonly inFullLayout: boolean }): ReactElement {
  const { card } = useZodaTheme();
  return (
    <View
      testID={`${testID}-aside`}
      accessibilityRole={ASIDE_ROLE}
      aria-label={label}
      style={[
        styles.card,
        styles.body,
        inFullLayout ? styles.inset : styles.afterContent,
        { backgroundColor: card },
      ]}
    >
      <RaisedSurfaceScope>{children}</RaisedSurfaceScope>
    </View>
  );
}

/**
 * The card needs a margin on all sides in the full layout, where nothing around it adds side
 * padding. In the other layouts the scroll content is already inset, so only a gap above is
 * needed. The column hides its overflow so that scrolled content does not cover the rounded
 * corners.
 */
const styles = StyleSheet.create({
  column: {
    marginVertical: PAGE_FRAME_ASIDE_MARGIN,
    marginRight: PAGE_FRAME_ASIDE_MARGIN,
    borderRadius: 12,
    overflow: "hidden",
  },
  body: { padding: 18, gap: 14 },
  card: { borderRadius: 12 },
  inset: { margin: PAGE_FRAME_ASIDE_MARGIN },
  afterContent: { marginTop: SPACING["4xl"] },
});
