/*
 * Draws the title bar's square buttons and their glyphs. `TitleBarControl` passes its hover and
 * active state through `titleBarControlStyle`, which other elements can call to get the same look,
 * and fills itself with its children or else a named icon. Nothing here keeps state of its own:
 * whether a control is active or a window can be restored arrives as a prop. The style helpers
 * read the constant `ZODA_THEME`, while the glyphs take their colour from the theme hook and so
 * must be rendered as components.
 */
import trayMark from "@zanvo/zoda/assets/images/zanvo-mark.png";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { Interactive } from "@zanvo/zoda/ui/controls/uiKit";
import { LineIcon } from "@zanvo/zoda/ui/icons/lineIconWrapper";
import { iconStrokeUnits } from "@zanvo/zoda/ui/icons/strokeIcons";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement, ReactNode } from "react";
import { Image, View, type ViewStyle } from "react-native";
import { Path, Rect, Svg } from "react-native-svg";

export const TITLE_BAR_CONTROL_SIZE = 34;
export const TITLE_BAR_CONTROL_ICON_SIZE = 18;

/**
 * The `{}` default allows a call without arguments for the idle look. Active and hovered share one
 * background, so hovering over an active control changes nothing. `round` gives a radius of 34 / 2
 * = 17, which makes a circle.
 */
export function titleBarControlStyle({
  hovered = false,
  active = false,
  round = false,
} = {}): ViewStyle {
  return {
    width: TITLE_BAR_CONTROL_SIZE,
    height: TITLE_BAR_CONTROL_SIZE,
    borderRadius: round ? TITLE_BAR_CONTROL_SIZE / 2 : RADIUS.control,
    alignItems: "center",
    justifyContent: "center",
    backgroundColor: active || hovered ? ZODA_THEME.hoverSoft : "transparent",
  };
}

export function titleBarControlColor(): string {
  return ZODA_THEME.muted;
}

export interface TitleBarControlProps {
  readonly label: string;
  /**
   * Called without the press event, so a handler with an optional parameter never receives the
   * event in its place.
   */
  readonly onPress: () => void;
  /** Shown when there are no children. */
  readonly icon?: string;
  readonly active?: boolean;
  /**
   * Null and undefined fall back to the icon. Any other value, even `false`, counts as content and
   * suppresses it.
   */
  readonly children?: ReactNode;
  readonly testID?: string;
}

export function TitleBarControl({
  label,
  onPress,
  icon,
  active,
  children,
  testID,
}: TitleBarControlProps): ReactElement {
  return (
    <Interactive
      role="button"
      aria-label={label}
      testID={testID}
      onPress={() => onPress()}
      style={({ hovered }) => titleBarControlStyle({ hovered, active })}
    >
      {children ?? (icon ? <TitleBarGlyphIcon name={icon} /> : null)}
    </Interactive>
  );
}

/**
 * Without `active`, the background is filled only while the pointer hovers.
 */
export function TitleBarButton(props: Omit<TitleBarControlProps, "active">): ReactElement {
  return <TitleBarControl {...props} />;
}

export function TitleBarGlyphIcon({ name }: { readonly name: string }): ReactElement {
  return <LineIcon name={name} size={TITLE_BAR_CONTROL_ICON_SIZE} color={useZodaTheme().muted} />;
}

export function WindowStateGlyph({ restore }: { readonly restore: boolean }): ReactElement {
  const { muted } = useZodaTheme();
  const size = TITLE_BAR_CONTROL_ICON_SIZE;
  // Both glyphs span 6.75 to 17.25 on each axis, so switching between them doesn't shift the icon.
  // In the restore glyph the path starts and ends on the front square's edges, at (9, 9) and (15,
  // 15), leaving out the part of the rear window that the front one covers.
  return (
    <View
      testID={restore ? "window-glyph-restore" : "window-glyph-maximize"}
      style={pointerEventStyles.none}
    >
      <Svg
        width={size}
        height={size}
        viewBox="0 0 24 24"
        fill="none"
        stroke={muted}
        strokeWidth={iconStrokeUnits(size)}
        strokeLinejoin="round"
      >
        {restore ? (
          <>
            <Rect x={6.75} y={9} width={8.25} height={8.25} rx={1} />
            <Path
              d="M9 9V7.75a1 1 0 0 1 1-1h6.25a1 1 0 0 1 1 1V14a1 1 0 0 1-1 1H15"
              strokeLinecap="round"
            />
          </>
        ) : (
          <Rect x={6.75} y={6.75} width={10.5} height={10.5} rx={1} />
        )}
      </Svg>
    </View>
  );
}

/** The product mark, in its own colours unless `color` tints it. */
export function ZanvoTrayMark({
  size,
  color,
}: {
  readonly size: number;
  readonly color?: string;
}): ReactElement {
  // Hidden from assistive technology, so whatever surrounds the mark must supply the accessible
  // name.
  return (
    <Image
      aria-hidden
      testID="zanvo-tray-mark"
      source={trayMark}
      tintColor={color}
      resizeMode="contain"
      style={{ width: size, height: size }}
    />
  );
}
