/*
 * Draws the text button and the glyph button on top of `ControlPressable`. Both reduce their props
 * to a variant and a few flags, and get a fill and a text colour from `buttonPalette` for each
 * interaction state that the pressable reports. The scopes around a text button can change its
 * palette, metrics and variant before that. A busy button refuses presses but is coloured as if at
 * rest, not as disabled, so the two conditions are kept apart throughout.
 */
import type { ReactElement, ReactNode, Ref } from "react";
import {
  type AccessibilityState,
  type GestureResponderEvent,
  type StyleProp,
  StyleSheet,
  type View,
  type ViewStyle,
} from "react-native";
import { labelColor } from "../../theme/palettes";
import { ZODA_THEME, type ZodaPalette } from "../../theme/zodaTheme";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import {
  BUTTON_FONT_SIZE,
  BUTTON_HEIGHT,
  BUTTON_PADDING_X,
  BUTTON_RADIUS,
  CONTROL_HEIGHT,
  HEADER_ACTION_BUTTON,
} from "../../tokens/controlMetrics";
import { byDensity, touchHitSlop } from "../../tokens/phoneDensity";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { CountBadge, type CountBadgeProps } from "../feedback/badges";
import { ControlPressable, contextMenuHandler } from "../interaction";
import { useFormButtonScope, useHeaderActionScope, useNoticeAction } from "../styles/controlScopes";
import {
  ControlIcon,
  type ControlInteractionState,
  ControlSpinner,
  ControlText,
  controlHugStyle,
  controlLayoutStyle,
  isActiveState,
} from "../text/controlText";

export type ControlButtonVariant =
  | "primary"
  | "solid"
  | "surface-primary"
  | "attention"
  | "stop"
  | "danger"
  | "ghost"
  | "link"
  | "secondary";

/**
 * Undefined is the ordinary button and gets the same colours as "secondary".
 */
type Variant = ControlButtonVariant | undefined;

const isFilled = (variant: Variant) =>
  variant === "primary" || variant === "solid" || variant === "surface-primary";
/**
 * Quiet buttons have no fill at rest. Selection, notices and idle glyphs treat them differently
 * from the rest.
 */
const isQuiet = (variant: Variant) => variant === "ghost" || variant === "link";

/**
 * Stands in for the reported state while a button is busy, so that hovering does not change its
 * colours.
 */
const AT_REST: ControlInteractionState = {};
/**
 * Used both to draw the spinner and to work out the padding it replaces, so the two cannot drift
 * apart.
 */
const SPINNER_SIZE = 12;

export interface ButtonColors {
  readonly bg: string;
  readonly fg: string;
}

/** The colours of every button. Precedence: disabled, then selected, then pressed or hovered. */
export function buttonPalette(
  variant: Variant,
  state: ControlInteractionState,
  selected = false,
  disabled = false,
  palette: ZodaPalette = ZODA_THEME,
): ButtonColors {
  // Pressed is tested first, because a mouse that presses a button usually hovers over it too.
  const fill = (rest: string, hovered: string, pressed: string): string => {
    if (state.pressed) return pressed;
    return state.hovered ? hovered : rest;
  };
  const active = isActiveState(state);
  if (disabled) {
    // Appends an alpha channel, so `primaryBg` has to be a six-digit hex colour: "#EDEDEF" becomes
    // "#EDEDEF66", and 0x66 is 102 of 255, or 40% opaque. With an `rgb()` value the result would
    // not be a colour.
    if (isFilled(variant)) return { bg: `${palette.primaryBg}66`, fg: palette.primaryFg };
    return { bg: isQuiet(variant) ? "transparent" : palette.buttonOff, fg: palette.textTertiary };
  }
  if (selected) {
    // Selection overrides the variant's own colours. A selected primary button, for example, gets
    // the neutral `buttonFillHover` and plain text instead of the primary pair.
    const [rest, held] = isQuiet(variant)
      ? [palette.surface2, palette.surface3]
      : [palette.buttonFillHover, palette.buttonFillPress];
    return { bg: active ? held : rest, fg: palette.text };
  }
  if (isFilled(variant)) {
    return {
      bg: fill(palette.primaryBg, palette.primaryHover, palette.primaryPress),
      fg: palette.primaryFg,
    };
  }
  switch (variant) {
    case "attention":
      return {
        bg: fill(palette.accent, palette.attentionHover, palette.attentionPress),
        fg: palette.onAccent,
      };
    case "stop":
      // There is one active fill here, so hovering and pressing look the same.
      return { bg: active ? palette.stopFillHover : palette.stopFill, fg: palette.onStopFill };
    case "danger":
      return {
        bg: fill(palette.dangerTint, palette.dangerHover, palette.dangerPress),
        fg: palette.danger,
      };
    case "ghost":
    case "link":
      return {
        bg: fill("transparent", palette.buttonQuietHover, palette.buttonQuietPress),
        fg: active ? palette.text : palette.textSubtle,
      };
    // Takes "secondary", an undefined variant and any value outside the type.
    default:
      return {
        bg: fill(palette.buttonFill, palette.buttonFillHover, palette.buttonFillPress),
        fg: palette.text,
      };
  }
}

