/** Switches, checkboxes and radios. They are controlled: the caller owns the value. */
import type { ReactElement, ReactNode } from "react";
import { type GestureResponderEvent, StyleSheet, View } from "react-native";
import { SolidFont } from "../../icons/iconFonts";
import { LineIcon } from "../../icons/lineIconWrapper";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { CONTROL_RADIUS } from "../../tokens/kitMetrics";
import { byDensity, touchHeight, touchHitSlop } from "../../tokens/phoneDensity";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { ControlPressable } from "../interaction";
import { useFormButtonScope, useSettingRowControl, useUnifiedLook } from "../styles/controlScopes";
import { ControlText, useControlAppearance } from "../text/controlText";

/**
 * `value` and `onChange` are both required because the switch holds no state of its own.
 */
export interface ControlToggleProps {
  readonly value: boolean;
  readonly onChange: (value: boolean) => void;
  /**
   * Doubles as the accessible name when `accessibilityLabel` is absent, even where the visible
   * text is left out.
   */
  readonly label?: string;
  /** Shown under the label, and only if there is one. */
  readonly description?: string;
  readonly disabled?: boolean;
  readonly testID?: string;
  readonly accessibilityLabel?: string;
}

/**
 * A press calls `onChange` with the opposite of the current `value` and changes nothing by itself.
 * If the caller doesn't pass the new value back, the thumb stays where it is and the next press
 * reports the same value again.
 */
export function ControlToggle({
  value,
  onChange,
  label,
  description,
  disabled = false,
  testID,
  accessibilityLabel,
}: ControlToggleProps): ReactElement {
  const { palette, fill } = useControlAppearance();
  const unified = useUnifiedLook();
  // The row already shows the setting's title, so the switch leaves out its own text, description
  // included. The hook stands before `&&` so that it runs on every render; behind `unified` it
  // would be skipped at times, which breaks React's rule on hook order.
  const isLabelledByRow = useSettingRowControl() && unified;
  // Track and thumb are chosen as a pair so that the thumb contrasts with the track it sits on.
  // They apply only to a switch that is on.
  const onColors = unified
    ? { track: palette.primaryBg, thumb: palette.primaryFg }
    : { track: palette.accent, thumb: palette.onAccent };
  // Covers the enabled states only. When disabled, the thumb and track take muted colours whatever
  // the value, and just the thumb's position still tells on from off.
  const enabledThumb = value ? onColors.thumb : palette.textSecondary;
  return (
    <ControlPressable
      role="switch"
      aria-label={accessibilityLabel ?? label}
      aria-checked={value}
      disabled={disabled}
      hitSlop={touchHitSlop(32)}
      onPress={() => onChange(!value)}
      testID={testID}
      style={(state) => [styles.toggle, { backgroundColor: fill(state, false, disabled) }]}
    >
      <View
        {...controlMark}
        style={[
          styles.track,
          { backgroundColor: value && !disabled ? onColors.track : palette.surface3 },
        ]}
      >
        <View
          style={[
            styles.thumb,
            value && styles.thumbOn,
            { backgroundColor: disabled ? palette.textTertiary : enabledThumb },
          ]}
        />
      </View>
      {label && !isLabelledByRow ? (
        <View style={styles.toggleText}>
          <ControlText
            size={13}
            color={disabled ? palette.textTertiary : palette.text}
            style={styles.regular}
          >
            {label}
          </ControlText>
          {description ? (
            <ControlText size={12.5} color={palette.muted} style={{ lineHeight: 18 }}>
              {description}
            </ControlText>
          ) : null}
        </View>
      ) : null}
    </ControlPressable>
  );
}

/** A data attribute that lets a web page find the part of a control that shows its state. */
const controlMark: object = { dataSet: { zanvoControlMark: "true" } };

/**
 * Shared by both kinds of choice. The text can come from `label` and `detail` or be replaced by
 * `children`, but `label` remains the accessible name either way unless `accessibilityLabel` is
 * given.
 */
export interface ControlChoiceProps {
  /**
   * Also picks the drawing: anything but "checkbox", including no role, gets the round mark.
   */
  readonly role?: "checkbox" | "radio";
  readonly checked?: boolean;
  readonly disabled?: boolean;
  /**
   * Receives the press event, not the next state. The caller works out the new `checked` itself,
   * and a radio that is already checked still calls this.
   */
  readonly onPress?: (event: GestureResponderEvent) => void;
  readonly label?: string;
  readonly detail?: string;
  /** Rendered instead of the label and detail. */
  readonly children?: ReactNode;
  /**
   * On `ControlChoice` itself this only adds vertical padding. `Checkbox` and `Radio` take it out
   * of the props and give it to the surrounding surface instead, so the padding isn't applied
   * twice.
   */
  readonly outlined?: boolean;
  readonly testID?: string;
  readonly accessibilityLabel?: string;
  readonly accessibilityHint?: string;
}

