import { useStore } from "@zanvo/zoda/lib/useStore";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import {
  type ReactNode,
  type SyntheticEvent,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
} from "react";
import { createPortal } from "react-dom";
import { View } from "react-native";
import { MOTION, useReducedMotionPreference } from "../motion/motionPrimitives";
import { ScreenCoveredContext, useOpeningOrder } from "./overlayFocus";
import { openOverlays, windowTitleBarHeight } from "./windowTitleBar";

export interface ModalLayerProps {
  readonly visible: boolean;
  readonly animationType: "none" | "fade" | "slide";
  /** Called for the phone's back button. Escape is handled by `overlayFocus`. */
  readonly onRequestClose?: () => void;
  /** Extend under the phone's status bar and navigation bar. */
  readonly underSystemBars?: boolean;
  readonly accessibilityLabel?: string;
  readonly children: ReactNode;
}

const ENTRANCES = {
  none: null,
  fade: [{ opacity: 0 }, { opacity: 1 }],
  slide: [{ transform: "translateY(100%)" }, { transform: "none" }],
};

/**
 * A full-window layer above everything opened earlier. It animates in but closes immediately, so
 * that the user never sees its content change during an exit animation.
 */
export function ModalLayer({ visible, animationType, children }: ModalLayerProps): ReactNode {
  const layer = useRef<HTMLDivElement>(null);
  const order = useOpeningOrder(visible);
  const isCovered = useContext(ScreenCoveredContext);
  const titleBarHeight = useStore(windowTitleBarHeight);
  const window = useWindowSize();
  const entrance = useReducedMotionPreference() ? null : ENTRANCES[animationType];

  // biome-ignore lint/correctness/useExhaustiveDependencies: animate only once per opening
  useLayoutEffect(() => {
    if (entrance)
      layer.current?.animate?.(entrance, { duration: MOTION.normal, easing: MOTION.easeOut });
  }, [visible]);

  useEffect(() => {
    if (!visible) return;
    openOverlays.update((count) => count + 1);
    return () => openOverlays.update((count) => count - 1);
  }, [visible]);

  if (!visible) return null;
  return createPortal(
    <div
      ref={layer}
      data-modal-layer
      inert={isCovered}
      {...ownEvents}
      style={{
        position: "fixed",
        top: 0,
        left: 0,
        right: 0,
        // This height excludes an on-screen keyboard.
        height: window.height,
        zIndex: order,
        // Unlike a lower top, this lets popups keep the window's coordinates.
        clipPath: titleBarHeight > 0 ? `inset(${titleBarHeight}px 0 0)` : undefined,
        // Unlike `display: none`, this keeps scroll positions and measured sizes.
        visibility: isCovered ? "hidden" : undefined,
        display: "flex",
        flexDirection: "column",
      }}
    >
      {children}
    </div>,
    document.body,
  );
}

/** React bubbles portal events to the opener, which would treat them as presses on itself. */
const keepInside = (event: SyntheticEvent): void => event.stopPropagation();
const ownEvents = { onClick: keepInside, onContextMenu: keepInside, onKeyDown: keepInside };

/**
 * Fills the layer above the keyboard. Only the phone, where a layer is its own window, needs more
 * than a view.
 */
export function LayerAboveKeyboard({ children }: { readonly children: ReactNode }): ReactNode {
  return <View style={{ flex: 1 }}>{children}</View>;
}
