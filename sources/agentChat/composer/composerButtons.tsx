/** The buttons around the input: send, attach and the compact layout's expand toggle. */
import { ControlSpinner } from "@zanvo/zoda/ui/controls/text/controlText";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, type ViewStyle } from "react-native";
import { type AgentUiColors, useAgentUiTheme } from "../runtime/agentUiTheme";
import { ComposerButton, useComposerText } from "./composerPrimitives";
import type { AgentInputLabels, AgentInputProps, SendButtonState } from "./composerTypes";
import type { SendControl } from "./useSendControl";

/**
 * Extends the touch area only up and down, so it adds no reach towards a neighbour at the side.
 */
const TOUCH_REACH = { top: 5, bottom: 10 };

interface ButtonProps {
  readonly composer: AgentInputProps;
  readonly labels: AgentInputLabels;
}

type SendButtonProps = ButtonProps & { readonly control: SendControl };

/**
 * `control.isEnabled` decides whether a press works, while `state.isDisabled` decides the look and
 * the hint. A custom `renderSendButtonContent` replaces the spinner, icon and label together and
 * gets the state to draw from.
 */
export function SendButton(props: SendButtonProps): ReactElement {
  const { composer, control } = props;
  const { state } = control;
  const { colors } = useAgentUiTheme();
  return (
    <ComposerButton
      testID="composer-send"
      label={state.isStopMode ? "Stop generating" : "Send message"}
      accessibilityHint={state.isDisabled ? control.blockedReason : undefined}
      disabled={!control.isEnabled}
      hitSlop={TOUCH_REACH}
      aimedAt={state.isStopMode ? "turn" : undefined}
      onPress={control.press}
      style={[
        composer.fieldLayout ? styles.fieldSend : styles.send,
        sendFill(state, colors, composer.borderless),
      ]}
    >
      {composer.renderSendButtonContent ? (
        composer.renderSendButtonContent(state)
      ) : (
        <SendButtonContent {...props} />
      )}
    </ComposerButton>
  );
}

/**
 * The order sets the priority: stop mode wins over disabled, and `borderless` matters only for a
 * disabled button, which then has no fill at all.
 */
function sendFill(state: SendButtonState, colors: AgentUiColors, borderless?: boolean): ViewStyle {
  if (state.isStopMode) return { backgroundColor: colors.danger };
  if (!state.isDisabled) return { backgroundColor: colors.accent };
  if (borderless) return {};
  return { backgroundColor: colors.surfacePressed, borderWidth: 1, borderColor: colors.border };
}

function SendButtonContent({ composer, labels, control }: SendButtonProps): ReactNode {
  const { isSending, isAborting, isStopMode, isMicActive, isDisabled } = control.state;
  const text = useComposerText();
  // An active microphone also reads as stop, though `sendFill` gives the danger colour to stop
  // mode alone.
  const stops = isStopMode || isMicActive;
  // The spinner comes first, so neither a custom icon nor a stop label shows while a send or an
  // abort is running.
  if (isSending || isAborting) return <ControlSpinner size={20} color="#FFFFFF" />;
  // In either stop case a custom icon gives way to the text.
  if (composer.sendIcon && !stops) return composer.sendIcon;
  // The microphone label needs both an empty composer and a handler for it.
  const idleLabel = !control.hasContent && composer.onMicPress ? labels.mic : labels.send;
  // White would vanish on a light theme's disabled fill.
  const color = isDisabled ? text.secondary.color : "#FFFFFF";
  return (
    <Text numberOfLines={1} style={[text.primary, styles.sendText, { color }]}>
      {stops ? labels.stop : idleLabel}
    </Text>
  );
}

/**
 * Passes no disabled state while attachments are in flight; only the spinner and the busy flag
 * change.
 */
export function AttachButton({ composer, labels }: ButtonProps): ReactElement | null {
  const text = useComposerText();
  // Follows the hook call, so the hook runs whether or not there is a button.
  if (!composer.onAttachPress) return null;
  return (
    <ComposerButton
      ref={composer.attachButtonRef}
      testID="composer-attach"
      label={labels.attach}
      aria-busy={composer.attachmentsInFlight}
      hitSlop={TOUCH_REACH}
      onPress={() => {
        composer.onLightInteraction?.();
        composer.onAttachPress?.();
      }}
      style={styles.attach}
    >
      {composer.attachmentsInFlight ? (
        <ControlSpinner size={20} color={text.secondary.color} />
      ) : (
        (composer.renderAttachButtonContent?.() ?? (
          <Text style={[text.secondary, styles.small]}>{labels.attach}</Text>
        ))
      )}
    </ComposerButton>
  );
}

/**
 * Keeps no state of its own: arrow, label and expanded flag all follow the prop, so they change
 * only when the caller passes a new value.
 */
export function ExpandToggle(props: { expanded: boolean; onPress: () => void }): ReactElement {
  const text = useComposerText();
  return (
    <ComposerButton
      label={props.expanded ? "Collapse input" : "Expand input"}
      aria-expanded={props.expanded}
      hitSlop={8}
      onPress={props.onPress}
      style={styles.expand}
    >
      <Text style={[text.secondary, styles.small]}>{props.expanded ? "↓" : "↑"}</Text>
    </ComposerButton>
  );
}

const styles = StyleSheet.create({
  send: { width: 30, height: 30, borderRadius: 7, marginLeft: "auto" },
  fieldSend: { width: 26, height: 26, borderRadius: 8, marginLeft: "auto" },
  sendText: { fontSize: 11, fontWeight: "700" },
  attach: { width: 44, height: 44, borderRadius: 22 },
  expand: { position: "absolute", top: 4, right: 0, width: 24, height: 24 },
  small: { fontSize: 12 },
});
