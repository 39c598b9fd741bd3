import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type ReactNode, type SyntheticEvent, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { View } from "react-native";
import { MOTION, useReducedMotionPreference } from "../motion/motionPrimitives";
import { useOpeningOrder } from "./overlayFocus";

export interface ModalLayerProps {
  readonly visible: boolean;
  readonly animationType: "none" | "fade" | "slide";
  /** The phone's back button. Escape comes from `overlayFocus`. */
  readonly onRequestClose?: () => void;
  /** Also draws under the phone's status bar and navigation bar. */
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
 * Covers the window above everything opened before it. It comes in with its movement and goes at once, so
 * that what it showed does not change under the eyes of the person who closed it.
 */
export function ModalLayer({ visible, animationType, children }: ModalLayerProps): ReactNode {
  const layer = useRef<HTMLDivElement>(null);
  const order = useOpeningOrder(visible);
  const window = useWindowSize();
  const entrance = useReducedMotionPreference() ? null : ENTRANCES[animationType];

  // biome-ignore lint/correctness/useExhaustiveDependencies: it enters once an opening
  useLayoutEffect(() => {
    if (entrance)
      layer.current?.animate?.(entrance, { duration: MOTION.normal, easing: MOTION.easeOut });
  }, [visible]);

  if (!visible) return null;
  return createPortal(
    <div
      ref={layer}
      data-modal-layer
      {...ownEvents}
      style={{
        position: "fixed",
        top: 0,
        left: 0,
        right: 0,
        // The window ends above a keyboard on the screen.
        height: window.height,
        zIndex: order,
        display: "flex",
        flexDirection: "column",
      }}
    >
      {children}
    </div>,
    document.body,
  );
}

/** React would hand these on to whatever the overlay was opened from, as presses on that. */
const keepInside = (event: SyntheticEvent): void => event.stopPropagation();
const ownEvents = { onClick: keepInside, onContextMenu: keepInside, onKeyDown: keepInside };

/** The room that the keyboard leaves in a layer, which on the phone is a window of its own. */
export function LayerAboveKeyboard({ children }: { readonly children: ReactNode }): ReactNode {
  return <View style={{ flex: 1 }}>{children}</View>;
}
