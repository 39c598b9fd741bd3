/** Building blocks for navigation lists. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { ReactElement, ReactNode, Ref } from "react";
import {
  type AccessibilityState,
  type GestureResponderEvent,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES } from "../../tokens/typeScale";
import { ControlIconButton, type PopupKind } from "../buttons/buttons";
import { HoverReveal, useAreaAttention, usePointerCanHover } from "../buttons/hoverReveal";
import { ControlPressable } from "../interaction";
import type { PaletteColor } from "../styles/paletteColor";
import { pointerEventStyles } from "../styles/pointerEventStyles";
import { ControlIcon, ControlText, useControlAppearance } from "../text/controlText";

export interface NavigationSectionLabelProps {
  readonly children?: ReactNode;
  /**
   * Falls back to the secondary text colour. NavigationDisclosure passes its target's content
   * colour here so that label and chevron match.
   */
  readonly color?: string;
  /** Renders smaller and fainter, ignoring `color`. */
  readonly heading?: boolean;
  readonly testID?: string;
}

/**
 * Stays on one line and may shrink below its text width, so a long label gives way to its
 * neighbours in a row.
 */
export function NavigationSectionLabel({
  children,
  color,
  heading = false,
  testID,
}: NavigationSectionLabelProps): ReactElement {
  const palette = useZodaTheme();
  return (
    <ControlText
      controlLabel
      size={heading ? FONT_SIZES.sm : FONT_SIZES.body}
      color={heading ? palette.textTertiary : (color ?? palette.textSecondary)}
      numberOfLines={1}
      style={[styles.shrinking, heading && styles.bold]}
      testID={testID}
    >
      {children}
    </ControlText>
  );
}

export interface NavigationTargetProps {
  readonly ref?: Ref<View>;
  /** A function child receives the content colour. */
  readonly children?: ReactNode | ((color: string) => ReactNode);
  readonly onPress?: (event: GestureResponderEvent) => void;
  readonly label?: string;
  readonly accessibilityHint?: string;
  /**
   * Merged with the direct props: `disabled` applies if either source sets it, `expanded` is used
   * only when the prop is undefined, and `checked` and `busy` pass straight through. A `selected`
   * given here is announced but does not highlight the target.
   */
  readonly accessibilityState?: AccessibilityState;
  /** The target represents the current location. */
  readonly current?: boolean;
  /**
   * Highlights like `current`, but does not set `aria-current`.
   */
  readonly selected?: boolean;
  /**
   * False is still announced as collapsed; only undefined means that the target expands nothing.
   * It affects the colours only together with `highlightExpanded`.
   */
  readonly expanded?: boolean;
  readonly highlightExpanded?: boolean;
  readonly disabled?: boolean;
  /** The enclosing group paints the background, so the target does not. */
  readonly groupSurface?: boolean;
  /** Fills only a part of the target, from `left` to its right edge. */
  readonly fillBox?: NavigationFillBox;
  /**
   * Rounds the target itself. A fill box has its own radius.
   */
  readonly radius?: number;
  readonly style?: StyleProp<ViewStyle>;
  readonly testID?: string;
  readonly title?: string;
  /** The id of the popup that the target opens (`aria-controls`). Browsers only. */
  readonly controls?: string;
  readonly hasPopup?: PopupKind;
}

export interface NavigationFillBox {
  readonly left: number;
  /**
   * Defaults to 7, independently of the target's `radius`.
   */
  readonly radius?: number;
  /** The fill while the target is highlighted. */
  readonly selected: string;
}

/**
 * A pressable whose colours and announced state come from the same few flags. The content colour
 * is settled once per render and handed to a function child, while the background is worked out
 * inside the press-state callbacks, so it can follow the interaction. At most one layer is painted
 * here: the target itself, the fill box, or neither when the group paints the surface.
 */
