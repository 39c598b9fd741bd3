import { isNativeBuild } from "@zanvo/zoda/platform/target";
import {
  type ReactElement,
  type ReactNode,
  type Ref,
  type RefCallback,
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

/**
 * The pieces that every control is drawn from: text, glyphs and colours. Sizes are nominal; text and glyphs
 * grow on phones by themselves. What can be pressed is a `ControlPressable` of `interaction`.
 */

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
    fontFamily: controlFamily,
    fontWeight: CONTROL_FONT_WEIGHT,
  } as const;
  // A caller's own weight or family wins in a label too.
  return <Text {...text} style={[base, controlLabel && label, style]} />;
}

/** A browser breaks a long word, such as a path, only where the text may not be wider than its parent. */
const withinParent: TextStyle = isNativeBuild ? {} : { maxWidth: "100%" };

/** The control font has one weight. A browser thickens it for bolder labels until small letters run together. */
const withoutFalseBold: object = isNativeBuild ? {} : { fontSynthesisWeight: "none" };

/** The text style of a control's label where no `ControlText` can stand, as in a text input. */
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

/** A glyph beside or in place of text. It says nothing by itself: the control around it carries the label. */
export function ControlIcon({ name, size = 16, color }: ControlIconProps): ReactElement {
  const palette = useZodaTheme();
  const side = iconSize(size);
  const glyph = controlGlyph(name);
  const drawing = {
    name: glyph.name,
    size: side,
    color: color ?? palette.muted,
    accessible: false,
    style: { width: side, height: side, lineHeight: side, textAlign: "center" },
  } as const;
  if (glyph.source === "stroke") return <StrokeGlyph {...drawing} />;
  if (glyph.source === "line") return <LineIcon {...drawing} />;
  return <ZanvoIcon {...drawing} solid={glyph.name.endsWith("-filled")} />;
}

export interface ControlSpinnerProps {
  readonly size?: number | "small";
  readonly color?: string;
}

/**
 * The platform's spinner. What it stands in says that it is busy, so it is not read out itself. A phone stills
 * it under reduced motion, a browser has to be told.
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
  /** The children may be taller than the line: they stand over it, centred. */
  readonly control?: boolean;
  readonly fill?: boolean;
  readonly children?: ReactNode;
}

/** Sets marks and controls on the text line of a title without making that line taller. */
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

/** What is left of a caller's style: where the control stands, not how it looks. */
export function controlLayoutStyle(style: StyleProp<ViewStyle | TextStyle>): ViewStyle {
  const entries = Object.entries(StyleSheet.flatten(style) ?? {});
  return Object.fromEntries(entries.filter(([key]) => !CONTROL_OWN_STYLE.test(key)));
}

/** Keeps a control at the width of its content. */
export function controlHugStyle() {
  return { alignSelf: "flex-start" } as const;
}

/**
 * Hands a control's view to the caller's ref. A browser shows the title as a tooltip and reads the hint
 * after the label; the phone takes a hint as a property. An empty text takes away what was there.
 */
export function useControlTargetRef(
  ref: Ref<View> | undefined,
  title?: string,
  hint?: string,
): RefCallback<View> {
  return useCallback(
    (target) => {
      if (!isNativeBuild && target) {
        const element = target as unknown as HTMLElement;
        setAttribute(element, "title", title);
        setAttribute(element, "aria-description", hint);
      }
      if (typeof ref === "function") return ref(target);
      if (ref) ref.current = target;
    },
    [ref, title, hint],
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
  /** Reported in browsers alone. */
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

/**
 * The keyboard's focus ring. A browser outlines what has the focus only when it came by keyboard; this
 * gives that outline its colour and place and never draws one itself. Phones draw none. Any closer, no gap
 * would part it from a control of the same colour.
 */
export function controlFocusStyle(palette: ZodaPalette = ZODA_THEME): ViewStyle {
  if (isNativeBuild) return {};
  return { outlineColor: palette.accentText, outlineWidth: 2, outlineOffset: 2 };
}

/** For a page's start. Hover and focus come with each control's own style, so there is no sheet to add. */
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

/** The colours of controls in the active palette; the component draws again when it changes. */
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
  // More than any control's height: what overflows the line never counts towards it.
  overLine: { marginVertical: -100 },
});
