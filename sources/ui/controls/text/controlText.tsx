/**
 * The text, glyphs and colours that all controls are built from. Sizes are nominal: text and glyphs
 * scale up on phones automatically. For pressables, see `ControlPressable` in `interaction`.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import {
  type ReactElement,
  type ReactNode,
  type Ref,
  type RefCallback,
  type RefObject,
  useCallback,
  useMemo,
} from "react";
import {
  ActivityIndicator,
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";
import { LineIcon } from "../../icons/lineIconWrapper";
import { ZanvoIcon } from "../../icons/productIcon";
import { StrokeGlyph } from "../../icons/strokeIcons";
import { useReducedMotionPreference } from "../../motion/motionPrimitives";
import { ZODA_THEME, type ZodaPalette } from "../../theme/zodaTheme";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { CONTROL_FONT_SIZE, CONTROL_FONT_WEIGHT } from "../../tokens/controlMetrics";
import { iconSize } from "../../tokens/phoneDensity";
import { getDefaultFont, Typography } from "../../tokens/typeScale";
import { useControlFontFamily } from "./controlFont";
import { controlGlyph } from "./controlTextGlyphs";

export interface ControlTextProps {
  readonly children?: ReactNode;
  readonly size?: number;
  readonly color?: string;
  /** The control font at its own weight, for the labels of controls. */
  readonly controlLabel?: boolean;
  readonly style?: StyleProp<TextStyle>;
  readonly numberOfLines?: number;
  readonly selectable?: boolean;
  readonly testID?: string;
}

export function ControlText({
  size = CONTROL_FONT_SIZE.md,
  color,
  controlLabel = false,
  style,
  ...text
}: ControlTextProps): ReactElement {
  const palette = useZodaTheme();
  const controlFamily = useControlFontFamily();
  const base = { ...withinParent, color: color ?? palette.textSubtle, ...Typography.text(size) };
  const label = {
    ...withoutFalseBold,
    // In a page, the control font has the Latin letters only.
    fontFamily: isNativeBuild ? controlFamily : `${controlFamily}, ${getDefaultFont()}`,
    fontWeight: CONTROL_FONT_WEIGHT,
  } as const;
  // A caller's own weight or family wins in a label too.
  return <Text {...text} style={[base, controlLabel && label, style]} />;
}

/** A browser breaks a long word, such as a path, only if the text's width is limited. */
const withinParent: TextStyle = isNativeBuild ? {} : { maxWidth: "100%" };

/**
 * The control font has a single weight, and a browser's synthetic bold makes small letters run
 * together.
 */
const withoutFalseBold: object = isNativeBuild ? {} : { fontSynthesisWeight: "none" };

/**
 * The style of a control label, for places where `ControlText` cannot be used, such as an input.
 */
export function controlTypography(small = false, family: string = getDefaultFont()) {
  return {
    ...Typography.text(small ? CONTROL_FONT_SIZE.sm : CONTROL_FONT_SIZE.md),
    fontFamily: family,
    fontWeight: CONTROL_FONT_WEIGHT,
  } as const;
}

export interface ControlIconProps {
  readonly name: string;
  readonly size?: number;
  readonly color?: string;
}

/**
 * An icon glyph. It is hidden from screen readers, so the enclosing control must carry the label.
 */
export function ControlIcon({ name, size = 16, color }: ControlIconProps): ReactElement {
  const palette = useZodaTheme();
  const side = iconSize(size);
  const glyph = controlGlyph(name);
  const glyphProps = {
    name: glyph.name,
    size: side,
    color: color ?? palette.muted,
    accessible: false,
    style: { width: side, height: side, lineHeight: side, textAlign: "center" },
  } as const;
  if (glyph.source === "stroke") return <StrokeGlyph {...glyphProps} />;
  if (glyph.source === "line") return <LineIcon {...glyphProps} />;
  return <ZanvoIcon {...glyphProps} solid={glyph.name.endsWith("-filled")} />;
}

export interface ControlSpinnerProps {
  readonly size?: number | "small";
  readonly color?: string;
}

/**
 * The platform's spinner, hidden from screen readers because its container reports being busy. A
 * phone stops it under reduced motion by itself; in a browser we have to.
 */
export function ControlSpinner({ size = 12, color }: ControlSpinnerProps): ReactElement {
  const { muted } = useZodaTheme();
  const isStill = useReducedMotionPreference() && !isNativeBuild;
  return (
    <ActivityIndicator
      aria-hidden
      size={size}
      color={color ?? muted}
      animating={!isStill}
      hidesWhenStopped={false}
    />
  );
}

const ZERO_WIDTH_SPACE = "\u200B";

export interface OnTitleLineProps {
  /** The title's nominal text size. */
  readonly size: number;
  readonly weight?: TextStyle["fontWeight"];
  /** The children may be taller than the line, and then overflow it evenly. */
  readonly control?: boolean;
  readonly fill?: boolean;
  readonly children?: ReactNode;
}