export interface ControlButtonProps {
  readonly label: string;
  readonly variant?: ControlButtonVariant;
  readonly size?: "xs" | "sm" | "md" | "lg";
  /** Name of the glyph before the label; `trailingIcon` goes after it. */
  readonly icon?: string;
  readonly trailingIcon?: string;
  /** An element to render instead of the glyph. */
  readonly iconContent?: ReactNode;
  /**
   * Moves `iconContent` only. `icon` and `trailingIcon` stay on their own sides.
   */
  readonly iconPosition?: "leading" | "trailing";
  /** Shows a long label whole, on several lines. */
  readonly wrapsLabel?: boolean;
  /**
   * Shows a spinner and blocks presses, but leaves the colours of an enabled button.
   */
  readonly loading?: boolean;
  readonly selected?: boolean;
  /** Marks the button as representing the current page. */
  readonly current?: boolean;
  readonly disabled?: boolean;
  /**
   * Its `disabled` and `selected` add to the props of the same name: either source is enough.
   * `checked` and `expanded` are passed on as ARIA attributes.
   */
  readonly accessibilityState?: AccessibilityState;
  readonly accessibilityLabel?: string;
  readonly accessibilityHint?: string;
  readonly hasPopup?: PopupKind;
  /** See `ControlPressable`. The variants "stop" and "danger" always take aimed presses only. */
  readonly aimedAt?: string;
  readonly onPress?: (event: GestureResponderEvent) => void;
  readonly testID?: string;
  /** Positions the button. Size and colour properties are ignored, except `minHeight`. */
  readonly style?: StyleProp<ViewStyle>;
}

export type PopupKind = boolean | "menu" | "listbox" | "dialog";

/**
 * Settles the scopes first, then the flags, then the style. The style list is ordered: base,
 * metrics, wrapping, spinner fit, the caller's layout, and last the caller's minimum height, so
 * each later entry can override an earlier one.
 */
