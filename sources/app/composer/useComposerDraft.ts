import { windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { useLayoutEffect } from "react";
import type { OpenDraft } from "./openDraft";

/** What a composer shows of its draft. */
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
}

export function useComposerDraft(draft: OpenDraft): ComposerDraft {
  useLayoutEffect(() => draft.retain(), [draft]);
  const isUnderWay = useStore(draft.isSending);
  const isWaiting = useStore(draft.waitingSubmit) !== null;
  const isRefused = useStore(draft.isUnsaved);
  const isRefusedOnPhone = useStore(windowDraftMemory.isUnsaved);
  return {
    text: useStore(draft.text),
    isSending: isUnderWay || isWaiting,
    isBusy: useStore(draft.holds) > 0,
    isUnsaved: isRefused || isRefusedOnPhone,
    unansweredId: useStore(draft.unansweredId),
  };
}
