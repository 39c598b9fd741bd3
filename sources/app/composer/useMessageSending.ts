import {
  type ComposerPickerProps,
  getAgentInputEnterAction,
  type MultiTextInputKeyEvent,
} from "@zanvo/zoda/agentChat/composer/composerIndex";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { definedFields } from "@zanvo/zoda/lib/records";
import type { Session } from "@zanvo/zoda/records/session";
import {
  loadZodaGlobalDefaults,
  subscribeZodaGlobalDefaults,
  type ZodaRunDefaults,
} from "@zanvo/zoda/zodaSessions/defaults/runDefaults";
import { type ReactNode, useEffect, useState, useSyncExternalStore } from "react";
import { hasTouchKeyboard, useComposerFocus } from "./composerInput";
import { UNKNOWN_MODE, useSessionPickers } from "./sessionPickers";
import { useArrival } from "./useArrival";
import { type ComposerDraft, useComposerDraft } from "./useComposerDraft";
import { type Attempt, useFailureNotice } from "./useFailureNotice";

/** What a message does that is sent during a turn: steer the turn, or wait for its end. */
export type SendMode = ZodaRunDefaults["messageSendMode"];

export interface MessageSending {
  readonly draft: ComposerDraft;
  readonly pickers: ComposerPickerProps;
  /** The failure of the last action. */
  readonly notice: ReactNode;
  readonly attempt: Attempt;
  readonly hasText: boolean;
  readonly isWorking: boolean;
  readonly isChangingSettings: boolean;
  /** The user's choice for messages during a turn. */
  readonly preferredMode: SendMode;
  setText(text: string): void;
  send(mode: SendMode): Promise<void>;
  sendAsPreferred(): Promise<void>;
  stop(): Promise<void>;
  /** Returns true if the text input must ignore the key. */
  handleKey(event: MultiTextInputKeyEvent): boolean;
}

const MESSAGE = "Your message";

/** Decides when the text in a session's composer may be sent, and sends it. */
export function useMessageSending(
  session: Session,
  draftName: string,
  beforeSend: (mode: SendMode) => void,
): MessageSending {
  const { id } = session;
  const host = useZanvoZodaHost();
  const keepKeyboardFocus = useComposerFocus();
  const draft = useComposerDraft(draftName);
  const [notice, attempt, withdraw] = useFailureNotice();
  const pickers = useSessionPickers(session, changeSetting);
  const preferredMode = useSyncExternalStore(subscribeZodaGlobalDefaults, readSendMode);
  const [pendingChanges, setPendingChanges] = useState(0);
  /** The user has pressed Enter before the last message or change of a setting was through. */
  const [isSendWaiting, setSendWaiting] = useState(false);
  const isChangingSettings = pendingChanges > 0;
  const isBusy = draft.isSending || isChangingSettings;
  const isWorking = session.thinking || Boolean(session.turnInFlight);
  const hasText = draft.text.trim() !== "";
  useArrival(id, draft.unansweredId, () => {
    draft.accept();
    withdraw(MESSAGE);
  });

  useEffect(() => {
    if (!isSendWaiting || isBusy) return;
    setSendWaiting(false);
    const hasFailed = notice !== null || draft.unansweredId !== null;
    if (hasText && !hasFailed) void sendAsPreferred();
  });

  /** A message carries the settings that are shown, so none is sent while they are changing. */
  async function changeSetting(...change: Parameters<Attempt>): Promise<void> {
    setPendingChanges((count) => count + 1);
    await attempt(...change);
    setPendingChanges((count) => count - 1);
  }

  function setText(text: string): void {
    if (text.trimEnd() !== draft.text.trimEnd()) setSendWaiting(false);
    draft.setText(text);
  }

  function send(mode: SendMode): Promise<void> {
    keepKeyboardFocus();
    beforeSend(mode);
    const shownMode = pickers.permissionMode?.key;
    // The host knows which mode to send while the screen says that it is unknown.
    const meta = definedFields({
      permissionMode: shownMode === UNKNOWN_MODE.key ? undefined : shownMode,
    });
    return attempt(MESSAGE, mode === "queue" ? "queued" : "sent", () =>
      draft.submit((text, localId) =>
        mode === "queue"
          ? host.sessions.queueMessage(id, text, { localId, meta })
          : host.sessions.sendMessage(id, text, { localId, meta }),
      ),
    );
  }

  const sendAsPreferred = () => send(isWorking ? preferredMode : "steer");

  function handleKey({ key, shiftKey, repeat }: MultiTextInputKeyEvent): boolean {
    if (key !== "Enter" || shiftKey || hasTouchKeyboard()) return false;
    // An Enter that answered a request can still be down when the composer gets the focus.
    if (repeat) return true;
    const action = getAgentInputEnterAction({
      hasText,
      isBlocked: session.archived,
      isSendDisabled: isBusy,
    });
    if (action === "send") void sendAsPreferred();
    if (action !== "consume") return true;
    // What is typed next starts a line of its own; sending drops a line break at the end.
    setSendWaiting(true);
    return false;
  }

  function stop(): Promise<void> {
    keepKeyboardFocus();
    return attempt("The agent", "stopped", () => host.sessions.abortSession(id));
  }

  return {
    draft,
    pickers,
    notice,
    attempt,
    hasText,
    isWorking,
    isChangingSettings,
    preferredMode,
    setText,
    send,
    sendAsPreferred,
    stop,
    handleKey,
  };
}

function readSendMode(): SendMode {
  return loadZodaGlobalDefaults().messageSendMode;
}
