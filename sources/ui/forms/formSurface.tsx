/*
 * Lays out a form as a card that holds a header, a description, a body and a footer, whose shared
 * horizontal inset lines up their edges. The parts keep no state: callers pass in content and
 * handlers, and presses go back to those handlers. Theme colours are read at render and laid over
 * the static styles. The card opens two scopes for the controls inside it, and the picker that
 * FormControl renders reads its density from useUnifiedLook.
 */
import type { ReactElement, ReactNode } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import { ControlButton } from "../controls/buttons/buttons";
import { LabelledField } from "../controls/fields/textFields";
import { ControlPressable } from "../controls/interaction";
import {
  FormButtonScope,
  UnifiedLookScope,
  useUnifiedLook,
} from "../controls/styles/controlScopes";
import { ControlIcon, ControlText, isActiveState } from "../controls/text/controlText";
import { useZodaTheme } from "../theme/zodaThemeHooks";
import { touchHeight, touchHitSlop } from "../tokens/phoneDensity";
import { RADIUS, SPACING } from "../tokens/spacingTokens";
import { Typography } from "../tokens/typeScale";

/** Shared with the standard modal, which uses the same layout. */
export const FORM_METRICS = { radius: 14, insetX: 30, insetTop: 26, gap: 18 } as const;

interface FormPartProps {
  readonly children?: ReactNode;
  readonly testID?: string;
}

interface StyledFormPartProps extends FormPartProps {
  /** Applied last, so that a caller can change the part's own look. */
  readonly style?: StyleProp<ViewStyle>;
}

/** The card that holds a form. */
export function FormSurface({ children, testID, style }: StyledFormPartProps): ReactElement {
  const palette = useZodaTheme();
  // The scopes surround the children, so a control at any depth can pick them up without a prop. A
  // picker inside the card asks for a minimum height of 38 instead of 44 this way.
  return (
    <UnifiedLookScope>
      <FormButtonScope>
        <View testID={testID} style={[styles.surface, { backgroundColor: palette.card }, style]}>
          {children}
        </View>
      </FormButtonScope>
    </UnifiedLookScope>
  );
}

/**
 * Leaving out `onClose` removes the close button, while `disabled` keeps it in place but blocks
 * it.
 */
export interface FormHeaderProps {
  readonly title: string;
  /** Continues the title, muted. */
  readonly titleNote?: string;
  readonly icon?: string;
  readonly onClose?: () => void;
  /** Disables only the close button. */
  readonly disabled?: boolean;
  readonly testID?: string;
}

/**
 * The title takes the width left over by the icon and the button, so the button stays at the right
 * edge and a long title wraps. The note is nested in the heading and flows on after the title, but
 * the button's name leaves it out: "New key" gives "Close New key".
 */
export function FormHeader({
  title,
  titleNote,
  icon,
  onClose,
  disabled,
  testID,
}: FormHeaderProps): ReactElement {
  const palette = useZodaTheme();
  // The icon needs a ternary, since `&&` would leave an empty string directly in a View, which
  // React Native rejects. A missing testID stays undefined instead of turning into
  // "undefined-close".
  return (
    <View testID={testID} style={styles.header}>
      {icon ? <ControlIcon name={icon} size={22} color={palette.text} /> : null}
      <Text role="heading" aria-level={2} style={[styles.title, { color: palette.text }]}>
        {title}
        {titleNote && (
          <Text style={[styles.titleNote, { color: palette.muted }]}>{` ${titleNote}`}</Text>
        )}
      </Text>
      {onClose && (
        <FormCloseButton
          accessibilityLabel={`Close ${title}`}
          onPress={onClose}
          disabled={disabled}
          testID={testID && `${testID}-close`}
        />
      )}
    </View>
  );
}

export interface FormCloseButtonProps {
  /**
   * Required, because the button shows only an icon and has no text to be named by.
   */
  readonly accessibilityLabel: string;
  readonly onPress: () => void;
  readonly disabled?: boolean;
  readonly testID?: string;
}

