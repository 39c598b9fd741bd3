import { useStore } from "@zanvo/zoda/lib/useStore";
import { useLayoutEffect } from "react";
import type { OpenDraft, Send } from "./openDraft";

export interface ComposerDraft {
  readonly text: string;
  /** The text is on its way, or waits to be sent. */
  readonly isSending: boolean;
  /** The next message has to wait for the end of a send, or of an action that was given to `hold`. */
  readonly isBusy: boolean;
  /** The storage refused the text, so it is lost when the composer goes away. */
  readonly isUnsaved: boolean;
  /** The local id of the last message, until it is known to have arrived. */
  readonly unansweredId: string | null;
  /** The user's edit. */
  setText(text: string): void;
  /** Hands the text to `send`, and takes it out of the draft only once that has succeeded. */
  submit(send: Send): Promise<void>;
  /** Lets no message leave while the action runs. */
  hold(action: () => Promise<unknown>): Promise<void>;
  /**
   * Calls back as soon as the draft is no longer busy, even if the user has left the composer by then.
   * After a failure or a further edit the text stays where it is.
   */
  onceFree(submit: (sessionId: string) => void): void;
  /** Call it when the message with `unansweredId` is in the session: its send then counts as a success. */
  accept(): void;
}

export function useComposerDraft(draft: OpenDraft): ComposerDraft {
  useLayoutEffect(() => draft.retain(), [draft]);
  const isUnderWay = useStore(draft.isSending);
  const isWaiting = useStore(draft.waitingSubmit) !== null;
  return {
    text: useStore(draft.text),
    isSending: isUnderWay || isWaiting,
    isBusy: useStore(draft.holds) > 0,
    isUnsaved: useStore(draft.isUnsaved),
    unansweredId: useStore(draft.unansweredId),
    setText: (text) => draft.edit(text),
    submit: (send) => draft.submit(send),
    hold: (action) => draft.hold(action),
    onceFree: (submit) => draft.onceFree(submit),
    accept: () => draft.accept(),
  };
}
