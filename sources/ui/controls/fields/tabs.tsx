/*
 * Draws a row of tabs and reports presses. The row keeps no selection of its own: the caller
 * passes the active id in `value`, receives the pressed id through `onChange`, and must pass a new
 * `value` back before the indicator moves. Each tab is a `ControlPressable`, whose interaction
 * state picks the background. In a title bar the row has a fixed height; elsewhere it wraps onto
 * further lines.
 */
import { isValidElement, type ReactElement, type ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { CONTROL_HEIGHT, TAB_FONT_SIZE, TAB_GAP } from "../../tokens/controlMetrics";
import { byDensity } from "../../tokens/phoneDensity";
import { SPACING } from "../../tokens/spacingTokens";
import { ControlPressable } from "../interaction";
import { pointerEventStyles } from "../styles/pointerEventStyles";
import { ControlText, useControlAppearance } from "../text/controlText";

export interface ControlTab {
  /**
   * Must be unique in the row: it is the React key, and two tabs with the same id would both be
   * active.
   */
  readonly id: string;
  readonly label: string;
  /** Follows the label. */
  readonly badge?: number | string;
  /** Must be an element; an icon name is not rendered. */
  readonly icon?: ReactNode;
  readonly disabled?: boolean;
  readonly testID?: string;
  /**
   * Replaces `label` as the accessible name. The badge is in neither: label "Chats" with badge 3
   * shows "Chats 3" but is named "Chats".
   */
  readonly accessibilityLabel?: string;
}

export interface ControlTabsProps {
  readonly tabs: readonly ControlTab[];
  /** The id of the active tab. An unknown id leaves all tabs inactive. */
  readonly value: string;
  /**
   * Also called for a press on the tab that is already active.
   */
  readonly onChange: (id: string) => void;
  /** The row height; used only with `titlebar`. */
  readonly size?: "sm" | "md";
  /** Keeps the tabs on one line and lets touches between them through to the bar. */
  readonly titlebar?: boolean;
  readonly disabled?: boolean;
  readonly label?: string;
  readonly testID?: string;
}

export function ControlTabs({
  tabs,
  value,
  onChange,
  size = "md",
  titlebar = false,
  disabled = false,
  label,
  testID,
}: ControlTabsProps): ReactElement {
  const { palette, fill } = useControlAppearance();
  const height = titlebar ? CONTROL_HEIGHT[size] : undefined;
  return (
    <View
      testID={testID}
      role="tablist"
      aria-label={label}
      style={[
        styles.list,
        titlebar ? [{ height }, pointerEventStyles.boxNone] : { flexWrap: "wrap" },
      ]}
    >
      {tabs.map((tab) => {
        const isActive = tab.id === value;
        const isDisabled = disabled || tab.disabled === true;
        // Drops a plain string, which React Native does not allow outside a text element. The row
        // layout of `tabWithIcon` is then left out too.
        const icon = isValidElement(tab.icon) ? tab.icon : null;
        // Applies only while the tab is enabled. A disabled active tab takes the disabled colour
        // but keeps its indicator.
        const enabledColor = isActive ? palette.text : palette.muted;
        return (
          <ControlPressable
            key={tab.id}
            role="tab"
            aria-label={tab.accessibilityLabel ?? tab.label}
            aria-selected={isActive}
            disabled={isDisabled}
            onPress={() => onChange(tab.id)}
            testID={tab.testID}
            style={(state) => [
              styles.tab,
              icon !== null && styles.tabWithIcon,
              { height, backgroundColor: fill(state, false, isDisabled) },
            ]}
          >
            {icon}
            <ControlText
              controlLabel
              size={TAB_FONT_SIZE}
              color={isDisabled ? palette.textTertiary : enabledColor}
            >
              {tab.badge === undefined ? tab.label : `${tab.label} ${tab.badge}`}
            </ControlText>
            {isActive && (
              <View
                testID={tab.testID && `${tab.testID}-indicator`}
                style={[styles.indicator, { backgroundColor: palette.accent }]}
              />
            )}
          </ControlPressable>
        );
      })}
    </View>
  );
}

/**
 * The indicator is positioned absolutely, so a tab keeps its size when it becomes active.
 */
const styles = StyleSheet.create({
  list: { flexDirection: "row", gap: TAB_GAP },
  tab: {
    justifyContent: "center",
    minHeight: byDensity(undefined, 44),
    paddingBottom: byDensity(SPACING.sm, 0),
  },
  tabWithIcon: { flexDirection: "row", alignItems: "center", gap: SPACING.s },
  indicator: { position: "absolute", left: 0, right: 0, bottom: 0, height: 2 },
});