export function NavigationTarget({
  ref,
  children,
  onPress,
  label,
  accessibilityHint,
  accessibilityState: given = {},
  current,
  selected,
  expanded,
  highlightExpanded = false,
  groupSurface = false,
  fillBox,
  radius = RADIUS.xs,
  style,
  testID,
  title,
  controls,
  hasPopup,
  ...target
}: NavigationTargetProps): ReactElement {
  const { palette, fill } = useControlAppearance();
  // An expanded target counts only on request, so an open group is not mistaken for the current
  // location by default.
  const isHighlighted = Boolean(current || selected || (highlightExpanded && expanded));
  const disabled = target.disabled || given.disabled === true;
  const enabledColor = isHighlighted ? palette.text : palette.textSecondary;
  // Disabled wins over highlighted for the content, but the highlight flag still goes to `fill`,
  // so a disabled selected row keeps its background.
  const color = disabled ? palette.textTertiary : enabledColor;
  const content = typeof children === "function" ? children(color) : children;
  // Painting both would stack two backgrounds. `groupSurface` turns off only the target's own
  // fill; a fill box given with it is still drawn.
  const hasOwnFill = !groupSurface && !fillBox;
  // The radius and background come after the caller's `style` and therefore override it. The fill
  // box is rendered before the content so that the content is painted on top.
  return (
    <ControlPressable
      ref={ref}
      role="button"
      aria-label={label}
      accessibilityHint={accessibilityHint}
      aria-selected={current || selected || given.selected}
      aria-current={current ? "page" : undefined}
      aria-expanded={expanded ?? given.expanded}
      aria-checked={given.checked}
      aria-busy={given.busy}
      aria-haspopup={hasPopup}
      aria-controls={controls}
      disabled={disabled}
      onPress={onPress}
      testID={testID}
      title={title}
      style={(state) => [
        style,
        {
          borderRadius: radius,
          backgroundColor: hasOwnFill ? fill(state, isHighlighted, disabled) : "transparent",
        },
      ]}
    >
      {(state) => (
        <>
          {fillBox && (
            <View
              testID={testID && `${testID}-fill`}
              style={[
                styles.fillBox,
                {
                  left: fillBox.left,
                  borderRadius: fillBox.radius ?? 7,
                  backgroundColor: isHighlighted ? fillBox.selected : fill(state, false, disabled),
                },
              ]}
            />
          )}
          {content}
        </>
      )}
    </ControlPressable>
  );
}

/** Sizes a target to its content, so that inline actions follow it directly. */
export function inlineActionsTargetStyle(style: StyleProp<ViewStyle>): ViewStyle {
  // The `flex` shorthand is removed rather than overridden, so that it cannot compete with the
  // longhands below: `{ flex: 1, height: 30 }` keeps just the height. Flattening first also finds
  // a `flex` nested in a style array.
  const { flex: _, ...placement } = StyleSheet.flatten(style) ?? {};
  // The longhands come last, so they also replace any that the caller set. NavigationDisclosure
  // adds `styles.shrinking` after this result to allow shrinking again.
  return { ...placement, flexGrow: 0, flexShrink: 0, flexBasis: "auto" };
}

export interface NavigationDisclosureProps {
  readonly label: string;
  /**
   * Replaces the label for the row's target only. The separate chevron button still builds its
   * name from `label`.
   */
  readonly accessibilityLabel?: string;
  /**
   * Controlled by the parent: the row keeps no open state, so `onToggle` has to change this value.
   */
  readonly open: boolean;
  /**
   * Called by the target and, with the "reveal" chevron, by that button as well.
   */
  readonly onToggle: (event: GestureResponderEvent) => void;
  /**
   * "reveal" renders the chevron as a separate button, which shows only on hover while the group is
   * open.
   */
  readonly chevron?: "label" | "reveal" | "none";
  readonly heading?: boolean;
  /** Actions at the row's end. `revealed` says whether hover-only content should show. */
  readonly actions?: (revealed: boolean) => ReactNode;
  /** Like `actions`, but directly after the label. */
  readonly inlineActions?: (revealed: boolean) => ReactNode;
  /**
   * Applied to the whole row, before its own corner radius and hover background, which therefore
   * win.
   */
  readonly style?: StyleProp<ViewStyle>;
  /**
   * With `inlineActions`, its flex sizing is replaced so that the target hugs its label.
   */
  readonly targetStyle?: StyleProp<ViewStyle>;
  readonly testID?: string;
}

