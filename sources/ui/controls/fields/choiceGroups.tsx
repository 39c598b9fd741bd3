/** Single-choice groups that show all their options. The caller owns the value. */
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { ChoiceContent, choiceBorder, InsetSelection } from "../../forms/formRows";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { byDensity } from "../../tokens/phoneDensity";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES } from "../../tokens/typeScale";
import { ControlPressable, type ControlPressableProps } from "../interaction";
import { useFormButtonScope, useRaisedSurface } from "../styles/controlScopes";
import {
  ControlText,
  controlHugStyle,
  isActiveState,
  useControlAppearance,
} from "../text/controlText";

interface ChoiceGroupOptionBase {
  /**
   * Must be unique within the group: it is the React key, the value reported to the caller and the
   * end of the default test id.
   */
  readonly id: string;
  readonly label: string;
  readonly disabled?: boolean;
  /**
   * Replaces the visible label as the accessible name.
   */
  readonly accessibilityLabel?: string;
  /** Defaults to the group's test id, a hyphen and the option's `id`. */
  readonly testID?: string;
}

export interface SegmentOption extends ChoiceGroupOptionBase {
  readonly leading?: ReactNode;
}

export interface FormChoiceOption extends ChoiceGroupOptionBase {
  readonly description?: string;
  readonly icon?: string;
  readonly badge?: ReactNode;
}

/**
 * Carries the fields of both option kinds so that one list can serve either group. A group ignores
 * what it does not draw: segments skip `description`, `icon` and `badge`, and form choices skip
 * `leading`.
 */
export type ChoiceGroupOption = SegmentOption & FormChoiceOption;

interface ChoiceGroupBase {
  /**
   * Id of the checked option. If it is missing or matches no option, nothing is checked.
   */
  readonly value?: string;
  /** Also called when the selected option is pressed again. */
  readonly onChange: (id: string) => void;
  /** Called right after `onChange`. */
  readonly onCommit?: (id: string) => void;
  /**
   * Disables every option. An option cannot opt out of it.
   */
  readonly disabled?: boolean;
  /**
   * "vertical" forces a column. "row" is a preference that the rows variants override, as do cards
   * in a narrow window.
   */
  readonly layout?: "row" | "vertical";
  readonly testID?: string;
  readonly accessibilityLabel?: string;
}

/** The props of an option's pressable. */
function choiceOption(group: ChoiceGroupBase, option: ChoiceGroupOptionBase) {
  // Shared by both groups so that role, checked state, disabled state and naming stay the same.
  // With a group test id of "size" and an option id of "small", the default is "size-small";
  // without a group id the option has none either.
  const { id, label, accessibilityLabel, testID } = option;
  return {
    role: "radio",
    "aria-label": accessibilityLabel ?? label,
    "aria-checked": id === group.value,
    disabled: group.disabled === true || option.disabled === true,
    testID: testID ?? (group.testID && `${group.testID}-${id}`),
    // Reports the press without comparing it with the current value, and changes nothing itself.
    // The check mark moves when the caller passes the new value back.
    onPress() {
      group.onChange(id);
      group.onCommit?.(id);
    },
  } as const satisfies ControlPressableProps;
}

export interface ControlChoiceGroupProps extends ChoiceGroupBase {
  readonly options: readonly SegmentOption[];
  /**
   * "rows" stacks the segments in a column, just as the vertical layout does.
   */
  readonly variant?: "segmented" | "rows";
  /**
   * Stretches the group across its parent. In a row the segments also share that width equally.
   */
  readonly equalWidth?: boolean;
}

/** The options as segments of one control. */
export function ControlChoiceGroup(group: ControlChoiceGroupProps): ReactElement {
  // Supplies the palette together with a function that returns a segment's background for its
  // interaction state.
  const { palette, fill } = useControlAppearance();
  // Inside a form or on a raised surface the group uses the input background instead of the usual
  // one.
  const inForm = useFormButtonScope();
  const isRaised = useRaisedSurface();
  // Either setting is enough to stack. A column must not wrap, while a row may continue on a
  // second line when its segments do not fit.
  const isStacked = group.layout === "vertical" || group.variant === "rows";
  return (
    <View
      testID={group.testID}
      role="radiogroup"
      aria-label={group.accessibilityLabel}
      style={[
        styles.segments,
        {
          flexDirection: isStacked ? "column" : "row",
          flexWrap: isStacked ? "nowrap" : "wrap",
          backgroundColor: inForm || isRaised ? palette.inputSurface : palette.surface1,
        },
        // Equal widths need the group to stretch.
        group.equalWidth && { alignSelf: "stretch" },
      ]}
    >
      {group.options.map((option) => {
        const radio = choiceOption(group, option);
        // Read back from the built props instead of being worked out again, so colours cannot
        // disagree with what the pressable announces.
        const { disabled, "aria-checked": isChecked } = radio;
        // Applies to enabled segments. A disabled one uses the tertiary colour even when checked,
        // though it keeps its checked background.
        const enabledColor = isChecked ? palette.text : palette.textSecondary;
        // The equal share is left out of a stacked group, where `flex: 1` would act on height
        // instead of width. A checked segment has a fixed background, so hovering or pressing does
        // not change it.
        return (
          <ControlPressable
            key={option.id}
            {...radio}
            style={(state) => [
              styles.segment,
              group.equalWidth && !isStacked && styles.equalShare,
              { backgroundColor: isChecked ? palette.surface3 : fill(state, false, disabled) },
            ]}
          >
            {option.leading}
            <ControlText
              controlLabel
              size={FONT_SIZES.body}
              color={disabled ? palette.textTertiary : enabledColor}
            >
              {option.label}
            </ControlText>
          </ControlPressable>
        );
      })}
    </View>
  );
}

