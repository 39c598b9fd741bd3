/*
 * Draws the backdrop and the panel of a modal and works out how large the panel may be.
 * `StandardModalFrame` measures the room it gets, `standardModalSizes` turns that into a
 * full-screen sheet or a centred panel, and `PanelParts` shares the panel's height between header,
 * content and footer. Heights come from layout events, so the first render works with estimates
 * and later ones correct them. The owner controls `visible`; the frame merely reports a wish to
 * close, and stays silent while it is hidden, covered by another layer or not dismissible.
 */
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import {
  Children,
  createContext,
  type ReactElement,
  type ReactNode,
  type Ref,
  useCallback,
  useContext,
  useState,
} from "react";
import { type LayoutChangeEvent, ScrollView, StyleSheet, View, type ViewStyle } from "react-native";
import { roleOnThisPlatform } from "../controls/accessibilityRoles";
import { ControlPressable } from "../controls/interaction";
import {
  FormButtonScope,
  PageContentScope,
  UnifiedLookScope,
} from "../controls/styles/controlScopes";
import { useControlAppearance, useControlTargetRef } from "../controls/text/controlText";
import { FORM_METRICS, FormFooter } from "../forms/formSurface";
import { FadeUp } from "../motion/motionPrimitives";
import { useZodaTheme } from "../theme/zodaThemeHooks";
import { SPACING } from "../tokens/spacingTokens";
import { LayerAboveKeyboard, ModalLayer, type ModalLayerProps } from "./modalLayer";
import { panelFocusStyle, useDialogFocusBoundary } from "./overlayFocus";
import { useOverlayInsets } from "./windowTitleBar";

/**
 * Upper limits for windowed panels. A window that is too narrow for its size gets a panel of the
 * window's width less the margins.
 */
export const STANDARD_MODAL_WIDTH = { sm: 480, md: 560, lg: 720, xl: 1100 } as const;

/** In a narrower window the panel is a full-screen sheet. */
const COMPACT_BELOW = 720;

/** False while a host with several modal layers shows another one above this. */
export const ModalLayerActiveContext = createContext(true);

export interface StandardModalFrameProps {
  readonly visible: boolean;
  /** Called on the back button, Escape and a backdrop press. The frame never closes itself. */
  readonly onClose?: () => void;
  /**
   * Not drawn by the frame. It is the default for `accessibilityLabel`, so the dialog has a name
   * even without a header.
   */
  readonly title?: string;
  readonly size?: keyof typeof STANDARD_MODAL_WIDTH;
  /** The share of the height that a windowed panel may take. */
  readonly maxHeightPct?: number;
  readonly header?: ReactNode;
  readonly footer?: ReactNode;
  readonly children?: ReactNode;
  readonly scroll?: boolean;
  /** Has no effect: text in the panel is always selectable, as no pressable wraps it. */
  readonly nativeTextSelection?: boolean;
  /** Always use the maximum height. */
  readonly fill?: boolean;
  /** 0 gives the content the whole panel; any other number the standard spacing. */
  readonly contentPadding?: number;
  /**
   * For windowed panels without `fill`, and cut to the maximum height. If omitted, the panel is as
   * high as its content, up to that maximum.
   */
  readonly height?: number;
  /**
   * Concerns the backdrop alone; Escape and the back button still close the modal.
   */
  readonly closeOnBackdrop?: boolean;
  readonly dismissible?: boolean;
  readonly busy?: boolean;
  readonly accessibilityLabel?: string;
  readonly accessibilityRole?: string;
  readonly animationType?: ModalLayerProps["animationType"];
  readonly testID?: string;
  readonly panelRef?: Ref<View>;
}

