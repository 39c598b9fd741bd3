/** Hands text typed into the summary notification to the work drawer's Ask. */
import { captureOwner } from "@zanvo/zoda/host/readOwnerScope";
import { cutText } from "@zanvo/zoda/lib/text";
import { identityOf } from "@zanvo/zoda/records/ownerScope";

const MAX_ASK_LENGTH = 4000;

/** Resolves to true when it took the text. */
export type ZanvoLiveQuickAskHandler = (text: string) => Promise<boolean> | boolean;

interface ZanvoLiveQuickAskSlot {
  handler: ZanvoLiveQuickAskHandler | null;
  pending: { readonly text: string; isCurrent(): boolean } | null;
}

const slot: ZanvoLiveQuickAskSlot = { handler: null, pending: null };

/** The returned function never removes a newer handler. */
export function registerZanvoLiveQuickAsk(handler: ZanvoLiveQuickAskHandler): () => void {
  slot.handler = handler;
  return () => {
    if (slot.handler === handler) slot.handler = null;
  };
}

/** Takes the text that no handler took. Null when the account has changed since. */
export function consumePendingZanvoLiveAsk(): string | null {
  const { pending } = slot;
  slot.pending = null;
  return pending?.isCurrent() ? pending.text : null;
}

/** "pending": the text waits for the drawer. "dropped": no account is open to own it. */
export async function offerQuickAsk(text: string): Promise<"taken" | "pending" | "dropped"> {
  const isCurrent = captureAskReceiptOwner();
  if (!isCurrent) return "dropped";
  try {
    if (await slot.handler?.(text)) return "taken";
  } catch {
    // The text is kept below, as if no handler were registered.
  }
  if (isCurrent()) slot.pending = { text, isCurrent };
  return "pending";
}

export function normalizeAskText(text: unknown): string {
  if (typeof text !== "string") return "";
  return cutText(text.replaceAll("\0", "").trim(), MAX_ASK_LENGTH);
}

export function resetQuickAskForTests(): void {
  slot.handler = null;
  slot.pending = null;
}

function captureAskReceiptOwner(): (() => boolean) | null {
  const { scope, isCurrent } = captureOwner();
  return identityOf(scope) ? isCurrent : null;
}
