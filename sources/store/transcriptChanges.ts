/** The changes of one session's transcript entry. Each returns the new entry. */
import { sharedLength } from "@zanvo/zoda/lib/continuedLists";
import { definedFields } from "@zanvo/zoda/lib/records";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type {
  SessionMessagesEntry,
  SessionMessagesExtra,
  SessionMessagesLoadState,
} from "@zanvo/zoda/records/storeSnapshot";
import { applyDismissedZodaPlanReviewStates } from "./planReviews";

type HeldEntry = SessionMessagesEntry | undefined;

const LOADED = { isLoaded: true, loadState: { status: "ready", error: null } } as const;

export function replaceMessages(
  held: HeldEntry,
  messages: readonly StoreMessage[],
  extra: SessionMessagesExtra,
): SessionMessagesEntry {
  const entry = { ...held, ...definedFields(extra) };
  const incoming = applyDismissedZodaPlanReviewStates(messages, entry.dismissedZodaPlanReviewIds);
  const kept = messagesAwaitingTheirRow(held?.messages ?? [], incoming);
  return { ...entry, messages: kept.length > 0 ? [...incoming, ...kept] : incoming, ...LOADED };
}

export function withLoadState(
  held: HeldEntry,
  loadState: SessionMessagesLoadState,
): SessionMessagesEntry {
  return {
    ...held,
    messages: held?.messages ?? [],
    isLoaded: loadState.status === "ready" || (held?.isLoaded ?? false),
    loadState,
  };
}

export function appendMessage(held: HeldEntry, message: StoreMessage): SessionMessagesEntry {
  return { ...held, messages: [...(held?.messages ?? []), message], ...LOADED };
}

export function upsertMessage(held: HeldEntry, message: StoreMessage): SessionMessagesEntry {
  const messages = [...(held?.messages ?? [])];
  const index = message.localId
    ? messages.findIndex(({ localId }) => localId === message.localId)
    : -1;
  const {
    pendingSend: _pending,
    pendingSendReason: _reason,
    ...confirmed
  } = { ...messages[index], ...message };
  messages[index < 0 ? messages.length : index] = confirmed;
  return { ...held, messages, ...LOADED };
}

export function removeMessage(held: HeldEntry, localId: string): SessionMessagesEntry {
  const messages = held?.messages.filter((message) => message.localId !== localId) ?? [];
  return { ...LOADED, ...held, messages };
}

/**
 * A load that was already running when a message was sent ends with a list that lacks it. The message
 * stays until a list contains it or reaches its seq; otherwise it would vanish until the next reload.
 */
function messagesAwaitingTheirRow(
  held: readonly StoreMessage[],
  incoming: readonly StoreMessage[],
): StoreMessage[] {
  // Most of a long transcript stands in both lists, and need not be looked at.
  return held.slice(sharedLength(held, incoming)).filter((message) => {
    if (message.pendingSend !== true && message.pendingReconciliation !== true) return false;
    const { localId, seq } = message;
    const isListed = (other: StoreMessage): boolean =>
      other === message || (Boolean(localId) && other.localId === localId);
    if (incoming.some(isListed)) return false;
    if (message.pendingSend === true) return true;
    return typeof seq === "number" && incoming.every((other) => (other.seq ?? 0) < seq);
  });
}