/** The backdrop, panel and sizing shared by all standard modals. */
export function StandardModalFrame({
  visible,
  onClose,
  title,
  size = "md",
  maxHeightPct = 0.84,
  fill = false,
  height,
  closeOnBackdrop = true,
  dismissible = true,
  busy,
  accessibilityLabel = title,
  accessibilityRole = "dialog",
  animationType = "fade",
  testID,
  panelRef,
  ...parts
}: StandardModalFrameProps): ReactElement {
  const palette = useZodaTheme();
  const insets = useOverlayInsets();
  const window = useWindowSize();
  const isTopLayer = useContext(ModalLayerActiveContext);
  // `close` is undefined unless the modal is visible, on top and dismissible. The back button,
  // Escape and the backdrop all go through it, so a condition added here holds for the three of
  // them.
  const isActive = visible && isTopLayer;
  const close = isActive && dismissible ? onClose : undefined;

  // State rather than a plain ref, because the focus handling runs in an effect that has to run
  // again once the panel is mounted.
  const [panel, setPanel] = useState<View | null>(null);
  const handPanelOn = useControlTargetRef(panelRef);
  // Must keep its identity between renders. React calls a changed ref callback with null and then
  // the view again, which would set the state and make the focus boundary let go of the panel and
  // take it back.
  const takePanel = useCallback(
    (view: View | null) => {
      setPanel(view);
      handPanelOn(view);
    },
    [handPanelOn],
  );
  // `visible` and `active` are separate on purpose here: a covered modal releases the keyboard but
  // keeps its place in the opening order and the element to which the focus returns.
  useDialogFocusBoundary({ visible, active: isTopLayer, panel, dismiss: close });

  // The height of the room around the panel, null until the first layout event.
  const [measuredHeight, setMeasuredHeight] = useState<number | null>(null);
  // Forget the measurement on close, because the window may change before the next opening.
  if (!visible && measuredHeight !== null) setMeasuredHeight(null);
  // Until the measurement arrives, the window less the insets is used: a window of 800 with insets
  // of 24 and 20 gives 756. The measured value replaces it and also reflects the space that
  // `LayerAboveKeyboard` leaves.
  const available = measuredHeight ?? Math.max(0, window.height - insets.top - insets.bottom);
  const sizes = standardModalSizes({
    windowWidth: window.width,
    available,
    width: STANDARD_MODAL_WIDTH[size],
    maxHeightPct,
    fill,
    height,
  });

  // The layer reaches under the system bars, so the overlay colour covers them while the padding
  // keeps the panel clear of them. The backdrop is a sibling behind the panel, not its parent, so
  // a press inside the panel does not reach it. It is kept out of the Tab order and hidden from
  // screen readers, which have the close buttons and Escape. In a compact window `FadeUp` needs an
  // explicit size to fill the room, which otherwise centres its child.
  return (
    <ModalLayer
      visible={visible}
      animationType={animationType}
      onRequestClose={() => close?.()}
      underSystemBars
    >
      <View
        aria-hidden={!isTopLayer}
        style={{
          flex: 1,
          paddingTop: insets.top,
          paddingBottom: insets.bottom,
          backgroundColor: palette.overlay,
          pointerEvents: isActive ? "auto" : "none",
        }}
      >
        <LayerAboveKeyboard>
          <View
            onLayout={measure(setMeasuredHeight)}
            style={[styles.room, !sizes.isCompact && styles.roomAround]}
          >
            <ControlPressable
              testID={testID && `${testID}-backdrop`}
              accessible={false}
              focusable={false}
              aria-hidden
              tabIndex={-1}
              disabled={!close || !closeOnBackdrop}
              onPress={close}
              style={[StyleSheet.absoluteFill, styles.backdrop]}
            />
            <FadeUp
              kind="modal-in"
              style={sizes.isCompact && { width: window.width, height: available }}
            >
              <View
                ref={takePanel}
                tabIndex={-1}
                testID={testID}
                aria-label={accessibilityLabel}
                accessibilityRole={roleOnThisPlatform(accessibilityRole)}
                aria-modal={isActive}
                aria-busy={busy}
                style={[styles.panel, { backgroundColor: palette.card }, sizes.panel]}
              >
                <PanelParts {...parts} sizes={sizes} fills={sizes.isCompact || fill} />
              </View>
            </FadeUp>
          </View>
        </LayerAboveKeyboard>
      </View>
    </ModalLayer>
  );
}

type PanelPartsProps = Pick<
  StandardModalFrameProps,
  "header" | "footer" | "children" | "scroll" | "contentPadding"
>;

/** Header and footer keep their height; the content between them scrolls in what is left. */
function PanelParts({
  header,
  footer,
  children,
  scroll = true,
  contentPadding,
  sizes,
  fills,
}: PanelPartsProps & { readonly sizes: PanelSizes; readonly fills: boolean }): ReactElement {
  // Both start at 0, so the content's limit is a little too generous until the layout events
  // arrive.
  const [headerHeight, setHeaderHeight] = useState(0);
  const [footerHeight, setFooterHeight] = useState(0);
  const spacing = contentPadding !== 0 && styles.spacedContent;
  // The last measured height stays in the state after a header or footer is removed, so it counts
  // only while that part exists. With a maximum of 840, a header of 60 and a footer of 70, the
  // content gets 710.
  const room = sizes.maxHeight - (header ? headerHeight : 0) - (footer ? footerHeight : 0);
  // A panel of fixed extent lets the content stretch. Otherwise the content must not grow, so that
  // a short text gives a low panel, and the limit makes a long one scroll instead of pushing out
  // the footer.
  const scrollRoom = fills ? styles.fill : { flexGrow: 0, maxHeight: Math.max(0, room) };

  let content = <PageContentScope enabled={false}>{children}</PageContentScope>;
  // `Children.toArray` leaves out null, undefined and booleans, so a condition that renders
  // nothing counts as empty and gets a small spacer.
  if (Children.toArray(children).length === 0) {
    content = <View style={{ height: 24 }} />;
  } else if (scroll) {
    content = (
      <PanelScroll style={scrollRoom} spacing={spacing}>
        {content}
      </PanelScroll>
    );
  } else {
    // Without scrolling no height limit is set here, and the panel clips what does not fit.
    content = <View style={[fills && styles.fill, spacing]}>{content}</View>;
  }
  return (
    <FormButtonScope>
      <UnifiedLookScope>
        {header ? (
          <View style={styles.part} onLayout={measure(setHeaderHeight)}>
            {header}
          </View>
        ) : null}
        {content}
        {footer ? (
          <View style={styles.part} onLayout={measure(setFooterHeight)}>
            <FormFooter>{footer}</FormFooter>
          </View>
        ) : null}
      </UnifiedLookScope>
    </FormButtonScope>
  );
}