export function ControlButton({
  label,
  variant,
  size,
  icon,
  trailingIcon,
  iconContent,
  iconPosition = "leading",
  wrapsLabel = false,
  loading = false,
  selected = false,
  current = false,
  disabled = false,
  accessibilityState = {},
  accessibilityLabel,
  accessibilityHint,
  hasPopup,
  aimedAt = variant === "stop" || variant === "danger" ? label : undefined,
  onPress,
  testID,
  style,
}: ControlButtonProps): ReactElement {
  const palette = useButtonPalette();
  const inNotice = useNoticeAction();
  // A notice makes the button small whatever `size` says, but a header scope overrides both, since
  // `useButtonMetrics` checks it first.
  const metrics = useButtonMetrics(inNotice ? "sm" : size);
  // A quiet button in a notice gets a fill. Everything below must use this variant, or colours and
  // weight would disagree.
  const effectiveVariant = inNotice && isQuiet(variant) ? "secondary" : variant;
  const isDisabled = disabled || accessibilityState.disabled === true;
  const isSelected = selected || current || accessibilityState.selected === true;
  const isStrong =
    isFilled(effectiveVariant) || effectiveVariant === "attention" || effectiveVariant === "stop";
  // Loading is left out of the disabled flag on purpose of colour: it freezes the state instead,
  // so a loading primary button keeps its opaque fill.
  const colors = (state: ControlInteractionState): ButtonColors =>
    buttonPalette(effectiveVariant, loading ? AT_REST : state, isSelected, isDisabled, palette);
  // Read separately because it goes in after the metrics. On a wrapping button, whose metric
  // height is itself a `minHeight`, the caller's value therefore replaces it, even when smaller.
  const minHeight = StyleSheet.flatten(style)?.minHeight;
  // With no glyph to replace, the spinner takes its space from the padding, so that the button
  // keeps its width.
  const hasGlyph = Boolean(iconContent || icon || trailingIcon);
  // The spinner and its gap are taken half from each side. With a padding of 16 and a gap of 4,
  // each side becomes 16 - (12 + 4) / 2 = 8, and 8 + 8 + 12 + 4 is again 32.
  const spinnerFit = loading &&
    !hasGlyph && {
      gap: SPACING.xs,
      paddingHorizontal: metrics.paddingX - (SPINNER_SIZE + SPACING.xs) / 2,
    };

  return (
    <ControlPressable
      role="button"
      aria-label={accessibilityLabel ?? label}
      accessibilityHint={accessibilityHint}
      aria-selected={isSelected}
      aria-busy={loading}
      aria-checked={accessibilityState.checked}
      aria-expanded={accessibilityState.expanded}
      aria-current={current ? "page" : undefined}
      aria-haspopup={hasPopup}
      disabled={isDisabled || loading}
      aimedAt={aimedAt}
      onPress={onPress}
      testID={testID}
      style={(state) => [
        styles.button,
        {
          [wrapsLabel ? "minHeight" : "height"]: metrics.height,
          borderRadius: metrics.radius,
          paddingHorizontal: metrics.paddingX,
          backgroundColor: colors(state).bg,
        },
        wrapsLabel && styles.wrapping,
        spinnerFit,
        controlLayoutStyle(style),
        minHeight !== undefined && { minHeight },
      ]}
    >
      {(state) => {
        const color = colors(state).fg;
        const glyph = (name?: string) => (name ? <ControlIcon name={name} color={color} /> : null);
        const isTrailing = iconPosition === "trailing";
        // A custom element wins over the named glyph on its side only. With `iconPosition`
        // "trailing" it replaces `trailingIcon`, while `icon` still shows in front. An empty value
        // such as null or false falls back to the glyph.
        const leading = (!isTrailing && iconContent) || glyph(icon);
        const trailing = (isTrailing && iconContent) || glyph(trailingIcon);
        return (
          <>
            {loading ? <ControlSpinner size={SPINNER_SIZE} color={color} /> : leading}
            <ControlText
              controlLabel
              size={metrics.fontSize}
              color={labelColor(palette, color)}
              numberOfLines={wrapsLabel ? undefined : 1}
              style={[styles.label, isStrong && styles.strongLabel]}
            >
              {label}
            </ControlText>
            {!loading && trailing}
          </>
        );
      }}
    </ControlPressable>
  );
}

/** Buttons in forms take the modal's text colours and quiet fills. */
function useButtonPalette(): ZodaPalette {
  const palette = useZodaTheme();
  const inForm = useFormButtonScope();
  if (!inForm) return palette;
  // The modal's `tag` serves as `surface3`, the fill of a selected quiet button that is hovered or
  // pressed. Fills of the other variants, and the hover fill of an unselected quiet button, stay
  // those of the theme.
  const { text, textSecondary, textTertiary, surface2, tag } = palette.modal;
  return { ...palette, text, textSecondary, textTertiary, surface2, surface3: tag };
}