/** A checkbox or radio with its text. */
export function ControlChoice({
  role,
  checked = false,
  disabled = false,
  onPress,
  label,
  detail,
  children,
  outlined = false,
  testID,
  accessibilityLabel,
  accessibilityHint,
}: ControlChoiceProps): ReactElement {
  const { palette, fill } = useControlAppearance();
  // Inside a form the text grows from 13 to 14 and the row is aligned to the top, so the mark
  // stays beside the first line of a longer text.
  const inForm = useFormButtonScope();
  return (
    <ControlPressable
      role={role}
      aria-label={accessibilityLabel ?? label}
      accessibilityHint={accessibilityHint}
      aria-checked={checked}
      disabled={disabled}
      onPress={onPress}
      testID={testID}
      style={(state) => [
        styles.choice,
        inForm && styles.formChoice,
        outlined && { paddingVertical: SPACING.m },
        { backgroundColor: fill(state, false, disabled) },
      ]}
    >
      <ChoiceMark isCheckbox={role === "checkbox"} checked={checked} disabled={disabled} />
      {children ?? (
        <View style={styles.choiceText}>
          {label ? (
            <ControlText
              controlLabel={inForm}
              size={inForm ? 14 : 13}
              color={disabled ? palette.textTertiary : palette.text}
              style={styles.regular}
            >
              {label}
            </ControlText>
          ) : null}
          {detail ? (
            <ControlText size={12.5} color={palette.muted}>
              {detail}
            </ControlText>
          ) : null}
        </View>
      )}
    </ControlPressable>
  );
}

interface MarkProps {
  readonly checked?: boolean;
  readonly disabled?: boolean;
}

/**
 * Draws the box or circle and, if checked, the tick or dot inside it. It is hidden from assistive
 * technology because the surrounding control already announces its role and checked state.
 */
function ChoiceMark({
  isCheckbox,
  checked = false,
  disabled = false,
}: MarkProps & { readonly isCheckbox: boolean }): ReactElement {
  const palette = useZodaTheme();
  const inForm = useFormButtonScope();
  // Only a checkbox in a form uses 18; a radio in a form and both kinds elsewhere use 16. The
  // alternative density uses 22 for all of them.
  const side = byDensity(isCheckbox && inForm ? 18 : 16, 22);
  const squareRadius = inForm ? RADIUS.xs : RADIUS.mark;
  const emptyFill = inForm ? palette.inputSurface : palette.surface3;
  // Must suit the fill behind it: `onAccent` sits on the accent fill, while a disabled mark has
  // the empty fill and needs a grey glyph.
  const glyphColor = disabled ? palette.textTertiary : palette.onAccent;
  // A checked but disabled mark keeps its tick or dot yet loses the accent fill, and so gets the
  // border of an empty one.
  const isFilled = checked && !disabled;
  return (
    <View
      {...controlMark}
      aria-hidden
      style={[
        styles.mark,
        {
          width: side,
          height: side,
          marginTop: inForm ? 1 : 0,
          borderRadius: isCheckbox ? squareRadius : RADIUS.pill,
          backgroundColor: isFilled ? palette.accent : emptyFill,
          // On light surfaces the fill alone is almost invisible.
          borderWidth: isFilled ? 0 : 1,
          borderColor: disabled ? palette.borderStrong : palette.textTertiary,
        },
      ]}
    >
      {checked &&
        (isCheckbox ? (
          <LineIcon name="check" size={12} color={glyphColor} />
        ) : (
          <View style={[styles.radioDot, { backgroundColor: glyphColor }]} />
        ))}
    </View>
  );
}

export interface ChoiceOptionSurfaceProps {
  readonly outlined?: boolean;
  readonly children?: ReactNode;
}

/** The background that sets an outlined option apart from its neighbours. */
export function ChoiceOptionSurface({
  outlined = false,
  children,
}: ChoiceOptionSurfaceProps): ReactElement {
  const palette = useZodaTheme();
  // No extra view is added here, so a plain option is laid out directly by its parent. Changing
  // `outlined` on a mounted option changes the element type at this place, and React then remounts
  // the control inside.
  if (!outlined) return <>{children}</>;
  return (
    <View style={[styles.optionSurface, { backgroundColor: palette.surface2 }]}>{children}</View>
  );
}

