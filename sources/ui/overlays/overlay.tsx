import { clamp } from "@zanvo/zoda/lib/numbers";
import { numberOr } from "@zanvo/zoda/lib/records";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type ReactElement, type ReactNode, useState } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { roleOnThisPlatform } from "../controls/accessibilityRoles";
import { ControlPressable } from "../controls/interaction";
import type { AnchorRectangle } from "../controls/menus/windowPlace";
import type { ZodaPalette } from "../theme/zodaTheme";
import { useZodaTheme } from "../theme/zodaThemeHooks";
import { CARD_RADIUS } from "../tokens/kitMetrics";
import { ModalLayer, type ModalLayerProps } from "./modalLayer";
import { panelFocusStyle, useDialogFocusBoundary } from "./overlayFocus";
import type { WindowInsets } from "./windowInsets";
import { useOverlayInsets } from "./windowTitleBar";

export type OverlayVariant = "popover" | "drawer" | "lightbox";

const NO_ANCHOR: AnchorRectangle = { x: 0, y: 0, width: 0, height: 0 };
const POPOVER_WIDTH = 240;
const DRAWER_WIDTH = 540;
/** The minimum space around a lightbox's panel. */
export const OVERLAY_LIGHTBOX_PADDING = 24;

export interface OverlayProps {
  readonly visible?: boolean;
  /** Called on a backdrop press, the back button and Escape. The overlay never closes itself. */
  readonly onRequestClose?: () => void;
  readonly children?: ReactNode;
  readonly variant?: OverlayVariant;
  readonly anchor?: AnchorRectangle;
  /** A popover stays on this side, even if there is little room. */
  readonly placement?: "below" | "above";
  readonly align?: "start" | "end";
  /** Between the anchor and the popover. */
  readonly offset?: number;
  /** Where a drawer docks. */
  readonly side?: "left" | "right";
  readonly width?: number;
  readonly maxHeight?: number;
  /** Positions a lightbox this far from the top instead of centring it. */
  readonly top?: number;
  readonly dim?: boolean;
  /** Whether the panel has a background and border. */
  readonly chrome?: boolean;
  readonly closeOnBackdrop?: boolean;
  readonly closeOnEscape?: boolean;
  /** Null hides the backdrop from assistive technology. */
  readonly backdropLabel?: string | null;
  readonly backdropTestID?: string;
  readonly animationType?: ModalLayerProps["animationType"];
  /** Assistive technology reads nothing behind the panel. */
  readonly modal?: boolean;
  readonly testID?: string;
  readonly accessibilityLabel?: string;
  readonly accessibilityRole?: string;
  readonly panelStyle?: StyleProp<ViewStyle>;
  /** Wraps the rendered layer, which then extends under the system bars. */
  readonly renderNativeViewport?: (layer: ReactElement) => ReactNode;
}

/** Shows something above the screen: beside a control, docked to a side, or in the middle. */
export function Overlay(props: OverlayProps): ReactElement {
  const {
    visible = true,
    onRequestClose,
    variant = props.anchor ? "popover" : props.side ? "drawer" : "lightbox",
    side,
    dim = variant !== "popover",
    chrome = variant === "drawer",
    closeOnEscape = true,
    animationType = "fade",
    modal = variant !== "popover",
    accessibilityLabel,
    renderNativeViewport,
  } = props;
  const palette = useZodaTheme();
  const room = { window: useWindowSize(), insets: useOverlayInsets() };
  const [panel, setPanel] = useState<View | null>(null);
  useDialogFocusBoundary({
    visible,
    active: true,
    panel,
    dismiss: closeOnEscape ? onRequestClose : undefined,
  });

  // Browsers announce a label or modality only on an element with a role.
  const role = props.accessibilityRole ?? (accessibilityLabel || modal ? "dialog" : undefined);
  const backdrop = (
    <Backdrop
      key="backdrop"
      label={props.backdropLabel}
      testID={props.backdropTestID}
      isBesidePanel={variant === "drawer"}
      onPress={props.closeOnBackdrop === false ? undefined : () => onRequestClose?.()}
    />
  );
  const content = (
    <View
      key="panel"
      ref={setPanel}
      tabIndex={-1}
      testID={props.testID}
      aria-label={accessibilityLabel}
      accessibilityRole={roleOnThisPlatform(role)}
      // ARIA allows `aria-modal` only on dialogs.
      aria-modal={isNativeBuild || role?.endsWith("dialog") ? modal : undefined}
      style={[
        panelFocusStyle,
        panelPlace(variant, props, room),
        chrome && panelChrome(variant, side, palette),
        props.panelStyle,
      ]}
    >
      {props.children}
    </View>
  );
  const layer = (
    <View
      style={[
        styles.layer,
        layerLayout(variant, props.top),
        { backgroundColor: dim ? palette.overlay : "transparent" },
      ]}
    >
      {variant === "drawer" && side === "left" ? [content, backdrop] : [backdrop, content]}
    </View>
  );
  return (
    <ModalLayer
      visible={visible}
      animationType={animationType}
      onRequestClose={onRequestClose}
      accessibilityLabel={accessibilityLabel}
      underSystemBars={renderNativeViewport !== undefined}
    >
      {renderNativeViewport ? renderNativeViewport(layer) : layer}
    </ModalLayer>
  );
}

