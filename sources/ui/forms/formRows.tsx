/** Row components for forms and lists. */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { ControlPressable } from "../controls/interaction";
import { Slot } from "../controls/slot";
import { isTextContent } from "../controls/slotContent";
import {
  ControlIcon,
  type ControlInteractionState,
  ControlText,
  isActiveState,
} from "../controls/text/controlText";
import type { ZodaPalette } from "../theme/zodaTheme";
import { useZodaTheme } from "../theme/zodaThemeHooks";
import { touchHeight } from "../tokens/phoneDensity";
import { RADIUS, SPACING } from "../tokens/spacingTokens";

/**
 * What a choice shows, without its press handling. `Choice` passes these props on unchanged.
 */
export interface ChoiceContentProps {
  readonly title: string;
  readonly description?: string;
  readonly icon?: string;
  /**
   * Here it colours the icon and keeps room for the check. The check itself is drawn by
   * `InsetSelection`.
   */
  readonly selected?: boolean;
  readonly disabled?: boolean;
  /** Puts the icon above the text instead of beside it. */
  readonly card?: boolean;
}

/**
 * Lays out icon, title and description, either in a row or stacked as a card. It draws no border,
 * background or check, so a caller that uses it alone has to add `choiceBorder` and
 * `InsetSelection` to show the selection in full.
 */
export function ChoiceContent({
  title,
  description,
  icon,
  selected = false,
  disabled = false,
  card = false,
}: ChoiceContentProps): ReactElement {
  const palette = useZodaTheme();
  // The space below the title is added if a description follows. An empty description counts as
  // none.
  const cardTitle = [styles.cardTitle, !!description && { marginBottom: SPACING.xs }];
  // A selected choice gets 28 of padding to the right of its text. The check is positioned
  // absolutely and takes no room in the layout, so without the padding a long title could run
  // under it.
  return (
    <View style={card ? styles.cardContent : styles.rowContent}>
      {icon ? (
        <View style={card && { marginBottom: SPACING.xs }}>
          <ControlIcon name={icon} size={20} color={choiceIconColor(palette, selected, disabled)} />
        </View>
      ) : null}
      <View style={[card ? styles.cardText : styles.rowText, selected && styles.besideCheck]}>
        <ControlText
          controlLabel={!card}
          size={14}
          color={disabled ? palette.textTertiary : palette.text}
          style={card ? cardTitle : styles.regular}
        >
          {title}
        </ControlText>
        {description ? (
          <ControlText
            size={12.5}
            color={disabled ? palette.textTertiary : palette.muted}
            style={{ lineHeight: card ? 20 : 18 }}
          >
            {description}
          </ControlText>
        ) : null}
      </View>
    </View>
  );
}

/** The colour of a selected choice's border, icon and check. */
function selectionColor(palette: ZodaPalette, disabled: boolean): string {
  // Disabled wins over selected, so a choice that is both keeps its border and check, but in grey
  // text colour instead of the accent.
  return disabled ? palette.textTertiary : palette.accent;
}

/**
 * A selected icon has the accent colour and any disabled one `textTertiary`, whether selected or
 * not. The remaining icons are muted.
 */
function choiceIconColor(palette: ZodaPalette, selected: boolean, disabled: boolean): string {
  return selected || disabled ? selectionColor(palette, disabled) : palette.muted;
}

/**
 * The border is 1 wide in both states and merely turns transparent when not selected. If it came
 * and went with the selection, the content would shift by a pixel. A disabled choice that is not
 * selected has no visible border either.
 */
export function choiceBorder(palette: ZodaPalette, selected = false, disabled = false) {
  return {
    borderWidth: 1,
    borderColor: selected ? selectionColor(palette, disabled) : "transparent",
  } as const;
}

export interface InsetSelectionProps {
  readonly selected?: boolean;
  readonly disabled?: boolean;
}