/** The row that expands and collapses a group. */
export function NavigationDisclosure({
  label,
  accessibilityLabel,
  open,
  onToggle,
  chevron = "label",
  heading = false,
  actions,
  inlineActions,
  style,
  targetStyle,
  testID,
}: NavigationDisclosureProps): ReactElement {
  const palette = useZodaTheme();
  const { hovered, focused, bind } = useAreaAttention();
  // The hook call must stay first. Behind `hovered ||` it would be skipped on some renders, which
  // breaks React's rule that hooks run in the same order each time. Without hover there is no way
  // to uncover the actions, so they are shown from the start.
  const revealed = !usePointerCanHover() || hovered || focused;
  const chevronIcon = open ? "chevron-down" : "chevron-right";
  // This view paints the hover background across the full row, which is why the target inside is
  // marked `groupSurface`. With inline actions, an empty flexible view takes up the remaining
  // width and keeps the other controls at the far end. The "reveal" chevron also stays visible
  // while the group is closed.
  return (
    <View
      {...bind}
      testID={testID && `${testID}-row`}
      style={[
        styles.row,
        style,
        styles.disclosure,
        { backgroundColor: hovered ? palette.surface2 : "transparent" },
      ]}
    >
      <NavigationTarget
        testID={testID}
        label={accessibilityLabel ?? label}
        expanded={open}
        onPress={onToggle}
        groupSurface
        // A long label shrinks rather than pushing the actions out of the row.
        style={[
          styles.row,
          inlineActions ? [inlineActionsTargetStyle(targetStyle), styles.shrinking] : targetStyle,
        ]}
      >
        {(color) => (
          <>
            <NavigationSectionLabel color={color} heading={heading}>
              {label}
            </NavigationSectionLabel>
            {chevron === "label" && <ControlIcon name={chevronIcon} size={14} color={color} />}
          </>
        )}
      </NavigationTarget>
      {inlineActions && (
        <>
          <View testID={testID && `${testID}-inline-actions`} style={styles.actions}>
            {inlineActions(revealed)}
          </View>
          <View style={styles.freeWidth} />
        </>
      )}
      {chevron === "reveal" && (
        <HoverReveal testID={testID && `${testID}-chevron`} revealed={revealed || !open}>
          <ControlIconButton
            size="sm"
            icon={chevronIcon}
            expanded={open}
            highlightExpanded={false}
            accessibilityLabel={`${open ? "Fold" : "Unfold"} ${label}`}
            onPress={onToggle}
          />
        </HoverReveal>
      )}
      {actions && <View style={styles.actions}>{actions(revealed)}</View>}
    </View>
  );
}

export interface NavigationAttentionProps {
  /** "accent" is a question, any other colour a warning. */
  readonly tone: PaletteColor;
  readonly size?: number;
}

export function NavigationAttention({ tone, size }: NavigationAttentionProps): ReactElement {
  const palette = useZodaTheme();
  // The accent tone uses the palette's `accentText` entry; any other tone is itself the palette
  // key.
  return tone === "accent" ? (
    <ControlIcon name="question-circle" size={size} color={palette.accentText} />
  ) : (
    <ControlIcon name="warning" size={size} color={palette[tone]} />
  );
}

/**
 * Values are palette keys, not colours, so the dot follows the active theme. The `satisfies` check
 * rejects a key that the palette lacks, while `as const` keeps the tone names exact for the props
 * below.
 */