/**
 * The icon is muted at rest and takes the full text colour while the pressable is active.
 * `disabled` is checked again there, so a disabled button stays muted whatever state is reported.
 */
export function FormCloseButton({
  accessibilityLabel,
  onPress,
  disabled = false,
  testID,
}: FormCloseButtonProps): ReactElement {
  const palette = useZodaTheme();
  return (
    <ControlPressable
      role="button"
      aria-label={accessibilityLabel}
      disabled={disabled}
      onPress={onPress}
      hitSlop={touchHitSlop(40)}
      testID={testID}
      style={styles.closeButton}
    >
      {(state) => (
        <ControlIcon
          name="close"
          size={20}
          color={isActiveState(state) && !disabled ? palette.text : palette.muted}
        />
      )}
    </ControlPressable>
  );
}

/**
 * The side of the square button and, added to the top inset, the header's minimum height: a result
 * of 28 gives 26 + 28 = 54. It must stay above `styles`, which reads it while the module loads.
 */
const CLOSE_SIZE = touchHeight(28, 40);

/**
 * The children go inside a text element, so they should be text or inline elements. The view
 * around it carries the insets.
 */
export function FormDescription({ children, testID }: FormPartProps): ReactElement {
  const palette = useZodaTheme();
  return (
    <View testID={testID} style={styles.description}>
      <ControlText size={14} color={palette.muted} style={styles.prose}>
        {children}
      </ControlText>
    </View>
  );
}

/**
 * The gap of 18 separates the children, so they need no margins of their own.
 */
export function FormBody({ children, testID, style }: StyledFormPartProps): ReactElement {
  return (
    <View testID={testID} style={[styles.body, style]}>
      {children}
    </View>
  );
}

/** The form's row of buttons, aligned right. */
export function FormFooter({ children, testID }: FormPartProps): ReactElement {
  const palette = useZodaTheme();
  // The footer opens the button scope itself, so its buttons get it even outside a FormSurface.
  return (
    <FormButtonScope>
      <View testID={testID} style={[styles.footer, { borderTopColor: palette.border }]}>
        {children}
      </View>
    </FormButtonScope>
  );
}

export interface FormCancelButtonProps {
  readonly label: string;
  readonly onPress?: () => void;
  readonly disabled?: boolean;
  readonly testID?: string;
}

/**
 * The variant and style follow the spread, so they win over anything of the same name in the
 * props.
 */
export function FormCancelButton(props: FormCancelButtonProps): ReactElement {
  return <ControlButton {...props} variant="ghost" style={styles.cancelButton} />;
}

/**
 * `onPress` decides between picker and custom input. `value`, `placeholder`, `disabled` and
 * `accessibilityLabel` reach only the picker, so a custom input must be given its own.
 */
export interface FormControlProps {
  readonly label?: string;
  readonly hint?: string;
  /** A custom input, rendered between the label and the hint. */
  readonly children?: ReactNode;
  /** Renders a picker button that shows `value`, instead of the children. */
  readonly onPress?: () => void;
  readonly value?: string;
  readonly placeholder?: string;
  readonly disabled?: boolean;
  readonly accessibilityLabel?: string;
  readonly testID?: string;
}

/**
 * The field takes the testID as it is and the picker adds a suffix, so "model" finds the whole
 * field and "model-press" the button.
 */
export function FormControl(props: FormControlProps): ReactElement {
  const { label, hint, testID, children } = props;
  return (
    <LabelledField label={label} hint={hint} testID={testID}>
      {props.onPress ? <PickerTrigger {...props} /> : children}
    </LabelledField>
  );
}

/**
 * The border is 2 wide in every state and only changes from transparent to the accent on focus, so
 * focusing does not shift the content.
 */