/** Aligns marks and controls with a title's text line without making that line taller. */
export function OnTitleLine({
  size,
  weight,
  control = false,
  fill = false,
  children,
}: OnTitleLineProps): ReactElement {
  const width = fill ? styles.fillingRow : null;
  return (
    <View style={[styles.row, fill ? width : styles.huggingRow]}>
      <View style={styles.strut} aria-hidden>
        <ControlText size={size} style={weight && { fontWeight: weight }}>
          {ZERO_WIDTH_SPACE}
        </ControlText>
      </View>
      {control ? (
        <View testID="on-title-line-control" style={[styles.row, styles.overLine, width]}>
          {children}
        </View>
      ) : (
        children
      )}
    </View>
  );
}

const CONTROL_OWN_STYLE =
  /^(padding|border|font|text|outline)|^(height|minHeight|maxHeight|backgroundColor|color|opacity|boxShadow|shadowColor|shadowOpacity)$/;

/** Keeps the positioning properties of a caller's style and drops those that change the look. */
export function controlLayoutStyle(style: StyleProp<ViewStyle | TextStyle>): ViewStyle {
  const entries = Object.entries(StyleSheet.flatten(style) ?? {});
  return Object.fromEntries(entries.filter(([key]) => !CONTROL_OWN_STYLE.test(key)));
}

/** Keeps a control at the width of its content. */
export function controlHugStyle() {
  return { alignSelf: "flex-start" } as const;
}

/**
 * Forwards a control's view to the caller's ref and, in a browser, sets its tooltip and
 * `aria-description`; the phone takes the hint as a prop instead. An empty string removes the
 * attribute.
 */
export function useControlTargetRef(
  ref: Ref<View> | undefined,
  title?: string,
  hint?: string,
  ownRef?: RefObject<View | null>,
): RefCallback<View> {
  return useCallback(
    (target) => {
      if (ownRef) ownRef.current = target;
      if (!isNativeBuild && target) {
        const element = target as unknown as HTMLElement;
        setAttribute(element, "title", title);
        setAttribute(element, "aria-description", hint);
      }
      if (typeof ref === "function") return ref(target);
      if (ref) ref.current = target;
    },
    [ref, title, hint, ownRef],
  );
}

function setAttribute(element: Element, name: string, value: string | undefined): void {
  if (value === undefined) return;
  if (value) element.setAttribute(name, value);
  else element.removeAttribute(name);
}

/** What a pressable reports to its style and content. Touch screens never report hovering. */
export interface ControlInteractionState {
  readonly hovered?: boolean;
  readonly pressed?: boolean;
  /** Reported only in browsers. */
  readonly focused?: boolean;
}

export function isActiveState(state: ControlInteractionState): boolean {
  return Boolean(state.hovered || state.pressed);
}

export function controlFill(
  state: ControlInteractionState,
  selected = false,
  disabled = false,
  rest = "transparent",
  palette: ZodaPalette = ZODA_THEME,
): string {
  if (disabled) return selected ? palette.surface2 : rest;
  if (selected) return isActiveState(state) ? palette.surface3 : palette.surface2;
  return isActiveState(state) ? palette.surface2 : rest;
}

export function controlForeground(
  _state: ControlInteractionState,
  disabled = false,
  palette: ZodaPalette = ZODA_THEME,
): string {
  return disabled ? palette.textTertiary : palette.text;
}

/** How far a focus ring extends beyond its control. A box that clips must leave this much room. */
export const FOCUS_RING_REACH = 4;

/**
 * Styles the browser's own focus ring, which shows only for keyboard focus; phones have none. The
 * offset keeps the ring distinct from a control of the same colour.
 */
export function controlFocusStyle(palette: ZodaPalette = ZODA_THEME): ViewStyle {
  if (isNativeBuild) return {};
  return { outlineColor: palette.accentText, outlineWidth: 2, outlineOffset: 2 };
}

/** A no-op called at page start: hover and focus are part of each control's own style. */
export function installCanonicalControlCss(): void {}

export interface ControlAppearance {
  readonly palette: ZodaPalette;
  focus(): ViewStyle;
  fill(
    state: ControlInteractionState,
    selected?: boolean,
    disabled?: boolean,
    rest?: string,
  ): string;
  foreground(state: ControlInteractionState, disabled?: boolean): string;
}

/** The control colours of the active palette. Re-renders the component when the palette changes. */
export function useControlAppearance(): ControlAppearance {
  const palette = useZodaTheme();
  return useMemo(
    () => ({
      palette,
      focus: () => controlFocusStyle(palette),
      fill: (state, selected, disabled, rest) =>
        controlFill(state, selected, disabled, rest, palette),
      foreground: (state, disabled) => controlForeground(state, disabled, palette),
    }),
    [palette],
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center" },
  huggingRow: { flexShrink: 0 },
  fillingRow: { flex: 1, minWidth: 0 },
  strut: { width: 0, overflow: "hidden" },
  // The margin exceeds any control's height, so that the children never make the line taller.
  overLine: { marginVertical: -100 },
});
