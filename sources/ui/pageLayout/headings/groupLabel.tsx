/*
 * Draws the small heading above a group, with an optional count and an action at the far end. The
 * same texts are placed either in a plain box or, when a chevron is given, in a button that
 * reports presses. The fold state stays with the caller throughout.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { ControlPressable } from "../../controls/interaction";
import { Slot } from "../../controls/slot";
import { ControlIcon, ControlText } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { byDensity, TOUCH_TARGET } from "../../tokens/phoneDensity";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";

/**
 * Nothing is stored here: a press calls `onToggle`, and the icon turns only once the caller passes
 * the new `open`.
 */
export interface GroupLabelChevron {
  readonly open: boolean;
  readonly onToggle: () => void;
}

export interface GroupLabelProps {
  readonly label: string;
  readonly count?: number;
  /** Makes the label a button that folds its group. */
  readonly chevron?: GroupLabelChevron;
  /**
   * Sits beside the folding button, not inside it, so pressing the action does not fold the group.
   */
  readonly action?: ReactNode;
  readonly testID?: string;
}

export function GroupLabel({
  label,
  count,
  chevron,
  action,
  testID,
}: GroupLabelProps): ReactElement {
  const { muted, textTertiary } = useZodaTheme();
  // Built once for both branches, so that a foldable label and a plain one read the same. Only an
  // undefined count is left out; 0 is shown.
  const texts = (
    <>
      <ControlText size={12} color={muted} numberOfLines={1} style={boxStyles.shrink}>
        {label}
      </ControlText>
      {count !== undefined && (
        <ControlText size={12} color={textTertiary}>
          {count}
        </ControlText>
      )}
    </>
  );
  return (
    <View testID={testID} role="heading" aria-level={3} style={styles.row}>
      {chevron ? (
        <ControlPressable
          role="button"
          aria-label={label}
          aria-expanded={chevron.open}
          onPress={() => chevron.onToggle()}
          style={[styles.label, styles.target]}
        >
          {texts}
          <ControlIcon name={chevron.open ? "chevron-down" : "chevron-right"} size={12} />
        </ControlPressable>
      ) : (
        <View style={styles.label}>{texts}</View>
      )}
      <Slot>{action}</Slot>
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    ...centredRow(SPACING.sm),
    justifyContent: "space-between",
    height: byDensity(30, TOUCH_TARGET),
    paddingHorizontal: SPACING.sm,
  },
  label: { ...centredRow(SPACING.s), flexShrink: 1, minWidth: 0 },
  target: { minHeight: byDensity(undefined, TOUCH_TARGET) },
});
