/** The row of answer buttons under a permission request. */
import { type AgentUiColors, useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { ControlSpinner, isActiveState } from "@zanvo/zoda/ui/controls/text/controlText";
import { touchHeight } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { memo, type ReactElement } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import type { AgentPermissionColors, AgentPermissionTone } from "./permissionTypes";

/**
 * `id` must be unique within a row, since it becomes the React key as well as the button's
 * `testID`. `loading` blocks presses just as `disabled` does, while `selected` and `inactive`
 * leave the button pressable.
 */
export interface AgentPermissionAction {
  readonly id: string;
  readonly label: string;
  readonly tone?: AgentPermissionTone;
  readonly loading?: boolean;
  readonly disabled?: boolean;
  /** See `ControlPressable`. */
  readonly aimedAt?: string;
  readonly selected?: boolean;
  readonly inactive?: boolean;
  readonly onPress: () => void;
}

export interface AgentPermissionActionsProps {
  readonly actions: readonly AgentPermissionAction[];
  readonly colors?: AgentPermissionColors;
  readonly style?: StyleProp<ViewStyle>;
}

type ResolvedColors = Required<AgentPermissionColors>;

/**
 * Approvals come first, in a group that wraps as a unit, whatever order the caller used; within
 * each group the caller's order stays. Given cancel, decline and accept, the row shows accept,
 * cancel, decline.
 */
export const AgentPermissionActions = memo(function AgentPermissionActions({
  actions,
  colors,
  style,
}: AgentPermissionActionsProps) {
  const resolved = resolveColors(useAgentUiTheme().colors, colors);
  // The theme hook has to run before this return. Otherwise the number of hooks would change when
  // an empty list gets its first action, which React does not allow.
  if (actions.length === 0) return null;
  const button = (action: AgentPermissionAction) => (
    <ActionButton key={action.id} action={action} colors={resolved} />
  );
  const approvals = actions.filter(isApproval);
  return (
    <View style={[styles.row, style]}>
      {approvals.length > 0 && <View style={styles.approvals}>{approvals.map(button)}</View>}
      {actions.filter((action) => !isApproval(action)).map(button)}
    </View>
  );
});

/**
 * A missing tone counts as no approval, so an action without one lands after the approvals and
 * gets a transparent background.
 */
function isApproval({ tone }: AgentPermissionAction): boolean {
  return tone === "allow" || tone === "allowAll" || tone === "forSession";
}

/**
 * Some fallbacks build on others: `forSession` takes the resolved `allowAll`, and `neutral` takes
 * the resolved `defaultText`. If a caller gives only `allowAll`, the session tone follows it while
 * `allow` stays at the theme's accent.
 */
function resolveColors(theme: AgentUiColors, given: AgentPermissionColors = {}): ResolvedColors {
  const allowAll = given.allowAll ?? theme.accent;
  const defaultText = given.defaultText ?? theme.textSecondary;
  return {
    allow: given.allow ?? theme.accent,
    deny: given.deny ?? theme.danger,
    allowAll,
    forSession: given.forSession ?? allowAll,
    neutral: given.neutral ?? defaultText,
    selectedText: given.selectedText ?? theme.text,
    defaultText,
    approvalBackground: given.approvalBackground ?? theme.surfacePressed,
    approvalBackgroundHover: given.approvalBackgroundHover ?? theme.surfaceSelected,
  };
}

function ActionButton({
  action,
  colors,
}: {
  readonly action: AgentPermissionAction;
  readonly colors: ResolvedColors;
}): ReactElement {
  const theme = useAgentUiTheme();
  // The default keeps `colors[tone]` defined for the spinner. The tone never colours the label,
  // which depends on `selected` alone.
  const { id, label, tone = "neutral", loading, disabled, selected, inactive } = action;

  function background(isActive: boolean): string {
    // Selection is tested first, so a selected approval loses its approval background and no
    // longer reacts to being active.
    if (selected) return theme.colors.surfaceSelected;
    if (isApproval(action))
      return isActive ? colors.approvalBackgroundHover : colors.approvalBackground;
    return isActive ? theme.colors.surfacePressed : "transparent";
  }

  const labelLook = selected
    ? [styles.selectedLabel, { color: colors.selectedText }]
    : { color: colors.defaultText };
  // The spinner replaces the text while loading, so `aria-label` keeps the button's name. A
  // loading button is disabled but not dimmed. If `disabled` and `inactive` both apply, the later
  // style wins and the opacity is 0.3, not the product of the two.
  return (
    <ControlPressable
      role="button"
      disabled={Boolean(disabled || loading)}
      aimedAt={action.aimedAt}
      onPress={action.onPress}
      testID={id}
      aria-label={label}
      aria-busy={loading}
      aria-selected={selected}
      style={(state) => [
        styles.button,
        { backgroundColor: background(isActiveState(state)) },
        disabled && !loading && styles.disabled,
        inactive && styles.inactive,
      ]}
    >
      {loading ? (
        <View style={styles.spinner}>
          <ControlSpinner size={14} color={colors[tone]} />
        </View>
      ) : (
        <Text style={[theme.typography.label, styles.label, labelLook]}>{label}</Text>
      )}
    </ControlPressable>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", columnGap: 6, rowGap: 4 },
  approvals: { flexDirection: "row", flexWrap: "wrap", gap: 4, maxWidth: "100%" },
  button: {
    minHeight: touchHeight(28, 40),
    maxWidth: "100%",
    justifyContent: "center",
    paddingHorizontal: 9,
    paddingVertical: 4,
    borderRadius: 6,
  },
  disabled: { opacity: 0.6 },
  inactive: { opacity: 0.3 },
  spinner: { width: 40, height: 20, alignItems: "center", justifyContent: "center" },
  label: { fontSize: 12, fontWeight: "600" },
  selectedLabel: { fontWeight: "800" },
});
