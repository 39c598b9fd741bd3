/*
 * Combines the composer's props with one piece of local state, a running abort, into what the send
 * button shows and does. The send rules decide from plain facts whether a press would stop;
 * `press` then hands over to the abort or to one of the host's callbacks. The text stays with the
 * host and is not cleared here.
 */
import { delay } from "@zanvo/zoda/lib/abort";
import { useState } from "react";
import type { AgentInputProps, SendButtonState } from "./composerTypes";
import { getAgentInputSendState } from "./sendRules";

/** Keeps the spinner of a quick stop from flickering. */
const MIN_ABORT_SPINNER_MS = 300;

export interface SendControl {
  readonly state: SendButtonState;
  readonly hasContent: boolean;
  readonly isEnabled: boolean;
  /**
   * Does not depend on stop mode: with text in the input the button sends, yet aborting remains
   * possible.
   */
  readonly canAbort: boolean;
  readonly blockedReason: string | undefined;
  press(): void;
  abort(): void;
}

/** The state and the actions of the one button that sends, stops and dictates. */
export function useSendControl(props: AgentInputProps): SendControl {
  const { onAbort, isMicActive = false, isSending = false } = props;
  const [isAborting, setAborting] = useState(false);
  const hasAttachments = Boolean(props.attachments?.length);
  const { hasText, isBlocked, isStopMode, canPressSendButton } = getAgentInputSendState({
    ...props,
    hasAttachments,
    hasSelectedFlags: Boolean(props.selectedFlags?.length),
    hasMicAction: Boolean(props.onMicPress),
    hasAbortAction: Boolean(onAbort),
  });
  const hasContent = hasText || hasAttachments;
  const isDisabled = !isStopMode && !isSending && !isMicActive && !canPressSendButton;

  // An abort that settles after 100 ms keeps the spinner for another 200; one that takes 300 or
  // more adds no wait. A rejection skips the wait.
  async function abort(): Promise<void> {
    props.onErrorInteraction?.();
    setAborting(true);
    const startedAt = Date.now();
    try {
      await onAbort?.();
      const remaining = MIN_ABORT_SPINNER_MS - (Date.now() - startedAt);
      if (remaining > 0) await delay(remaining);
    } catch {
      // The host reports its own failure; the button only has to become usable again.
    }
    setAborting(false);
  }

  // An active microphone gets the press even when there is text to send.
  function press(): void {
    if (isStopMode) {
      void abort();
      return;
    }
    props.onLightInteraction?.();
    if (hasContent && !isMicActive) props.onSend();
    else props.onMicPress?.();
  }

  return {
    state: { hasText, isBlocked, isDisabled, isStopMode, isMicActive, isSending, isAborting },
    hasContent,
    isEnabled: isStopMode ? !isAborting : canPressSendButton,
    canAbort: Boolean(props.showAbortButton && onAbort) && !isAborting,
    blockedReason: props.sendBlockedReason?.trim() || undefined,
    press,
    abort,
  };
}