/**
 * Overflowing content is a Tab stop, so that the keyboard can scroll it even if it has no controls.
 */
function PanelScroll({
  style,
  spacing,
  children,
}: {
  readonly style: ViewStyle;
  readonly spacing: ViewStyle | false;
  readonly children: ReactNode;
}): ReactElement {
  const focus = useControlAppearance().focus();
  // With both at 0 the view is no Tab stop before it is measured. Content of 300 in a room of 100
  // makes it one; equal heights do not.
  const [room, setRoom] = useState(0);
  const [contentHeight, setContentHeight] = useState(0);
  return (
    <ScrollView
      keyboardShouldPersistTaps="handled"
      tabIndex={contentHeight > room ? 0 : undefined}
      onLayout={measure(setRoom)}
      onContentSizeChange={(_, height) => setContentHeight(height)}
      style={[focus, styles.scroll, style]}
      contentContainerStyle={spacing}
    >
      {children}
    </ScrollView>
  );
}

/**
 * Makes a layout handler that passes on the height. A negative or non-finite height is ignored and
 * the previous value stays, so it cannot spoil the size calculations.
 */
function measure(setHeight: (height: number) => void) {
  return ({ nativeEvent }: LayoutChangeEvent): void => {
    const { height } = nativeEvent.layout;
    if (Number.isFinite(height) && height >= 0) setHeight(height);
  };
}

interface PanelRoom {
  readonly windowWidth: number;
  /** The height between the system's bars and above the keyboard. */
  readonly available: number;
  /**
   * The width wanted for the chosen size, before it is fitted to the window.
   */
  readonly width: number;
  readonly maxHeightPct: number;
  readonly fill: boolean;
  readonly height?: number;
}

interface PanelSizes {
  readonly isCompact: boolean;
  /**
   * The limit for header, content and footer together, from which `PanelParts` derives the room
   * for scrolling.
   */
  readonly maxHeight: number;
  readonly panel: ViewStyle;
}

/**
 * Has no state and reads no context, so it can be checked with plain numbers.
 */
export function standardModalSizes(room: PanelRoom): PanelSizes {
  const { windowWidth, available } = room;
  // A sheet takes the full room and ignores `width`, `maxHeightPct`, `fill` and `height`. A window
  // of 719 gets one, a window of 720 does not.
  if (windowWidth < COMPACT_BELOW) {
    const panel = { width: windowWidth, height: available, borderRadius: 0 };
    return { isCompact: true, maxHeight: available, panel };
  }
  // Rounded to whole units: 777 * 0.84 = 652.68 becomes 653.
  const maxHeight = Math.round(available * room.maxHeightPct);
  // `fill` wins over `height`. With a maximum of 653, a height of 900 becomes 653 and 300 stays
  // 300. An omitted height stays undefined, so the content decides.
  const height = room.fill ? maxHeight : room.height && Math.min(room.height, maxHeight);
  return {
    isCompact: false,
    maxHeight,
    panel: {
      width: Math.min(windowWidth - 2 * SPACING.xl, room.width),
      height,
      maxHeight,
      borderRadius: FORM_METRICS.radius,
    },
  };
}

/**
 * `room` centres the panel, and `roomAround` keeps a windowed one off the edges. `part` stops
 * header and footer from shrinking when the content is long, so the content gives way instead.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  room: { flex: 1, alignItems: "center", justifyContent: "center" },
  roomAround: { padding: SPACING.xl },
  backdrop: { cursor: "auto" },
  panel: { ...panelFocusStyle, overflow: "hidden" },
  part: { flexShrink: 0 },
  // Inset the focus ring, which the panel would clip.
  scroll: { outlineOffset: -2 },
  spacedContent: {
    paddingVertical: FORM_METRICS.insetTop,
    paddingHorizontal: FORM_METRICS.insetX,
    gap: FORM_METRICS.gap,
  },
});
