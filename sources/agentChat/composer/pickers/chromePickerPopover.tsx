/** A picker's card, presented by the host's adapter or in the composer's own modal. */
import type { ReactElement, ReactNode } from "react";
import { type LayoutRectangle, StyleSheet, Text, View } from "react-native";
import { AgentIcon } from "../../shared/agentIcon";
import { ComposerModal } from "../composerModal";
import { ComposerButton, useComposerText } from "../composerPrimitives";
import { FloatingOverlay } from "../floatingOverlay";
import { computeChromePickerLayout, PICKER_SIZES } from "./pickerLayout";
import type {
  ChromePickerLayout,
  ChromePickerTarget,
  CommitChoice,
  NativeChromePickerAdapter,
  NativeChromePickerRequest,
} from "./pickerTypes";

/**
 * Serves as both the modal's accessible name and the visible heading, so the two agree.
 */
const TITLES = { model: "Model", permission: "Permission mode", reasoning: "Reasoning effort" };

export interface ChromePickerPopoverProps
  extends Pick<
    NativeChromePickerRequest,
    "target" | "activation" | "geometryKey" | "trigger" | "restoreInputFocus"
  > {
  /**
   * Used only for the modal's layout; an adapter places the card itself and passes its layout to
   * renderBody.
   */
  readonly anchor?: LayoutRectangle;
  readonly screenWidth: number;
  readonly screenHeight: number;
  readonly nativeAdapter?: NativeChromePickerAdapter;
  /**
   * Must answer for the moment of the call, since it is asked when a choice is made and not when
   * the list is drawn.
   */
  readonly isGeometryCurrent: () => boolean;
  readonly onClose: () => void;
  /**
   * The content must pass each choice through commit and not run it directly; that is where an
   * adapter can delay or drop it.
   */
  readonly children: (commit: CommitChoice) => ReactNode;
}

/**
 * Takes one of two routes to the same body. An adapter receives the wanted size and supplies the
 * layout, commit and close; the modal computes its layout from these props and runs choices at
 * once. The modal is permanently visible because the component is mounted only while a picker is
 * open.
 */
export function ChromePickerPopover(props: ChromePickerPopoverProps): ReactNode {
  const { target, nativeAdapter: adapter, onClose, children } = props;

  // The model picker has a text field, so it always takes the modal.
  if (adapter && target !== "model") {
    // An adapter without isCurrent, or one that returns undefined, counts as current; only false
    // rules it out.
    const isCurrent = () => props.isGeometryCurrent() && adapter.isCurrent?.() !== false;
    return adapter.render({
      target,
      activation: props.activation,
      geometryKey: props.geometryKey,
      trigger: props.trigger,
      requestedWidth: PICKER_SIZES[target].width,
      requestedMaxHeight: PICKER_SIZES[target].height,
      closeActivation: onClose,
      restoreInputFocus: props.restoreInputFocus,
      // A choice made after the geometry or the adapter has gone out of date is dropped silently:
      // the adapter's commit is not called, so the setting stays as it was. The body's close
      // button uses the adapter's own close, not onClose.
      renderBody: (layout, commit, close) => (
        <ChromePickerBody target={target} layout={layout} onClose={close}>
          {children((choice) => isCurrent() && commit(choice))}
        </ChromePickerBody>
      ),
    });
  }

  return (
    <ComposerModal
      visible
      label={TITLES[target]}
      backdropLabel="Dismiss selector"
      backdropTestID="composer-settings-backdrop"
      onClose={onClose}
    >
      <ChromePickerBody target={target} layout={computeChromePickerLayout(props)} onClose={onClose}>
        {children((choice) => choice())}
      </ChromePickerBody>
    </ComposerModal>
  );
}

export interface ChromePickerBodyProps {
  readonly target: ChromePickerTarget;
  readonly layout: ChromePickerLayout;
  readonly onClose: () => void;
  readonly children?: ReactNode;
}

/**
 * Draws the header and the list the same way for both routes. The model picker turns the card's
 * scroller off, and taps always reach the content even with the keyboard up.
 */
export function ChromePickerBody(props: ChromePickerBodyProps): ReactElement {
  const { target } = props;
  // maxHeight belongs to the card, while the remaining layout values position the absolute frame
  // around it.
  const { maxHeight, ...frame } = props.layout;
  const text = useComposerText();
  return (
    <View
      id={`composer-${target}-menu`}
      testID="composer-settings-popover"
      style={[styles.frame, frame]}
    >
      <FloatingOverlay
        testID="composer-settings-menu"
        maxHeight={maxHeight}
        width={frame.width}
        keyboardShouldPersistTaps="always"
        showScrollIndicator={target === "permission"}
        scroll={target !== "model"}
      >
        <View style={styles.header}>
          <View style={styles.titles}>
            <Text role="heading" aria-level={2} style={[text.primary, styles.title]}>
              {TITLES[target]}
            </Text>
            <Text style={[text.secondary, styles.subtitle]}>
              {target === "model" ? "For this conversation" : "This session only"}
            </Text>
          </View>
          <ComposerButton
            label="Close selector"
            hitSlop={8}
            pressedOpacity={0.65}
            onPress={props.onClose}
            style={styles.close}
          >
            <AgentIcon name="close" size={20} />
          </ComposerButton>
        </View>
        {props.children}
      </FloatingOverlay>
    </View>
  );
}

const styles = StyleSheet.create({
  frame: { position: "absolute" },
  header: {
    minHeight: 68,
    flexDirection: "row",
    alignItems: "center",
    paddingLeft: 16,
    paddingRight: 10,
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderBottomColor: "rgba(255,255,255,0.08)",
  },
  titles: { flex: 1, gap: 2 },
  title: { fontSize: 15, lineHeight: 20, fontWeight: "600" },
  subtitle: { fontSize: 12 },
  close: { width: 34, height: 34, borderRadius: 8 },
});
