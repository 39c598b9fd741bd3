/** What the send button offers and what the Enter key amounts to. */
export interface AgentInputSendFacts {
  readonly value: string;
  readonly hasAttachments?: boolean;
  readonly hasSelectedFlags?: boolean;
  readonly isMicActive?: boolean;
  readonly hasMicAction?: boolean;
  readonly blockSend?: boolean;
  readonly isSendDisabled?: boolean;
  readonly isSending?: boolean;
  readonly showAbortButton?: boolean;
  readonly hasAbortAction?: boolean;
}

export interface AgentInputSendState {
  /** A selected flag counts as text; an attachment does not. */
  readonly hasText: boolean;
  readonly isBlocked: boolean;
  readonly canPressSendButton: boolean;
  readonly isStopMode: boolean;
}

/**
 * An active microphone takes precedence: it keeps the button pressable despite a block and rules
 * out stop mode. `isSendDisabled` affects only the press, so stop mode can hold while
 * `canPressSendButton` is false.
 */
export function getAgentInputSendState(facts: AgentInputSendFacts): AgentInputSendState {
  const { isMicActive = false, isSending = false, blockSend: isBlocked = false } = facts;
  // Trimming makes a value such as " \n" count as empty.
  const hasText = facts.value.trim() !== "" || Boolean(facts.hasSelectedFlags);
  const hasAction = hasText || Boolean(facts.hasAttachments || facts.hasMicAction);
  // Both facts are needed, so a shown abort button without an action behind it never leads to stop
  // mode.
  const canStop = Boolean(facts.hasAbortAction && facts.showAbortButton);
  return {
    hasText,
    isBlocked,
    canPressSendButton:
      !isSending && !facts.isSendDisabled && (isMicActive || (!isBlocked && hasAction)),
    isStopMode: canStop && !isMicActive && !isSending && (!hasText || isBlocked),
  };
}

export interface AgentInputEnterFacts {
  readonly hasText?: boolean;
  readonly hasAttachments?: boolean;
  readonly hasSelectedFlags?: boolean;
  readonly hasEmptyEnterHandler?: boolean;
  readonly isBlocked?: boolean;
  readonly isSendDisabled?: boolean;
}

export type AgentInputEnterAction = "empty" | "none" | "blocked" | "consume" | "send";

/** For hosts that send on Enter; the composer itself never does. */
export function getAgentInputEnterAction(facts: AgentInputEnterFacts): AgentInputEnterAction {
  // Emptiness is decided before the block, so a blocked composer with nothing in it gives "empty"
  // or "none", never "blocked".
  if (!facts.hasText && !facts.hasAttachments && !facts.hasSelectedFlags) {
    return facts.hasEmptyEnterHandler ? "empty" : "none";
  }
  // Has to come before the disabled check: when both hold, the answer is "blocked", and "consume"
  // remains for content that is merely not sendable now.
  if (facts.isBlocked) return "blocked";
  return facts.isSendDisabled ? "consume" : "send";
}
