import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { useLayoutEffect, useMemo, useRef } from "react";
import { type AskTextUpdate, EMPTY_ASK_DRAFT, MOBILE_DRAWER_ASK_TARGET_KEY } from "./askDraft";
import { getMobileDrawerAskDraft } from "./askDraftSlot";

export interface MobileDrawerAskDraftView {
  readonly destination: string;
  readonly text: string;
  readonly lockedReason: string | null;
  /** True while the draft is editable and still holds the text of this render. */
  isCurrent(): boolean;
  setText(value: AskTextUpdate): void;
  /** Call this before sending, and call its result once the send has succeeded. */
  captureAccepted(): () => void;
}

const NO_DRAFT = createStore(EMPTY_ASK_DRAFT);

/** The Ask draft as the drawer's composer edits it. Once retired, it stays locked until `host` changes. */
export function useMobileDrawerAskDraft(
  host: ZanvoZodaHost | null | undefined,
  active = true,
): MobileDrawerAskDraftView {
  const draft = useMemo(() => getMobileDrawerAskDraft(host), [host]);
  const snapshot = useStore(draft ?? NO_DRAFT);

  // Holding the draft rather than a flag also locks callbacks kept from an earlier draft.
  const editableDraft = useRef<typeof draft>(null);
  useLayoutEffect(() => {
    editableDraft.current = active ? draft : null;
    return () => {
      editableDraft.current = null;
    };
  }, [draft, active]);

  const editable = () => (editableDraft.current === draft && draft?.isCurrent() ? draft : null);
  const isOwned = draft?.isCurrent() ?? false;
  return {
    destination: MOBILE_DRAWER_ASK_TARGET_KEY,
    text: isOwned ? snapshot.text : "",
    lockedReason: lockedReason(isOwned, active),
    isCurrent: () => editable()?.getSnapshot() === snapshot,
    setText: (value) => editable()?.setText(value),
    captureAccepted: () => editable()?.captureAccepted(snapshot) ?? (() => undefined),
  };
}

function lockedReason(isOwned: boolean, active: boolean): string | null {
  if (!isOwned) return "Sign in to review an Ask draft.";
  return active ? null : "Open the current drawer to review this draft.";
}
