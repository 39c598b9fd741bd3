/*
 * Draws one selectable row for the model, reasoning and permission pickers. The variant decides
 * which mark, description and warning colour appear, while the checked state and both callbacks
 * come from the parent. The row keeps no state of its own, so a press shows only after the parent
 * renders again.
 */
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useAgentUiTheme } from "../../runtime/agentUiTheme";
import { AgentIcon } from "../../shared/agentIcon";
import { ReasoningBars } from "../chrome/reasoningBars";
import { ComposerButton, useComposerText } from "../composerPrimitives";
import {
  type AgentModelOption,
  type ChromePickerTarget,
  isUnguardedPermissionMode,
} from "./pickerTypes";

export interface OptionRowProps {
  readonly variant: ChromePickerTarget;
  readonly option: AgentModelOption;
  /**
   * Also the radio's accessible name and part of the favourite button's, as in "Add favorite
   * Other".
   */
  readonly label: string;
  readonly checked: boolean;
  /** The row stands under its provider's heading. */
  readonly nested: boolean;
  readonly onSelect: () => void;
  /** Absent for a row without a favourite button. */
  readonly favorite?: { readonly isSet: boolean; readonly toggle: () => void };
}

/** One choice of a picker. The favourite button is the radio's sibling, so both can be reached. */
export function OptionRow(props: OptionRowProps): ReactElement {
  const { variant, option, label, checked, nested, favorite } = props;
  const { colors } = useAgentUiTheme();
  const text = useComposerText();
  // `selectionKey` comes first so that two accounts offering the same `key` don't produce the same
  // id.
  const id = `composer-${variant}-option:${option.selectionKey ?? option.key}`;
  // The variant is checked too, so a model or effort whose key happened to be "yolo" would not be
  // coloured as a warning.
  const warns = variant === "permission" && isUnguardedPermissionMode(option.key);
  // Null also removes the accessibility hint below. A nested row can still be found by its
  // description, since the search reads the option and not the row.
  const description = variant === "reasoning" || nested ? null : option.description;
  // Shared by the ring and the reasoning bars, so both change colour with the selection.
  const markColor = checked ? colors.accent : colors.textSecondary;
  // For reasoning, the option's key is itself the effort that the bars draw. Other marks are
  // rendered as supplied and don't follow the checked colour.
  const mark =
    variant === "reasoning" ? <ReasoningBars effort={option.key} color={markColor} /> : option.mark;

  // A model row without a favourite button, such as "auto", ends in an empty view with the
  // button's style. It takes up the same 38 units, 30 wide plus two margins of 4, so the rings of
  // all standalone rows line up.
  return (
    <View style={styles.row}>
      <ControlPressable
        role="radio"
        aria-label={label}
        aria-checked={checked}
        aria-selected={checked}
        accessibilityHint={description ?? undefined}
        testID={id}
        id={variant === "permission" ? undefined : id}
        onPress={props.onSelect}
        style={({ pressed, hovered }) => [
          styles.choice,
          nested && styles.nested,
          (pressed || hovered) && { backgroundColor: colors.surfacePressed },
        ]}
      >
        {mark ? <View style={styles.mark}>{mark}</View> : null}
        <View style={styles.texts}>
          <Text style={[checked ? text.accent : text.primary, warns && text.warning, styles.label]}>
            {label}
          </Text>
          {description ? (
            <Text style={[text.secondary, styles.description]}>{description}</Text>
          ) : null}
        </View>
        <View style={[styles.ring, { borderColor: markColor }]}>
          {checked && <View style={[styles.dot, { backgroundColor: colors.accent }]} />}
        </View>
      </ControlPressable>
      {favorite && (
        <ComposerButton
          label={`${favorite.isSet ? "Remove" : "Add"} favorite ${label}`}
          hitSlop={8}
          onPress={favorite.toggle}
          style={styles.favorite}
        >
          <AgentIcon name="bookmarkOutline" color={favorite.isSet ? colors.warning : undefined} />
        </ComposerButton>
      )}
      {!favorite && variant === "model" && <View style={styles.favorite} />}
    </View>
  );
}

/**
 * `as const` stops the values from widening to `string`, which the style types would reject once
 * spread into `mark` and `ring`.
 */
const centred = { alignItems: "center", justifyContent: "center" } as const;
/**
 * `choice` takes the width left by the favourite button, and its negative `outlineOffset` draws
 * the focus outline inside the row's edge.
 */
const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", paddingHorizontal: 6 },
  choice: {
    flex: 1,
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    minHeight: 44,
    paddingHorizontal: 10,
    paddingVertical: 7,
    borderRadius: 6,
    outlineOffset: -2,
  },
  nested: { paddingLeft: 20 },
  mark: { ...centred, width: 22, height: 22 },
  texts: { flex: 1 },
  label: { fontSize: 13, lineHeight: 19 },
  description: { fontSize: 11.5, lineHeight: 16 },
  ring: { ...centred, width: 16, height: 16, borderRadius: 8, borderWidth: 1.5 },
  dot: { width: 6, height: 6, borderRadius: 3 },
  favorite: { width: 30, height: 30, borderRadius: 15, marginHorizontal: 4 },
});