function useButtonMetrics(size: ControlButtonProps["size"] = "md"): ButtonMetrics {
  const inHeader = useHeaderActionScope();
  // Inside a header the requested size has no effect.
  if (inHeader) return HEADER_ACTION_BUTTON;
  // "xs" has no metrics of its own and shares those of "sm".
  const isSmall = size === "sm" || size === "xs";
  // An unknown size looks like "md".
  const effectiveSize = isSmall ? "sm" : size === "lg" ? "lg" : "md";
  return {
    height: BUTTON_HEIGHT[effectiveSize],
    paddingX: BUTTON_PADDING_X[effectiveSize],
    radius: BUTTON_RADIUS[effectiveSize],
    fontSize: BUTTON_FONT_SIZE[effectiveSize],
  };
}

interface ButtonMetrics {
  readonly height: number;
  readonly paddingX: number;
  readonly radius: number;
  readonly fontSize: number;
}

export interface ControlIconButtonProps {
  readonly ref?: Ref<View>;
  readonly icon?: string;
  /** `iconContent` replaces the icon, and `content` replaces both. */
  readonly iconContent?: ReactNode;
  readonly content?: ReactNode;
  readonly variant?: ControlButtonVariant;
  /**
   * Changes more than the corners: the side no longer depends on `size`, and a missing variant
   * means "secondary" instead of "ghost".
   */
  readonly round?: boolean;
  readonly size?: "sm" | "md";
  readonly selected?: boolean;
  /** Also renders as selected. If given, it overrides `selected` for assistive technology. */
  readonly current?: boolean;
  readonly expanded?: boolean;
  /** False leaves an expanded button in its ordinary colours. */
  readonly highlightExpanded?: boolean;
  /** An accent glyph on a quiet fill while selected. */
  readonly selectedStyle?: "glyph-only";
  /**
   * The spinner replaces the glyph or `content`, but a count badge stays.
   */
  readonly loading?: boolean;
  /** Busy without a spinner. */
  readonly busy?: boolean;
  readonly disabled?: boolean;
  readonly countBadge?: Pick<CountBadgeProps, "count" | "tone" | "testID">;
  /** -1 keeps the button from the Tab key, for a group that the arrow keys lead through. */
  readonly tabIndex?: 0 | -1;
  /** See `ControlPressable`. */
  readonly aimedAt?: string;
  readonly onPress?: (event: GestureResponderEvent) => void;
  /** Called on a long press, and in a browser also on right click and the Menu key. */
  readonly onSecondaryAction?: (event: GestureResponderEvent) => void;
  readonly accessibilityLabel?: string;
  readonly testID?: string;
  readonly title?: string;
  /** The id of the popup that the button opens (`aria-controls`). Browsers only. */
  readonly controls?: string;
  readonly hasPopup?: PopupKind;
  readonly dataSet?: Readonly<Record<string, string>>;
}

/**
 * Keeps three notions apart: how the button looks (`isSelected`), what it reports (`current`, else
 * `selected`), and whether it takes input (`isInactive`). A change to one should not be made
 * through another.
 */
