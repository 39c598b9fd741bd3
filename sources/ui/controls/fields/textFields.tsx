/*
 * Provides the text inputs: a framed field, a bare one for use inside other controls, and a search
 * box built around the bare one. All of them end in `ControlField`, which filters the caller's
 * style, adds either the frame or the bare look, and hands the input to `LabelledField` for the
 * label and hint. Scopes around the field, read through hooks, decide the size and surface of a
 * frame. Focus is kept in local state by `useFieldFocus` and shown as the frame's border colour.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { type ReactElement, type ReactNode, type Ref, useId, useMemo, useState } from "react";
import {
  type StyleProp,
  StyleSheet,
  TextInput,
  type TextInputProps,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { CONTROL_HEIGHT } from "../../tokens/controlMetrics";
import { touchHeight, touchHitSlop } from "../../tokens/phoneDensity";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { ACTION_BUTTON } from "../buttons/actionButtonStyles";
import { ControlPressable } from "../interaction";
import { useFormButtonScope, useRaisedSurface, useUnifiedLook } from "../styles/controlScopes";
import {
  ControlIcon,
  ControlText,
  controlLayoutStyle,
  useControlAppearance,
} from "../text/controlText";

export interface ControlFieldProps extends TextInputProps {
  readonly ref?: Ref<TextInput>;
  /**
   * Also the input's accessible name, unless `aria-label` or `accessibilityLabel` is given; those
   * win in that order.
   */
  readonly label?: string;
  readonly labelStyle?: StyleProp<TextStyle>;
  /**
   * Also describes the input to assistive technology. `accessibilityHint` replaces it as the
   * native hint, but `aria-describedby` still points to this text.
   */
  readonly hint?: string;
  /** Bare fields have no frame, for text inside a line or inside a control with a frame of its own. */
  readonly variant?: "framed" | "bare";
  /**
   * Used only by a framed field outside a form; a form scope sets its own height.
   */
  readonly size?: "md" | "lg";
  /** The text size of a bare field. */
  readonly textRole?: "body" | "sm";
  /** Styles the container. Unlike `style` it is not filtered, so it can also hide the field. */
  readonly containerStyle?: StyleProp<ViewStyle>;
  /** Positions the input. Properties that change its look are ignored. */
  readonly style?: StyleProp<TextStyle>;
}

/** A text input with a label above and a hint below. The screen renders any errors itself. */
export function ControlField({
  ref,
  label,
  labelStyle,
  hint,
  variant,
  size,
  textRole,
  containerStyle,
  style,
  accessibilityLabel,
  accessibilityHint,
  onFocus,
  onBlur,
  ...input
}: ControlFieldProps): ReactElement {
  const palette = useZodaTheme();
  // The caller's two handlers are taken out of `input` and wrapped here, so they run once, through
  // `focusEvents`.
  const [focused, focusEvents] = useFieldFocus(onFocus, onBlur);
  const hintId = `control-field-${useId()}`;
  // Only read here: both stay in `input` and still reach the `TextInput`.
  const { multiline = false, editable = true } = input;
  const isBare = variant === "bare";
  const placement = fieldPlacement(style, multiline);
  // Called for bare fields too, though they don't use the result, because hooks must run in the
  // same order on every render.
  const framed = useFieldFrame(size, multiline, focused);
  return (
    <LabelledField
      label={label}
      labelStyle={labelStyle}
      hint={hint}
      hintId={hintId}
      style={[isBare && flexibleWidth(placement), containerStyle]}
    >
      <TextInput
        {...input}
        aria-describedby={hint ? hintId : undefined}
        ref={ref}
        aria-label={input["aria-label"] ?? accessibilityLabel ?? label}
        accessibilityHint={accessibilityHint ?? hint}
        placeholderTextColor={palette.muted}
        {...focusEvents}
        style={[
          frameShowsFocus,
          isBare ? bareField(textRole, multiline) : framed,
          {
            color: editable ? palette.text : palette.textTertiary,
            paddingVertical: multiline ? SPACING.m : 0,
            verticalAlign: multiline ? "top" : "middle",
          },
          inputPlacement(placement),
        ]}
      />
    </LabelledField>
  );
}

export interface LabelledFieldProps
  extends Pick<ControlFieldProps, "label" | "labelStyle" | "hint" | "testID"> {
  /**
   * Must equal the `aria-describedby` of the input in `children`, or the hint is shown without
   * being tied to it.
   */
  readonly hintId?: string;
  readonly style?: StyleProp<ViewStyle>;
  readonly children?: ReactNode;
}

/** Puts a label above and a hint below any input, including a custom one. */
export function LabelledField({
  label,
  labelStyle,
  hint,
  hintId,
  testID,
  style,
  children,
}: LabelledFieldProps): ReactElement {
  const palette = useZodaTheme();
  return (
    <View testID={testID} style={[styles.container, style]}>
      {label ? (
        <ControlText
          controlLabel
          size={13.5}
          color={palette.text}
          style={[styles.label, labelStyle]}
        >
          {label}
        </ControlText>
      ) : null}
      {children}
      {hint ? (
        <View nativeID={hintId} style={styles.hint}>
          <ControlText size={12.5} color={palette.muted} style={styles.hintText}>
            {hint}
          </ControlText>
        </View>
      ) : null}
    </View>
  );
}