export interface ControlFormChoiceGroupProps extends ChoiceGroupBase {
  readonly options: readonly FormChoiceOption[];
  /**
   * Anything but "cards" is drawn as rows, including a missing variant.
   */
  readonly variant?: "cards" | "rows";
}

/** In a narrower window, cards are stacked vertically. */
const CARDS_MIN_WINDOW = 400;

/** The options as cards or rows with room for a description. */
export function ControlFormChoiceGroup(group: ControlFormChoiceGroupProps): ReactElement {
  const palette = useZodaTheme();
  // Measures the window, not the group, so a group in a narrow panel of a wide window still uses a
  // row.
  const { width } = useWindowSize();
  const isCards = group.variant === "cards";
  // Cards go side by side from a width of 400; at 399 they stack. Rows stack at any width, even
  // when the layout asks for "row".
  const isStacked = group.layout === "vertical" || !isCards || width < CARDS_MIN_WINDOW;
  return (
    <View
      testID={group.testID}
      role="radiogroup"
      aria-label={group.accessibilityLabel}
      style={[styles.choices, { flexDirection: isStacked ? "column" : "row" }]}
    >
      {group.options.map((option) => {
        const radio = choiceOption(group, option);
        const { disabled, "aria-checked": isChecked } = radio;
        // The hover and press background applies to enabled options only, and the border also
        // depends on the checked state. Side-by-side cards share the width equally. The badge and
        // the selection marker are siblings of the text content, so they come after it.
        return (
          <ControlPressable
            key={option.id}
            {...radio}
            style={(state) => [
              styles.choice,
              {
                justifyContent: isCards ? "flex-start" : "center",
                backgroundColor:
                  !disabled && isActiveState(state) ? palette.surface3 : palette.inputSurface,
                ...choiceBorder(palette, isChecked, disabled),
              },
              !isStacked && styles.equalShare,
            ]}
          >
            <ChoiceContent
              title={option.label}
              description={option.description}
              icon={option.icon}
              selected={isChecked}
              disabled={disabled}
              card={isCards}
            />
            {option.badge}
            <InsetSelection selected={isChecked} disabled={disabled} />
          </ControlPressable>
        );
      })}
    </View>
  );
}

/**
 * Replaces the two fields that differ between the groups and takes the others from the segmented
 * group. `equalWidth` is therefore accepted with every variant, but has no effect on cards or
 * rows.
 */
export type ChoiceGroupProps = Omit<ControlChoiceGroupProps, "options" | "variant"> & {
  readonly options: readonly ChoiceGroupOption[];
  readonly variant?: "segmented" | "cards" | "rows";
};

/** Renders the segmented or the form group, depending on `variant`. */
export function ChoiceGroup({ variant, ...group }: ChoiceGroupProps): ReactElement {
  // "rows" leads to the form group here, although the segmented group has a variant of that name
  // too; that one is reached by using the segmented group directly. A missing variant gives
  // segments.
  return variant === "cards" || variant === "rows" ? (
    <ControlFormChoiceGroup {...group} variant={variant} />
  ) : (
    <ControlChoiceGroup {...group} variant={variant} />
  );
}

/**
 * The gap between segments equals the padding around them, so the spacing is even on all sides.
 * Minimum widths of zero let the form choices shrink below the width of their text instead of
 * overflowing the row.
 */
const styles = StyleSheet.create({
  segments: {
    ...controlHugStyle(),
    gap: SPACING.xxs,
    padding: SPACING.xxs,
    borderRadius: RADIUS.xs,
  },
  segment: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: SPACING.s,
    minHeight: byDensity(28, 44),
    paddingHorizontal: byDensity(SPACING.md, SPACING.xl),
    borderRadius: RADIUS.mark,
  },
  equalShare: { flex: 1 },
  choices: { gap: SPACING.sm, minWidth: 0 },
  choice: {
    minWidth: 0,
    gap: SPACING.s,
    paddingVertical: SPACING.md,
    paddingHorizontal: SPACING.xl,
    borderRadius: 8,
  },
});