function PickerTrigger({
  label,
  hint,
  value,
  placeholder,
  onPress,
  disabled = false,
  accessibilityLabel,
  testID,
}: FormControlProps): ReactElement {
  const palette = useZodaTheme();
  const isDense = useUnifiedLook();
  // An empty string counts as no value: the placeholder is shown, in the muted colour. `disabled`
  // overrides either colour further down.
  const restingColor = value ? palette.text : palette.muted;
  const name = accessibilityLabel ?? label;
  // With the label "Model" and the value "Large", the name is "Model" and "Large" is passed as the
  // value text. Without a label, the value or else the placeholder becomes the name, and the value
  // text is left out so that it is not read twice.
  return (
    <ControlPressable
      role="button"
      aria-label={name ?? (value || placeholder)}
      aria-valuetext={name && value}
      accessibilityHint={hint}
      disabled={disabled}
      onPress={onPress}
      testID={testID && `${testID}-press`}
      style={({ focused }) => [
        styles.picker,
        {
          minHeight: touchHeight(isDense ? 38 : 44),
          paddingVertical: isDense ? SPACING.s : SPACING.m,
          backgroundColor: palette.inputSurface,
          borderColor: focused && !disabled ? palette.accent : "transparent",
        },
      ]}
    >
      <ControlText
        size={15}
        color={disabled ? palette.textTertiary : restingColor}
        style={styles.pickerValue}
      >
        {value || placeholder}
      </ControlText>
      <ControlIcon name="chevron-down" />
    </ControlPressable>
  );
}

export interface FormPanelProps extends FormPartProps {
  readonly title?: string;
  readonly description?: string;
}

/** An inset part of a form with its own title. */
export function FormPanel({ title, description, children, testID }: FormPanelProps): ReactElement {
  const palette = useZodaTheme();
  // The title and description bring their own bottom margins, and an empty string counts as
  // absent. The panel sets no gap, so callers space the children themselves.
  return (
    <View testID={testID} style={[styles.panel, { backgroundColor: palette.inputSurface }]}>
      {title ? (
        <ControlText size={14} color={palette.text} style={styles.panelTitle}>
          {title}
        </ControlText>
      ) : null}
      {description ? (
        <ControlText
          size={14}
          color={palette.muted}
          style={[styles.prose, styles.panelDescription]}
        >
          {description}
        </ControlText>
      ) : null}
      {children}
    </View>
  );
}

/**
 * These are created once at load, so colours that depend on the theme are added at render instead.
 * `minWidth: 0` beside `flex: 1` lets a text shrink below its content width in a browser; without
 * it a long title or value could overflow its row.
 */
const styles = StyleSheet.create({
  surface: { borderRadius: FORM_METRICS.radius, overflow: "hidden" },
  header: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.md,
    // Keeps the height when a busy form removes its close button.
    minHeight: FORM_METRICS.insetTop + CLOSE_SIZE,
    paddingTop: FORM_METRICS.insetTop,
    paddingHorizontal: FORM_METRICS.insetX,
  },
  title: {
    ...Typography.text(22),
    fontWeight: "600",
    lineHeight: 28,
    flex: 1,
    minWidth: 0,
  },
  titleNote: { fontWeight: "400" },
  closeButton: {
    width: CLOSE_SIZE,
    height: CLOSE_SIZE,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: RADIUS.control,
    marginRight: -SPACING.xs,
  },
  description: { paddingTop: SPACING.xs, paddingHorizontal: FORM_METRICS.insetX },
  prose: { lineHeight: 21 },
  body: {
    paddingVertical: FORM_METRICS.insetTop,
    paddingHorizontal: FORM_METRICS.insetX,
    gap: FORM_METRICS.gap,
  },
  footer: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    justifyContent: "flex-end",
    gap: SPACING.xl,
    paddingVertical: SPACING.xl,
    paddingHorizontal: FORM_METRICS.insetX,
    borderTopWidth: 1,
  },
  cancelButton: { alignSelf: "center" },
  picker: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.md,
    paddingHorizontal: 14,
    borderWidth: 2,
    borderRadius: RADIUS.control,
  },
  pickerValue: { flex: 1, minWidth: 0 },
  panel: {
    borderRadius: RADIUS.control,
    paddingVertical: SPACING.xl,
    paddingHorizontal: SPACING["3xl"],
  },
  panelTitle: { fontWeight: "600", marginBottom: SPACING.m },
  panelDescription: { marginBottom: SPACING.md },
});