/** The check at the right end of a selected choice. */
export function InsetSelection({
  selected,
  disabled = false,
}: InsetSelectionProps): ReactElement | null {
  // Must stay above the early return, because React needs the same hooks in the same order on
  // every render.
  const palette = useZodaTheme();
  if (!selected) return null;
  // The mark spans the height of the choice to centre the check, and lets presses through to the
  // choice below. Its test ID is the same for all choices, so look it up within one of them.
  return (
    <View testID="option-selected-mark" style={styles.check}>
      <ControlIcon name="check" size={18} color={selectionColor(palette, disabled)} />
    </View>
  );
}

/**
 * `card` is left out because callers choose the layout by the component, `OptionRow` or
 * `ChoiceCard`.
 */
export interface ChoiceProps extends Omit<ChoiceContentProps, "card"> {
  readonly onPress?: () => void;
  readonly testID?: string;
  /**
   * Replaces the title as the accessible name. The description is not part of the default name.
   */
  readonly accessibilityLabel?: string;
}

/** One choice among several, in a row. */
export function OptionRow(props: ChoiceProps): ReactElement {
  // `card` follows the spread so that it wins over a `card` hidden in untyped props.
  return <Choice {...props} card={false} />;
}

/** The same choice as a card. */
export function ChoiceCard(props: ChoiceProps): ReactElement {
  return <Choice {...props} card />;
}

/**
 * The shared body of `OptionRow` and `ChoiceCard`. It takes the press handling and the labels for
 * itself and leaves the rest, including `card`, to `ChoiceContent`.
 */
function Choice({
  onPress,
  testID,
  accessibilityLabel,
  ...content
}: ChoiceProps & { readonly card: boolean }): ReactElement {
  const palette = useZodaTheme();
  // The defaults set here do not reach `content`, where a missing prop stays undefined and
  // `ChoiceContent` applies its own. Keep the defaults of the two in step.
  const { title, selected = false, disabled = false, card } = content;
  // Without `onPress`, the choice cannot be pressed and has no `radio` role, yet it keeps its
  // normal colours: the grey ones depend on `disabled` alone. A list can thus show a choice that
  // is just for reading.
  return (
    <ControlPressable
      role={onPress && "radio"}
      aria-label={accessibilityLabel ?? title}
      aria-selected={selected}
      aria-checked={selected}
      disabled={disabled || !onPress}
      onPress={onPress}
      testID={testID}
      style={(state) => [
        styles.choice,
        { justifyContent: card ? "flex-start" : "center", minHeight: touchHeight(0, 48) },
        choiceSurface(palette, state, selected, disabled),
      ]}
    >
      <ChoiceContent {...content} />
      <InsetSelection selected={selected} disabled={disabled} />
    </ControlPressable>
  );
}

/**
 * Background and border shared by `Choice` and `RichPickerRow`, computed anew for each interaction
 * state.
 */
function choiceSurface(
  palette: ZodaPalette,
  state: ControlInteractionState,
  selected: boolean,
  disabled: boolean,
): ViewStyle {
  // A disabled choice does not react to the pointer, even if the state reports it as active.
  const isHeld = isActiveState(state) && !disabled;
  return {
    backgroundColor: isHeld ? palette.surface3 : palette.inputSurface,
    ...choiceBorder(palette, selected, disabled),
  };
}

export interface KeyValueRowProps {
  readonly label: string;
  /**
   * Text is styled by the row; other content is placed as it is and brings its own style.
   */
  readonly value?: ReactNode;
  /** The last row of a list has no line under it. */
  readonly last?: boolean;
  /** Pushes label and value to the two ends of the row. */
  readonly atEnd?: boolean;
  readonly testID?: string;
}

/**
 * Renders one line of a list of labels and values. Both kinds of value take the free width, so
 * that they start at the same place in rows of equal width.
 */
