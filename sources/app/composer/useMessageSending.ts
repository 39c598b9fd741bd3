import {
  type ComposerPickerProps,
  getAgentInputEnterAction,
  type MultiTextInputKeyEvent,
} from "@zanvo/zoda/agentChat/composer/composerIndex";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { definedFields } from "@zanvo/zoda/lib/records";
import { createStore, type Store } from "@zanvo/zoda/lib/store";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session } from "@zanvo/zoda/records/session";
import {
  loadZodaGlobalDefaults,
  subscribeZodaGlobalDefaults,
  type ZodaRunDefaults,
} from "@zanvo/zoda/zodaSessions/defaults/runDefaults";
import { type ReactNode, useEffect, useSyncExternalStore } from "react";
import { hasTouchKeyboard, useComposerFocus, useComposerInput } from "./composerInput";
import type { OpenDraft } from "./openDraft";
import { shownPermissionMode, UNKNOWN_MODE, useSessionPickers } from "./sessionPickers";
import { useArrival } from "./useArrival";
import { type ComposerDraft, useComposerDraft } from "./useComposerDraft";
import { type Attempt, attemptWith, type Failure, useFailureNotice } from "./useFailureNotice";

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
  /** The user's choice for messages during a turn. */
  readonly preferredMode: SendMode;
  /** For a press on a button. Without a mode, it sends as the user prefers. */
  send(mode?: SendMode): Promise<void>;
  stop(): Promise<void>;
  /** Returns true if the text input must ignore the key. */
  handleKey(event: MultiTextInputKeyEvent): boolean;
}

const MESSAGE = "Your message";
const AGENT = "The agent";

/** By session. Weak, because nothing may keep the data of an account that was closed. */
const failuresOfHosts = new WeakMap<object, Map<string, Store<Failure | null>>>();

function failureOf(host: object, sessionId: string): Store<Failure | null> {
  const failures = failuresOfHosts.get(host) ?? new Map<string, Store<Failure | null>>();
  failuresOfHosts.set(host, failures);
  const failure = failures.get(sessionId) ?? createStore<Failure | null>(null);
  failures.set(sessionId, failure);
  return failure;
}

export interface MessageSendingOptions {
  readonly session: Session;
  readonly openDraft: OpenDraft;
  readonly isBlocked: boolean;
  readonly beforeSend: (mode: SendMode) => void;
}

/** Decides when the text in a session's composer may be sent, and sends it. */
export function useMessageSending({
  session,
  openDraft,
  isBlocked,
  beforeSend,
}: MessageSendingOptions): MessageSending {
  const { id } = session;
  const host = useZanvoZodaHost();
  const input = useComposerInput();
  const keepKeyboardFocus = useComposerFocus();
  const draft = useComposerDraft(openDraft);
  const [notice, attempt, withdraw] = useFailureNotice(failureOf(host, id));
  const pickers = useSessionPickers(session, changeSetting);
  const preferredMode = useSyncExternalStore(subscribeZodaGlobalDefaults, readSendMode);
  const hasText = draft.text.trim() !== "";
  const isWorking = hasOpenTurn(session);
  useArrival(id, draft.unansweredId, () => {
    openDraft.accept();
    withdraw(MESSAGE);
  });
  // After every rendering, because the news of the stop can also come before the failure of its request.
  useEffect(() => {
    if (!isWorking) withdraw(AGENT);
  });

  /** A message carries the settings that are shown, so none is sent while they are changing. */
  function changeSetting(...[subject, done, change]: Parameters<Attempt>): Promise<void> {
    return attempt(subject, done, () => openDraft.hold(change));
  }

  /**
   * A message that had to wait is sent even when its composer has gone and renders no more. If it had to
   * wait for its session to start, only the caller knows the id.
   */
  function deliver(sessionId: string, chosenMode?: SendMode): Promise<void> {
    const latest = host.store.getSnapshot().sessions.get(sessionId) ?? session;
    const mode = chosenMode ?? (hasOpenTurn(latest) ? readSendMode() : "steer");
    beforeSend(mode);
    const shownMode = shownPermissionMode(latest)?.key;
    // The host knows which mode to send while the screen says that it is unknown.
    const meta = definedFields({
      permissionMode: shownMode === UNKNOWN_MODE.key ? undefined : shownMode,
    });
    const failure = failureOf(host, sessionId);
    return attemptWith(failure)(MESSAGE, mode === "queue" ? "queued" : "sent", () =>
      openDraft.submit((text, localId) =>
        mode === "queue"
          ? host.sessions.queueMessage(sessionId, text, { localId, meta })
          : host.sessions.sendMessage(sessionId, text, { localId, meta }),
      ),
    );
  }

  function send(mode?: SendMode): Promise<void> {
    // In a browser the press has taken the focus, and would close the touch keyboard after each message.
    if (clientTarget() !== "phone") input.current?.focus();
    input.current?.moveToEnd();
    return deliver(id, mode);
  }

  function handleKey({ key, shiftKey, repeat }: MultiTextInputKeyEvent): boolean {
    if (key !== "Enter" || shiftKey || hasTouchKeyboard()) return false;
    // An Enter that answered a request can still be down when the composer gets the focus.
    if (repeat || openDraft.ignoresEnter) return true;
    const action = getAgentInputEnterAction({
      hasText,
      isBlocked,
      isSendDisabled: draft.isBusy,
    });
    if (action !== "send" && action !== "consume") return true;
    // While the message is on its way, what is typed next must not get into its text.
    input.current?.moveToEnd();
    if (action === "send") {
      void deliver(id);
      return true;
    }
    // The next text starts a line of its own; sending drops a line break at the end.
    openDraft.onceFree((sessionId) => void deliver(sessionId));
    return false;
  }

  function stop(): Promise<void> {
    keepKeyboardFocus();
    return attempt(AGENT, "stopped", () => host.sessions.abortSession(id));
  }

  return {
    draft,
    pickers,
    notice,
    attempt,
    hasText,
    isWorking,
    preferredMode,
    send,
    stop,
    handleKey,
  };
}

function readSendMode(): SendMode {
  return loadZodaGlobalDefaults().messageSendMode;
}
