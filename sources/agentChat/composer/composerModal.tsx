/*
 * Stacks the caller's content over a pressable backdrop that fills a modal layer. The caller owns
 * visibility: the layer's close request, the focus boundary's dismissal and a backdrop press all
 * end in the same onClose, and the dialog stays up until visible turns false. The backdrop comes
 * before the children, so they lie above it and receive their own presses.
 */
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { ModalLayer } from "@zanvo/zoda/ui/overlays/modalLayer";
import { panelFocusStyle, useDialogFocusBoundary } from "@zanvo/zoda/ui/overlays/overlayFocus";
import { type ReactElement, type ReactNode, useState } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";

export interface ComposerModalProps {
  readonly visible: boolean;
  readonly label: string;
  readonly backdropLabel: string;
  readonly backdropTestID?: string;
  readonly onClose: () => void;
  readonly style?: StyleProp<ViewStyle>;
  readonly children?: ReactNode;
}

/** A transparent full-window dialog that holds the focus and closes on back, Escape or its backdrop. */
export function ComposerModal(props: ComposerModalProps): ReactElement {
  const { visible, onClose } = props;
  // Kept in state and not in a ref, because mounting the view must cause another render for the
  // focus boundary to receive it.
  const [panel, setPanel] = useState<View | null>(null);
  useDialogFocusBoundary({ visible, active: true, panel, dismiss: onClose });
  return (
    <ModalLayer visible={visible} animationType="fade" underSystemBars onRequestClose={onClose}>
      <View
        ref={setPanel}
        role="dialog"
        aria-modal
        aria-label={props.label}
        tabIndex={-1}
        style={[StyleSheet.absoluteFill, panelFocusStyle, props.style]}
      >
        <ControlPressable
          testID={props.backdropTestID}
          role="button"
          aria-label={props.backdropLabel}
          tabIndex={-1}
          onPress={onClose}
          style={StyleSheet.absoluteFill}
        />
        {props.children}
      </View>
    </ModalLayer>
  );
}