export function KeyValueRow({
  label,
  value,
  last = false,
  atEnd = false,
  testID,
}: KeyValueRowProps): ReactElement {
  const palette = useZodaTheme();
  // The label is 160 wide but at most 45% of the row. In a row of 400 the limit is 180 and the
  // label keeps its 160; in a row of 300 it is cut to 135. With `atEnd` the label is as wide as
  // its text, up to 60%, and the value is aligned to the right.
  return (
    <View
      testID={testID}
      style={[
        styles.keyValue,
        { borderBottomColor: palette.border, borderBottomWidth: last ? 0 : 1 },
        atEnd && { justifyContent: "space-between" },
      ]}
    >
      <ControlText size={14} color={palette.muted} style={atEnd ? styles.endKey : styles.key}>
        {label}
      </ControlText>
      {isTextContent(value) ? (
        <ControlText
          size={14}
          color={palette.text}
          style={[styles.freeWidth, atEnd && { textAlign: "right" }]}
        >
          {value}
        </ControlText>
      ) : (
        <View style={[styles.freeWidth, { alignItems: atEnd ? "flex-end" : "flex-start" }]}>
          <Slot>{value}</Slot>
        </View>
      )}
    </View>
  );
}

export interface RichPickerRowProps {
  readonly title: string;
  /** Continues the title, muted. */
  readonly titleNote?: string;
  /** Rendered instead of the title, inside its text element. */
  readonly titleContent?: ReactNode;
  readonly description?: string;
  /**
   * Rendered instead of the description. The fallback applies to null and undefined, so passing
   * `false` hides the description as well.
   */
  readonly descriptionContent?: ReactNode;
  readonly icon?: string;
  /** Rendered instead of the icon. */
  readonly leading?: ReactNode;
  readonly tag?: string;
  /**
   * Plain text at the end of the row, not a button of its own: a press on it is a press on the
   * row.
   */
  readonly actionLabel?: string;
  readonly chevron?: boolean;
  readonly selected?: boolean;
  /**
   * Worth passing with `titleNote` or `titleContent`, since the default name consists of `title`
   * alone.
   */
  readonly accessibilityLabel?: string;
  readonly onPress?: () => void;
  readonly disabled?: boolean;
  readonly testID?: string;
}

/** A picker row with more content than an `OptionRow`. It shows selection without a check mark. */
export function RichPickerRow({
  title,
  titleNote,
  titleContent,
  description,
  descriptionContent,
  icon,
  leading,
  tag,
  actionLabel,
  chevron = false,
  selected = false,
  accessibilityLabel,
  onPress,
  disabled = false,
  testID,
}: RichPickerRowProps): ReactElement {
  const palette = useZodaTheme();
  // The same rule as for `OptionRow`, so icons match where both kinds of row appear together. It
  // does not affect `leading`.
  const iconColor = choiceIconColor(palette, selected, disabled);
  // The note is nested in the title's text element, where no `gap` applies, so the space has to be
  // part of the string: `Daily` with the note `paused` reads `Daily paused`. An empty note stays
  // empty and is not rendered.
  const note = titleNote && ` ${titleNote}`;
  // The text grows and pushes tag, action label and chevron to the end. When less than 120 would
  // be left for it, they wrap to a further line and stay at the right there. As with `Choice`, a
  // row without `onPress` cannot be pressed and has no role.
  return (
    <ControlPressable
      role={onPress && "button"}
      aria-label={accessibilityLabel ?? title}
      aria-selected={selected}
      disabled={disabled || !onPress}
      onPress={onPress}
      testID={testID}
      style={(state) => [
        styles.choice,
        styles.rowContent,
        styles.pickerRow,
        choiceSurface(palette, state, selected, disabled),
      ]}
    >
      {leading ?? (icon ? <ControlIcon name={icon} size={20} color={iconColor} /> : null)}
      <View style={styles.pickerText}>
        <ControlText
          size={14}
          color={disabled ? palette.textTertiary : palette.text}
          style={{ fontWeight: "500" }}
        >
          {titleContent ?? title}
          {note && (
            <ControlText size={14} color={palette.muted} style={styles.regular}>
              {note}
            </ControlText>
          )}
        </ControlText>
        {descriptionContent ??
          (description ? (
            <ControlText size={12.5} color={palette.muted} style={{ lineHeight: 18 }}>
              {description}
            </ControlText>
          ) : null)}
      </View>
      {tag ? (
        <View style={[styles.tag, { backgroundColor: palette.modal.tag }]}>
          <ControlText controlLabel size={12} style={styles.regular}>
            {tag}
          </ControlText>
        </View>
      ) : null}
      {actionLabel ? (
        <ControlText
          controlLabel
          size={13}
          color={disabled ? palette.textTertiary : palette.accentText}
          style={styles.regular}
        >
          {actionLabel}
        </ControlText>
      ) : null}
      {chevron && <ControlIcon name="chevron-right" />}
    </ControlPressable>
  );
}