/**
 * `role` is left out because the two components below fix it themselves.
 */
export type CheckboxProps = Omit<ControlChoiceProps, "role">;

export function Checkbox({ outlined, ...choice }: CheckboxProps): ReactElement {
  // `role` comes after the spread, so a role smuggled in through untyped props can't override it.
  return (
    <ChoiceOptionSurface outlined={outlined}>
      <ControlChoice {...choice} role="checkbox" />
    </ChoiceOptionSurface>
  );
}

/**
 * Knows nothing of other radios. Whoever renders several of them must make sure that one at most
 * is `checked`.
 */
export function Radio({ outlined, ...choice }: CheckboxProps): ReactElement {
  return (
    <ChoiceOptionSurface outlined={outlined}>
      <ControlChoice {...choice} role="radio" />
    </ChoiceOptionSurface>
  );
}

/** The mark alone, for a row that handles the press and announces its state itself. */
export function CheckMark(mark: MarkProps): ReactElement {
  // The glyph pair is ordered checked first, then empty. `SolidMark` relies on that order when it
  // destructures the tuple.
  return <SolidMark {...mark} glyphs={["check-square", "square"]} size={byDensity(14, 20)} />;
}

export function RadioMark(mark: MarkProps): ReactElement {
  return <SolidMark {...mark} glyphs={["check-circle", "circle"]} size={byDensity(17, 22)} />;
}

/**
 * Shows the state by glyph, by solid or outline style and by colour. `disabled` changes only the
 * colour, so a disabled mark can still be read as checked or empty.
 */
function SolidMark({
  checked = false,
  disabled = false,
  glyphs: [checkedGlyph, emptyGlyph],
  size,
}: MarkProps & { readonly glyphs: readonly [string, string]; readonly size: number }) {
  const palette = useZodaTheme();
  const enabledColor = checked ? palette.accentText : palette.muted;
  return (
    <View aria-hidden>
      <SolidFont
        name={checked ? checkedGlyph : emptyGlyph}
        solid={checked}
        size={size}
        color={disabled ? palette.textFaint : enabledColor}
      />
    </View>
  );
}

/**
 * Evaluated once when the module loads, and it has to stand above `styles`, which reads it while
 * being created. Thumb plus twice the padding should equal the height: in the second set 18 + 2 *
 * 3 = 24.
 */
const TRACK = byDensity(
  { width: 28, height: 16, padding: SPACING.xxs, thumb: 12 },
  { width: 44, height: 24, padding: 3, thumb: 18 },
);

/**
 * `thumbOn` shifts the thumb by the free width inside the track. With the second set of sizes that
 * is 44 - 2 * 3 - 18 = 20, so its right edge ends exactly at the padding. Change the sizes in
 * `TRACK`, not here, or the thumb will stop short or overshoot.
 */
const styles = StyleSheet.create({
  regular: { fontWeight: "400" },
  toggle: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    minHeight: touchHeight(0, 44),
    borderRadius: RADIUS.xs,
  },
  track: {
    width: TRACK.width,
    height: TRACK.height,
    padding: TRACK.padding,
    justifyContent: "center",
    flexShrink: 0,
    borderRadius: RADIUS.pill,
  },
  thumb: { width: TRACK.thumb, height: TRACK.thumb, borderRadius: RADIUS.pill },
  // Moves the thumb to the right end.
  thumbOn: { marginLeft: TRACK.width - 2 * TRACK.padding - TRACK.thumb },
  toggleText: { flexShrink: 1, minWidth: 0 },
  choice: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    minHeight: touchHeight(16, 44),
    borderRadius: CONTROL_RADIUS,
  },
  formChoice: {
    alignItems: "flex-start",
    gap: SPACING.md,
    minHeight: touchHeight(18, 44),
  },
  // No `flexGrow`: on a phone it would hide the text of side-by-side options or push neighbours
  // out.
  choiceText: { flexShrink: 1, minWidth: 0, gap: SPACING.xxs },
  mark: { alignItems: "center", justifyContent: "center", flexShrink: 0 },
  radioDot: { width: 6, height: 6, borderRadius: RADIUS.pill },
  optionSurface: { borderRadius: 8, paddingVertical: 13, paddingHorizontal: SPACING.xl },
});