/** Takes every press outside the panel, so that none reaches the screen beneath. */
function Backdrop({
  label = "Dismiss",
  testID,
  isBesidePanel,
  onPress,
}: {
  readonly label?: string | null;
  readonly testID?: string;
  readonly isBesidePanel: boolean;
  readonly onPress?: () => void;
}): ReactElement {
  const isHidden = label === null;
  return (
    <ControlPressable
      testID={testID}
      disabled={!onPress}
      onPress={onPress}
      accessible={!isHidden}
      focusable={!isHidden}
      aria-hidden={isHidden}
      role={isHidden ? undefined : "button"}
      aria-label={label ?? undefined}
      // In a browser, keyboard users press Escape instead. On the phone -1 would override `focusable`.
      tabIndex={isNativeBuild ? undefined : -1}
      style={[styles.backdrop, isBesidePanel ? styles.besidePanel : StyleSheet.absoluteFill]}
    />
  );
}

interface Room {
  readonly window: { readonly width: number; readonly height: number };
  readonly insets: WindowInsets;
}

function panelPlace(
  variant: OverlayVariant,
  { anchor = NO_ANCHOR, placement, align, offset, width, maxHeight }: OverlayProps,
  { window, insets }: Room,
): ViewStyle {
  if (variant === "lightbox") {
    return { width: width ?? "100%", maxWidth: "100%", maxHeight: maxHeight ?? "100%" };
  }
  if (variant === "drawer") {
    return { width: Math.min(width ?? DRAWER_WIDTH, window.width), maxWidth: "100%" };
  }
  const { position, ...place } = nativePopoverGeometry({
    viewportWidth: window.width,
    viewportHeight: window.height,
    anchorLocal: anchor,
    remainingInsets: insets,
    placement,
    align,
    gap: offset,
    width,
    maxHeight,
  });
  return { position: "absolute", ...place, ...position };
}

function layerLayout(variant: OverlayVariant, top: number | undefined): ViewStyle {
  if (variant === "popover") return {};
  if (variant === "drawer") return { flexDirection: "row" };
  return {
    padding: OVERLAY_LIGHTBOX_PADDING,
    paddingTop: top ?? OVERLAY_LIGHTBOX_PADDING,
    alignItems: "center",
    justifyContent: top === undefined ? "center" : "flex-start",
  };
}

function panelChrome(
  variant: OverlayVariant,
  side: OverlayProps["side"],
  palette: ZodaPalette,
): ViewStyle {
  const surface: ViewStyle = {
    backgroundColor: palette.surface,
    borderColor: palette.borderStrong,
    overflow: "hidden",
  };
  if (variant !== "drawer") return { ...surface, borderWidth: 1, borderRadius: CARD_RADIUS };
  return { ...surface, [side === "left" ? "borderRightWidth" : "borderLeftWidth"]: 1 };
}

export interface PopoverGeometryInput {
  readonly viewportWidth?: number;
  readonly viewportHeight?: number;
  readonly anchorLocal?: Partial<AnchorRectangle>;
  readonly remainingInsets?: Partial<WindowInsets>;
  readonly placement?: "below" | "above";
  readonly align?: "start" | "end";
  readonly gap?: number;
  readonly width?: number;
  readonly maxHeight?: number;
  /** The minimum distance from the window's edges, in addition to the insets. */
  readonly margin?: number;
}

export interface PopoverGeometry {
  readonly left: number;
  readonly width: number;
  readonly maxHeight: number;
  /** From the window's top edge, or from its bottom edge for a panel above its anchor. */
  readonly position: { readonly top: number } | { readonly bottom: number };
}

/**
 * Keeps a popover inside the window. It never flips sides: if space runs out, its maximum height
 * shrinks, down to zero, so the caller must choose the side with room.
 */
export function nativePopoverGeometry(input: PopoverGeometryInput): PopoverGeometry {
  const { anchorLocal: anchor = {}, remainingInsets: insets = {} } = input;
  const windowWidth = length(input.viewportWidth);
  const windowHeight = length(input.viewportHeight);
  const margin = length(input.margin, 8);

  // Clamp left and top first, so that opposite margins never add up to more than the window.
  const left = Math.min(windowWidth, margin + length(insets.left));
  const right = Math.min(windowWidth - left, margin + length(insets.right));
  const top = Math.min(windowHeight, margin + length(insets.top));
  const bottom = Math.min(windowHeight - top, margin + length(insets.bottom));

  const width = Math.min(length(input.width, POPOVER_WIDTH), windowWidth - left - right);
  const anchorX = numberOr(anchor.x, 0);
  const preferred = input.align === "end" ? anchorX + length(anchor.width) - width : anchorX;

  const gap = numberOr(input.gap, 4);
  const anchorY = numberOr(anchor.y, 0);
  const isAbove = input.placement === "above";
  const edge = isAbove
    ? clamp(windowHeight - anchorY + gap, bottom, windowHeight - top)
    : clamp(anchorY + length(anchor.height) + gap, top, windowHeight - bottom);
  const room = windowHeight - edge - (isAbove ? top : bottom);

  return {
    left: clamp(preferred, left, windowWidth - width - right),
    width,
    maxHeight: Math.min(length(input.maxHeight, room), room),
    position: isAbove ? { bottom: edge } : { top: edge },
  };
}

function length(value: number | undefined, fallback = 0): number {
  return Math.max(0, numberOr(value, fallback));
}

const styles = StyleSheet.create({
  layer: { flex: 1 },
  backdrop: { cursor: "auto" },
  besidePanel: { flex: 1 },
});