export interface TableCellTextProps {
  readonly title: string;
  /**
   * A second, smaller line. It is muted in all variants and, unlike a plain title, not limited to
   * one line.
   */
  readonly detail?: string;
  readonly align?: "start" | "end";
  /** One line in the regular font. */
  readonly plain?: boolean;
  /** Like `plain`, but muted. */
  readonly muted?: boolean;
}

/**
 * Shows a title with an optional detail below it. By default the title has the weight 500 and may
 * wrap; the plain variants use 400 and cut it after one line.
 */
export function TableCellText({
  title,
  detail,
  align = "start",
  plain = false,
  muted = false,
}: TableCellTextProps): ReactElement {
  const palette = useZodaTheme();
  // `muted` includes `plain`, so it is enough to pass `muted`. The code below asks for `muted`
  // itself just for the colour.
  const isPlain = plain || muted;
  // The end is the right side in every case; it is not mirrored for scripts that run from right to
  // left.
  const textAlign = align === "end" ? "right" : "left";
  // Both alignments are needed: `alignItems` moves the text boxes within the cell, and `textAlign`
  // aligns the lines inside a box when a text wraps.
  return (
    <View style={[styles.cell, { alignItems: align === "end" ? "flex-end" : "flex-start" }]}>
      <ControlText
        controlLabel={!isPlain}
        size={14}
        color={muted ? palette.muted : palette.text}
        numberOfLines={isPlain ? 1 : undefined}
        style={{ textAlign, fontWeight: isPlain ? "400" : "500" }}
      >
        {title}
      </ControlText>
      {detail ? (
        <ControlText size={12.5} color={palette.muted} style={{ textAlign }}>
          {detail}
        </ControlText>
      ) : null}
    </View>
  );
}

/**
 * Holds what does not depend on the theme or the state. The components add colours and selection
 * inline, after these styles, so that the later entries win.
 */
const styles = StyleSheet.create({
  choice: {
    borderRadius: RADIUS.control,
    paddingVertical: SPACING.md,
    paddingHorizontal: SPACING.xl,
  },
  rowContent: { flexDirection: "row", alignItems: "center", gap: SPACING.md },
  // No `flexGrow`: on a phone it would hide the text of side-by-side options or push neighbours
  // out.
  rowText: { flexShrink: 1, minWidth: 0 },
  cardContent: { alignItems: "flex-start" },
  cardText: { minWidth: 0, maxWidth: "100%" },
  cardTitle: { fontWeight: "600", marginTop: SPACING.md },
  regular: { fontWeight: "400" },
  freeWidth: { flex: 1, minWidth: 0 },
  besideCheck: { paddingRight: 28 },
  check: {
    position: "absolute",
    top: 0,
    bottom: 0,
    right: SPACING.xl,
    justifyContent: "center",
    pointerEvents: "none",
  },
  keyValue: {
    flexDirection: "row",
    alignItems: "flex-start",
    gap: SPACING.xl,
    paddingVertical: SPACING.md,
  },
  key: { width: 160, maxWidth: "45%", flexShrink: 0 },
  endKey: { maxWidth: "60%", flexShrink: 0 },
  // On a narrow phone, wrap the trailing content below the text rather than break words.
  pickerRow: { minHeight: touchHeight(0, 56), flexWrap: "wrap", justifyContent: "flex-end" },
  // A phone wraps by `minWidth`, and ignores the flex basis of the only growing child.
  pickerText: { flex: 1, minWidth: 120 },
  tag: {
    paddingVertical: SPACING.xxs,
    paddingHorizontal: SPACING.sm,
    borderRadius: RADIUS.xs,
  },
  cell: { minWidth: 0, flexShrink: 1 },
});
