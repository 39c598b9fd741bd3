import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import {
  type ReactElement,
  type ReactNode,
  type RefObject,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { ScrollView, View } from "react-native";
import { Overlay } from "../../overlays/overlay";
import { type AnchorRectangle, measureInWindow, useWindowPlace } from "./windowPlace";

export interface AnchoredHeaderPopoverProps {
  readonly visible: boolean;
  /** Called on a press outside the panel, the back button and Escape. */
  readonly onClose: () => void;
  readonly children?: ReactNode;
  /**
   * The view that the panel is anchored to. Alternatively, pass its window rectangle as `anchor`.
   */
  readonly anchorRef?: RefObject<View | null>;
  readonly anchor?: AnchorRectangle;
  /** The edge of the anchor with which the panel lines up. */
  readonly placement?: "start" | "end";
  readonly maxWidth?: number;
  readonly maxHeight?: number;
  readonly matchAnchorWidth?: boolean;
  readonly scrollContent?: boolean;
  /** Up to this width the window counts as narrow. */
  readonly mobileSheetBreakpoint?: number;
  /** A raised panel without a border. */
  readonly borderless?: boolean;
  /** The content renders its own background. */
  readonly flatMenu?: boolean;
  readonly testID?: string;
}

/** A panel anchored to a control: below it if it fits, otherwise above. */
export function AnchoredHeaderPopover({
  visible,
  onClose,
  children,
  anchorRef,
  anchor,
  scrollContent = false,
  mobileSheetBreakpoint = 600,
  borderless = false,
  flatMenu = false,
  testID = "header-popover",
  ...placeOptions
}: AnchoredHeaderPopoverProps): ReactElement | null {
  const window = useWindowSize();
  const measured = useWindowPlace(anchor ? undefined : anchorRef, visible);
  const content = useRef<View>(null);
  // The largest height since the panel opened. Otherwise content shortened by a search would move
  // the panel, and might not have room to grow again.
  const [contentHeight, setContentHeight] = useState(0);
  const growTo = (height: number) => setContentHeight((before) => Math.max(before, height));

  // Measure before the first paint, or the panel would jump to the other side of its anchor. The
  // phone measures asynchronously and uses the previous opening's height until then.
  useLayoutEffect(() => {
    if (visible) measureInWindow(content.current, ({ height }) => setContentHeight(height));
  }, [visible]);

  if (!visible) return null;
  const isNarrow = window.width <= mobileSheetBreakpoint;
  const place = popoverPlace({
    ...placeOptions,
    window,
    margin: isNarrow ? 8 : 12,
    anchor: anchor ?? measured,
    ordinaryWidth: flatMenu ? 172 : 360,
    contentHeight,
  });
  return (
    <Overlay
      variant="popover"
      anchor={{ x: place.left, y: place.top, width: place.width, height: 0 }}
      offset={0}
      width={place.width}
      maxHeight={place.maxHeight}
      chrome={!flatMenu}
      panelStyle={borderless && !flatMenu && { borderWidth: 0, elevation: 8 }}
      modal={isNarrow}
      animationType={flatMenu ? "none" : "fade"}
      onRequestClose={onClose}
      testID={testID}
      accessibilityLabel="Header menu"
      backdropLabel={null}
      backdropTestID={`${testID}-outside`}
    >
      <View
        ref={content}
        collapsable={false}
        testID={`${testID}-content`}
        // In a short window, let scrollable content shrink.
        style={{ flexShrink: 1, minHeight: 0 }}
        onLayout={({ nativeEvent }) => growTo(nativeEvent.layout.height)}
      >
        {scrollContent ? (
          <ScrollView
            nestedScrollEnabled
            keyboardShouldPersistTaps="handled"
            style={{ maxHeight: place.maxHeight }}
          >
            {children}
          </ScrollView>
        ) : (
          children
        )}
      </View>
    </Overlay>
  );
}

/** Between the anchor and the panel. */
const GAP = 8;

interface PopoverPlaceOptions
  extends Pick<
    AnchoredHeaderPopoverProps,
    "placement" | "maxWidth" | "maxHeight" | "matchAnchorWidth" | "anchor"
  > {
  readonly window: { readonly width: number; readonly height: number };
  /** The minimum distance from the window's edges. */
  readonly margin: number;
  /** The default width. */
  readonly ordinaryWidth: number;
  /** 0 if not measured yet, in which case the maximum height is assumed. */
  readonly contentHeight: number;
}

export function popoverPlace({
  window,
  margin,
  anchor,
  placement = "end",
  maxWidth,
  maxHeight = 560,
  matchAnchorWidth = false,
  ordinaryWidth,
  contentHeight,
}: PopoverPlaceOptions) {
  const matchedWidth = matchAnchorWidth && anchor?.width ? anchor.width : null;
  const sideMargin = matchedWidth === null ? margin : Math.min(margin, 8);
  const wantedWidth =
    matchedWidth === null
      ? (maxWidth ?? ordinaryWidth)
      : Math.min(matchedWidth, maxWidth ?? matchedWidth);
  const width = Math.max(0, Math.min(wantedWidth, window.width - 2 * sideMargin));
  const limit = Math.max(0, Math.min(maxHeight, window.height - 2 * margin));
  if (!anchor) {
    const left = Math.max(margin, window.width - width - margin);
    return { left, top: margin, width, maxHeight: limit };
  }

  const height = Math.min(contentHeight || limit, limit);
  const below = anchor.y + anchor.height + GAP;
  // If the keyboard covers the anchor, place the panel at the top of the remaining space.
  const isCovered = anchor.y > window.height - margin;
  const above = isCovered ? margin : Math.max(margin, anchor.y - height - GAP);
  const wantedLeft = placement === "end" ? anchor.x + anchor.width - width : anchor.x;
  return {
    left: Math.max(sideMargin, Math.min(wantedLeft, window.width - width - sideMargin)),
    top: below + height <= window.height - margin ? below : above,
    width,
    maxHeight: limit,
  };
}