export function ControlIconButton({
  ref,
  icon,
  iconContent,
  content,
  variant,
  round = false,
  size = "md",
  selected = false,
  current,
  expanded,
  highlightExpanded = true,
  selectedStyle,
  loading = false,
  busy = false,
  disabled = false,
  countBadge,
  tabIndex,
  aimedAt,
  onPress,
  onSecondaryAction,
  accessibilityLabel,
  testID,
  title,
  controls,
  hasPopup,
  dataSet,
}: ControlIconButtonProps): ReactElement {
  const palette = useZodaTheme();
  const effectiveSize = size === "sm" ? "sm" : "md";
  // The first value is for a pointer and the second for a phone, where both shapes and sizes
  // measure 40.
  const side = byDensity(round ? 28 : CONTROL_HEIGHT[effectiveSize], 40);
  // For looks only. An expanded button is drawn as selected without being reported as such.
  const isSelected = selected || current === true || (expanded === true && highlightExpanded);
  const isBusy = loading || busy;
  // Also keeps the context menu handler off the element, so a right click on a busy or disabled
  // button does not run the secondary action.
  const isInactive = disabled || isBusy;

  const colors = (reported: ControlInteractionState): ButtonColors => {
    const state = isBusy ? AT_REST : reported;
    const active = isActiveState(state);
    // Comes before the general rule, which would give a selected button a fill. A disabled one is
    // let through to get its disabled colours.
    if (selectedStyle === "glyph-only" && isSelected && !disabled) {
      return { bg: active ? palette.surface2 : "transparent", fg: palette.accentText };
    }
    const effectiveVariant = variant ?? (round ? "secondary" : "ghost");
    // Receives `disabled`, not `isInactive`, so a busy button is not greyed out.
    const rule = buttonPalette(effectiveVariant, state, isSelected, disabled, palette);
    // Dimming ends as soon as the button is hovered, pressed or selected. A round button without a
    // variant has `buttonFill` with `textSecondary` at rest, and the brighter `text` under the
    // pointer.
    const isResting = !active && !disabled && !isSelected;
    return isResting && hasQuietGlyph(variant, round)
      ? { bg: rule.bg, fg: palette.textSecondary }
      : rule;
  };

  return (
    <ControlPressable
      ref={ref}
      title={title}
      role="button"
      aria-label={accessibilityLabel}
      accessibilityHint={
        onSecondaryAction && "Long press, right click, or press Menu for more actions."
      }
      aria-selected={current ?? selected}
      aria-expanded={expanded}
      aria-busy={isBusy}
      aria-haspopup={hasPopup}
      aria-controls={controls}
      {...(dataSet && { dataSet })}
      {...(onSecondaryAction &&
        !isInactive && { onContextMenu: contextMenuHandler(onSecondaryAction) })}
      disabled={isInactive}
      tabIndex={tabIndex}
      hitSlop={touchHitSlop(side)}
      aimedAt={aimedAt}
      onPress={onPress}
      onLongPress={onSecondaryAction}
      testID={testID}
      style={(state) => [
        styles.glyphButton,
        {
          width: side,
          height: side,
          borderRadius: round ? RADIUS.pill : BUTTON_RADIUS[effectiveSize],
          backgroundColor: colors(state).bg,
        },
      ]}
    >
      {(state) => {
        const color = colors(state).fg;
        // Only null and undefined fall through here, so `content={false}` leaves the button
        // without a glyph even if `icon` is given.
        const glyph =
          content ?? iconContent ?? (icon ? <ControlIcon name={icon} color={color} /> : null);
        return (
          <>
            {loading ? <ControlSpinner size={SPINNER_SIZE} color={color} /> : glyph}
            {countBadge && <CountBadge {...countBadge} inset />}
          </>
        );
      }}
    </ControlPressable>
  );
}

/** The circular form of the glyph button. */
export function RoundIconButton(props: Omit<ControlIconButtonProps, "round">): ReactElement {
  // `round` follows the spread so that the props cannot undo it.
  return <ControlIconButton {...props} round />;
}

/** Glyphs on a neutral fill are dimmed while idle; on a coloured fill they keep its text colour. */
function hasQuietGlyph(variant: Variant, round: boolean): boolean {
  // A square secondary button is excluded, so its glyph has the full text colour even at rest.
  return variant === undefined || isQuiet(variant) || (round && variant === "secondary");
}

/**
 * `maxWidth` on the button and `flexShrink` on its label work together: a long label is cut off or
 * wrapped instead of pushing the button out of its parent. The gap here is the ordinary one, which
 * the spinner fit overrides.
 */
const styles = StyleSheet.create({
  button: {
    ...controlHugStyle(),
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: SPACING.sm,
    maxWidth: "100%",
    paddingVertical: 0,
  },
  wrapping: { paddingVertical: SPACING.xs },
  label: { flexShrink: 1 },
  strongLabel: { fontWeight: "600" },
  glyphButton: { alignItems: "center", justifyContent: "center", padding: 0 },
});
