/*
 * Lays a full-size row over its parent: a dimmed pressable area takes the space that remains, and
 * a panel of limited width sits to its right. The sheet holds no open state, so it is visible for
 * as long as its owner renders it. Both the dimmed area and the header's button report a wish to
 * close through the same callback. The header stays in place while the content below it scrolls.
 */
import { clamp } from "@zanvo/zoda/lib/numbers";
import type { ReactElement, ReactNode } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { roleOnThisPlatform } from "../../controls/accessibilityRoles";
import { ControlPressable } from "../../controls/interaction";
import { PageContentScope } from "../../controls/styles/controlScopes";
import { ControlIcon, ControlText, isActiveState } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { touchHeight, touchHitSlop } from "../../tokens/phoneDensity";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";

/**
 * The requested width is held between these bounds: 300 becomes 420, 600 becomes 540, and the
 * default 480 passes unchanged. On a parent narrower than the result, the panel's `maxWidth` of
 * 100% wins.
 */
const MIN_WIDTH = 420;
const MAX_WIDTH = 540;
const CLOSE_SIZE = touchHeight(28, 40);

export interface SheetProps {
  readonly title: string;
  /**
   * Tested against undefined, so a count of 0 is still shown.
   */
  readonly count?: number;
  readonly actions?: ReactNode;
  /** Asks the owner to stop rendering the sheet. */
  readonly onClose: () => void;
  readonly width?: number;
  readonly children?: ReactNode;
  readonly testID?: string;
}

/** A panel that covers its parent from the right edge and dims the rest. */
export function Sheet({
  title,
  count,
  actions,
  onClose,
  width = 480,
  children,
  testID,
}: SheetProps): ReactElement {
  const { overlay, panel, text, muted } = useZodaTheme();
  // Shared by the dimmed area and the close button, so both have the same role, label and effect.
  // A query by role and name can therefore match two elements; the test id singles out the button.
  const close = {
    role: "button",
    "aria-label": `Close ${title}`,
    // The wrapper keeps the press event from reaching `onClose`, which is declared without
    // arguments.
    onPress: () => onClose(),
  } as const;
  // Order matters in this row: the dimmed area comes first and grows, which pushes the panel to
  // the right edge. The absolute fill is relative to the parent, so the sheet must be rendered
  // inside the box it should cover.
  return (
    <View testID={testID} style={[StyleSheet.absoluteFill, styles.sheet]}>
      {/* The keyboard uses the close button instead. */}
      <ControlPressable
        {...close}
        tabIndex={-1}
        style={[boxStyles.fill, { backgroundColor: overlay }]}
      />
      <View
        accessibilityRole={roleOnThisPlatform("complementary")}
        aria-label={title}
        style={[
          styles.panel,
          { width: clamp(width, MIN_WIDTH, MAX_WIDTH), backgroundColor: panel },
        ]}
      >
        <View style={styles.header}>
          <View style={[boxStyles.fill, styles.titleGroup]}>
            <ControlText
              size={15}
              color={text}
              numberOfLines={1}
              style={[boxStyles.semiBold, boxStyles.shrink]}
            >
              {title}
            </ControlText>
            {count !== undefined && (
              <ControlText size={12} color={muted}>
                {count}
              </ControlText>
            )}
          </View>
          {actions ? <View style={styles.actions}>{actions}</View> : null}
          <ControlPressable
            {...close}
            testID={testID && `${testID}-close`}
            hitSlop={touchHitSlop(40)}
            style={styles.close}
          >
            {(state) => (
              <ControlIcon name="close" size={18} color={isActiveState(state) ? text : muted} />
            )}
          </ControlPressable>
        </View>
        <ScrollView
          keyboardShouldPersistTaps="handled"
          style={boxStyles.fill}
          contentContainerStyle={styles.body}
        >
          <PageContentScope enabled={false}>{children}</PageContentScope>
        </ScrollView>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  sheet: { flexDirection: "row", zIndex: 50 },
  panel: { maxWidth: "100%" },
  header: { ...centredRow(SPACING.m), height: touchHeight(52, 56), paddingHorizontal: 18 },
  titleGroup: { flexDirection: "row", alignItems: "baseline", gap: SPACING.sm },
  actions: centredRow(SPACING.m),
  close: { width: CLOSE_SIZE, height: CLOSE_SIZE, alignItems: "center", justifyContent: "center" },
  // The top padding keeps the first row's focus ring inside the scroll view.
  body: { flexGrow: 1, gap: SPACING.md, padding: 18, paddingTop: SPACING.xs },
});