/** Tracks focus, and returns handlers that also call the caller's own. */
function useFieldFocus(
  onFocus: TextInputProps["onFocus"],
  onBlur: TextInputProps["onBlur"],
): [boolean, Pick<TextInputProps, "onFocus" | "onBlur">] {
  const [focused, setFocused] = useState(false);
  return [
    focused,
    {
      // Updates the state before calling the caller's handler, which may be absent.
      onFocus(event) {
        setFocused(true);
        onFocus?.(event);
      },
      onBlur(event) {
        setFocused(false);
        onBlur?.(event);
      },
    },
  ];
}

/** Removes the browser's focus ring from an input whose frame already shows the focus. */
export const frameShowsFocus: TextStyle = isNativeBuild ? {} : ({ outlineStyle: "none" } as object);

/**
 * Builds the look of a framed field. The border is always 2 wide and merely transparent without
 * focus, so focusing doesn't shift the text.
 */
function useFieldFrame(
  size: ControlFieldProps["size"],
  multiline: boolean,
  focused: boolean,
): TextStyle {
  const palette = useZodaTheme();
  const inForm = useFormButtonScope();
  const isRaised = useRaisedSurface();
  const isDense = useUnifiedLook();
  const formHeight = isDense ? 38 : 44;
  // In a form `size` is ignored: the base is 44, or 38 in the unified look. Elsewhere `lg` gives
  // 44 and anything else 32. `touchHeight` then has the last word on the value.
  const height = touchHeight(inForm ? formHeight : size === "lg" ? 44 : 32);
  return {
    ...Typography.text(inForm ? 15 : FONT_SIZES.body),
    ...(multiline ? { minHeight: 96 } : { height, minHeight: height }),
    borderWidth: 2,
    borderColor: focused ? palette.accent : "transparent",
    borderRadius: inForm ? RADIUS.control : RADIUS.xs,
    backgroundColor: inForm || isRaised ? palette.inputSurface : palette.surface1,
    paddingHorizontal: inForm ? SPACING.md : 9,
  };
}

/**
 * The counterpart of `useFieldFrame` without border, padding or background. A multiline field has
 * no minimum height here, so the container or the caller's style decides it.
 */
function bareField(textRole: ControlFieldProps["textRole"], multiline: boolean): TextStyle {
  const isSmall = textRole === "sm";
  const height = isSmall ? CONTROL_HEIGHT.sm : CONTROL_HEIGHT.md;
  return {
    ...Typography.text(isSmall ? FONT_SIZES.sm : FONT_SIZES.body),
    ...(multiline ? { minHeight: 0 } : { height, minHeight: height }),
    borderWidth: 0,
    borderRadius: 0,
    backgroundColor: "transparent",
    paddingHorizontal: 0,
  };
}

/**
 * The first group matches the start of a name, so `paddingTop` and `borderColor` are both dropped.
 * The second matches whole names only. `marginTop` and `textAlign` match neither and pass.
 */
const FIELD_OWN_STYLE =
  /^(padding|border|font|outline|textDecoration|textShadow)|^(opacity|backgroundColor|color|letterSpacing)$/;
const HEIGHT = /^(height|minHeight|maxHeight)$/;

/**
 * Keeps the positioning properties of a caller's style. Heights are kept only for multiline fields.
 */
function fieldPlacement(style: StyleProp<TextStyle>, multiline: boolean): TextStyle {
  // Flattening merges nested style arrays, with later entries winning, so the filter sees one
  // value for each property. A missing style gives an empty object.
  const entries = Object.entries(StyleSheet.flatten(style) ?? {});
  return Object.fromEntries(
    entries.filter(([key]) => !FIELD_OWN_STYLE.test(key) && (multiline || !HEIGHT.test(key))),
  );
}

/** Replaces `flex`, which on a phone would collapse the input's height in the field's column. */
function inputPlacement({ flex, ...placement }: TextStyle): TextStyle {
  // For example, `flex: 1` becomes `flexGrow: 1, flexShrink: 1`. `placement` is spread last, so a
  // `flexGrow` or `flexShrink` that the caller set explicitly wins. A `flex` of 0 is simply
  // dropped.
  return flex ? { flexGrow: flex, flexShrink: 1, ...placement } : placement;
}

/**
 * Copies the flex properties to the container of a bare field. The container, not the input, is
 * the item in the caller's row, so without this `flex: 1` on the input wouldn't widen the field.
 */
function flexibleWidth({ flex, flexGrow, flexShrink, flexBasis }: TextStyle): ViewStyle {
  return { flex, flexGrow, flexShrink, flexBasis };
}

