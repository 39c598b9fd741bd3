/*
 * Draws a rounded, shadowed card with a capped height around the caller's content. By default the
 * content goes into a scroller that shares the card's cap; with scroll off the children sit
 * directly in the card, and the scroller's props have no effect. The footer follows the content
 * outside the scroller but within the card, so it counts towards the card's height.
 */
import type { ReactElement, ReactNode, Ref } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { useAgentUiTheme } from "../runtime/agentUiTheme";

export interface FloatingOverlayProps {
  readonly children?: ReactNode;
  readonly maxHeight?: number;
  /** False for content that brings its own scroller. */
  readonly scroll?: boolean;
  readonly scrollRef?: Ref<ScrollView>;
  readonly showScrollIndicator?: boolean;
  /**
   * Defaults to "handled", so a tap on a row reaches that row without first being spent on
   * dismissing the keyboard.
   */
  readonly keyboardShouldPersistTaps?: "always" | "handled" | "never";
  readonly width?: number;
  readonly maxWidth?: number;
  readonly margin?: { readonly left?: number; readonly bottom?: number };
  readonly backgroundColor?: string;
  /**
   * Leaving this out gives a border; only an explicit false removes it.
   */
  readonly bordered?: boolean;
  /** Stays in place under the scrolling area. */
  readonly footer?: ReactNode;
  readonly testID?: string;
}

/** The floating card of the suggestion list and the pickers. */
export function FloatingOverlay(props: FloatingOverlayProps): ReactElement {
  const { children, maxHeight = 240, scroll = true, width, maxWidth, margin } = props;
  const { colors, radii, shadows } = useAgentUiTheme();
  return (
    <View
      testID={props.testID}
      style={[
        shadows.floating,
        floatingOverlayStyles.card,
        { maxHeight, width, maxWidth, marginLeft: margin?.left, marginBottom: margin?.bottom },
        { borderRadius: radii.lg, backgroundColor: props.backgroundColor ?? colors.surfaceHigh },
        props.bordered !== false && { borderWidth: 1, borderColor: colors.modal.border },
      ]}
    >
      {scroll ? (
        <ScrollView
          ref={props.scrollRef}
          style={{ maxHeight }}
          showsVerticalScrollIndicator={props.showScrollIndicator ?? false}
          keyboardShouldPersistTaps={props.keyboardShouldPersistTaps ?? "handled"}
        >
          {children}
        </ScrollView>
      ) : (
        children
      )}
      {props.footer}
    </View>
  );
}

/**
 * Hiding the overflow cuts the content off at the rounded corners.
 */
const floatingOverlayStyles = StyleSheet.create({
  card: { overflow: "hidden", elevation: 8, flexShrink: 1 },
});