const DOT_COLORS = {
  neutral: "textTertiary",
  accent: "accentText",
  warn: "warn",
  danger: "danger",
} as const satisfies Record<string, PaletteColor>;

export interface NavigationInitialsProps {
  readonly initials: string;
  readonly tone: keyof typeof DOT_COLORS;
  /**
   * Strengthens the initials only; the dot's colour depends on `tone` alone.
   */
  readonly current?: boolean;
}

/** Initials that represent a row where its label does not fit. */
export function NavigationInitials({
  initials,
  tone,
  current = false,
}: NavigationInitialsProps): ReactElement {
  const palette = useZodaTheme();
  // If the lookup finds nothing, the dot keeps its size but gets no background.
  const dot = lookUp(DOT_COLORS, tone);
  // Hidden from screen readers and transparent to presses, so the enclosing row has to supply both
  // the name and the press handling.
  return (
    <View aria-hidden style={[styles.initials, pointerEventStyles.none]}>
      <ControlText
        controlLabel
        size={FONT_SIZES.micro}
        color={current ? palette.text : palette.textSecondary}
        numberOfLines={1}
      >
        {initials}
      </ControlText>
      <View style={[styles.dot, dot && { backgroundColor: palette[dot] }]} />
    </View>
  );
}

export interface NavigationRowMetadataProps {
  readonly children?: ReactNode;
  /** Describes the value for screen readers. */
  readonly label?: string;
  /** If given, a dot with this test id marks the row as selected. */
  readonly indicatorTestID?: string;
  /** Puts the dot before the value instead of under it. */
  readonly inline?: boolean;
  /**
   * Set on the text, not on the outer view that carries the label.
   */
  readonly testID?: string;
}

/** A short value at the end of a row. */
export function NavigationRowMetadata({
  children,
  label,
  indicatorTestID,
  inline = false,
  testID,
}: NavigationRowMetadataProps): ReactElement {
  const palette = useZodaTheme();
  // A label turns the outer view into one accessible element, so the label is announced in place
  // of the bare value. The dot comes after the value in the tree; the inline style reverses the
  // row to show it first.
  return (
    <View
      accessible={Boolean(label)}
      aria-label={label || undefined}
      // Browsers announce `aria-label` only on an element with a role.
      role={label && !isNativeBuild ? "img" : undefined}
      style={[styles.metadata, inline && styles.inlineMetadata]}
    >
      <ControlText
        size={FONT_SIZES.sm}
        color={palette.textTertiary}
        numberOfLines={1}
        style={{ fontVariant: ["tabular-nums"] }}
        testID={testID}
      >
        {children}
      </ControlText>
      {indicatorTestID ? (
        <View
          testID={indicatorTestID}
          aria-hidden
          style={[styles.dot, pointerEventStyles.none, { backgroundColor: palette.selectionMark }]}
        />
      ) : null}
    </View>
  );
}

/**
 * `minWidth: 0` lets a flex item become narrower than its content in browsers, which truncating
 * labels need. `fillBox` has no left edge because each target supplies it, and it ignores the
 * pointer so that presses reach the target.
 */
const styles = StyleSheet.create({
  shrinking: { flexShrink: 1, minWidth: 0 },
  freeWidth: { flex: 1, minWidth: 0 },
  bold: { fontWeight: "600" },
  fillBox: { position: "absolute", top: 0, bottom: 0, right: 0, pointerEvents: "none" },
  row: { flexDirection: "row", alignItems: "center" },
  disclosure: { borderRadius: RADIUS.xs },
  actions: { flexDirection: "row", alignItems: "center", flexShrink: 0 },
  initials: { alignItems: "center", justifyContent: "center", gap: SPACING.xxs },
  dot: { width: 6, height: 6, borderRadius: RADIUS.mark },
  metadata: { flexShrink: 0, alignItems: "flex-end", gap: SPACING.xxs },
  inlineMetadata: { flexDirection: "row-reverse", alignItems: "center" },
});