/** A frameless input for use within a line of text or a custom control. */
export function ControlInlineInput(props: Omit<ControlFieldProps, "variant">): ReactElement {
  // `variant` comes after the spread, so props can't override it.
  return <ControlField {...props} variant="bare" />;
}

export interface ControlSearchInputProps
  extends Pick<
    TextInputProps,
    "autoFocus" | "returnKeyType" | "onSubmitEditing" | "onKeyPress" | "onFocus" | "onBlur"
  > {
  readonly ref?: Ref<TextInput>;
  /**
   * The caller owns the text. The clear button is present only while this is not empty.
   */
  readonly value: string;
  readonly onChangeText: (text: string) => void;
  /** Called by the clear button instead of `onChangeText`. */
  readonly onClear?: () => void;
  readonly placeholder?: string;
  readonly accessibilityLabel?: string;
  readonly clearLabel?: string;
  readonly disabled?: boolean;
  /**
   * Marks the outer frame; `inputTestID` marks the input itself.
   */
  readonly testID?: string;
  readonly inputTestID?: string;
  readonly style?: StyleProp<ViewStyle>;
}

/**
 * Draws its own frame around a bare field, so that the icon and the clear button sit inside the
 * border.
 */
export function ControlSearchInput({
  ref,
  value,
  onChangeText,
  onClear,
  placeholder = "Search",
  accessibilityLabel,
  clearLabel = "Clear search",
  disabled = false,
  onSubmitEditing,
  onKeyPress,
  onFocus,
  onBlur,
  testID,
  inputTestID,
  style,
  ...input
}: ControlSearchInputProps): ReactElement {
  const { palette, fill } = useControlAppearance();
  const inForm = useFormButtonScope();
  const isRaised = useRaisedSurface();
  // The frame needs the focus state here, outside the bare field. These handlers go down as the
  // field's `onFocus` and `onBlur`, where `ControlField` wraps them again, so one event updates
  // both states and then reaches the caller.
  const [focused, focusEvents] = useFieldFocus(onFocus, onBlur);
  return (
    <View
      testID={testID}
      style={[
        styles.search,
        {
          borderColor: focused ? palette.accent : "transparent",
          backgroundColor: inForm || isRaised ? palette.inputSurface : palette.field,
        },
        controlLayoutStyle(style),
      ]}
    >
      <ControlIcon name="search" />
      <ControlField
        {...input}
        ref={ref}
        variant="bare"
        value={value}
        editable={!disabled}
        aria-disabled={disabled}
        placeholder={placeholder}
        accessibilityLabel={accessibilityLabel ?? placeholder}
        onChangeText={(text) => {
          // Holds back changes even if an event arrives while `editable` is false.
          if (!disabled) onChangeText(text);
        }}
        onSubmitEditing={disabled ? undefined : onSubmitEditing}
        onKeyPress={disabled ? undefined : onKeyPress}
        {...focusEvents}
        testID={inputTestID}
        containerStyle={styles.searchField}
      />
      {value ? (
        <ControlPressable
          {...keepFieldFocus}
          role="button"
          aria-label={clearLabel}
          disabled={disabled}
          hitSlop={touchHitSlop(CONTROL_HEIGHT.sm)}
          onPress={() => (onClear ? onClear() : onChangeText(""))}
          style={(state) => [styles.clear, { backgroundColor: fill(state, false, disabled) }]}
        >
          <ControlIcon
            name="times"
            size={ACTION_BUTTON.fontSize}
            color={disabled ? palette.textTertiary : undefined}
          />
        </ControlPressable>
      ) : null}
    </View>
  );
}

/** The clear button unmounts with the text, so in a browser it must not take the focus. */
const keepFieldFocus: object = isNativeBuild
  ? {}
  : { tabIndex: -1, onMouseDown: (event: MouseEvent) => event.preventDefault() };

export interface FieldColors {
  readonly background: string;
  readonly text: string;
  readonly placeholder: string;
}

/** Colours for a screen that renders its own text input. */
export function useFieldColors(): FieldColors {
  const { fill, text, muted } = useZodaTheme();
  // Depends on the three colours, not on the palette object, so a consumer can use the result as a
  // dependency and it changes only when one of them does.
  return useMemo(() => ({ background: fill, text, placeholder: muted }), [fill, text, muted]);
}

/**
 * `minWidth: 0` on `container` and `searchField` lets a browser shrink them below their content's
 * width; otherwise a long row could push the clear button out of the frame.
 */
const styles = StyleSheet.create({
  container: { minWidth: 0 },
  label: { fontWeight: "400", marginBottom: SPACING.s },
  hint: { marginTop: SPACING.s },
  hintText: { lineHeight: 18 },
  search: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    height: CONTROL_HEIGHT.md,
    paddingHorizontal: 9,
    paddingVertical: 0,
    borderWidth: 2,
    borderRadius: RADIUS.xs,
  },
  searchField: { flex: 1, minWidth: 0 },
  clear: {
    width: CONTROL_HEIGHT.sm,
    height: CONTROL_HEIGHT.sm,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: RADIUS.xs,
  },
});
