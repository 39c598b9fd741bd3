/** Brings text from outside the drawer, such as the live summary's quick Ask, into the Ask draft. */
import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { openZanvoLiveLink, ZANVO_LIVE_ASK_LINK } from "../pipeline/liveLinks";
import { consumePendingZanvoLiveAsk, normalizeAskText } from "../pipeline/liveQuickAsk";
import type { AskCompletion } from "./askDraft";
import { getMobileDrawerAskDraft } from "./askDraftSlot";
import { mobileDrawerSheetStore, openMobileDrawerSheet } from "./drawerSheetStore";

export { MOBILE_DRAWER_ASK_TARGET_KEY } from "./askDraft";

/** How long after an Ask opening a share may still be attributed to it. */
const SHARE_WINDOW_MS = 30_000;
/** How close to the Ask opening such a share must have been created. */
const SHARE_TOLERANCE_MS = 10_000;

export interface IncomingShare {
  readonly text?: unknown;
  readonly files: readonly unknown[];
  readonly fromAsk?: boolean;
  readonly createdAt: number;
}

let lastAskOpenedAt: number | null = null;

// Subscribing at load puts this listener ahead of every pending-text watcher.
onAskOpened(() => {
  lastAskOpenedAt = Date.now();
});

/** Appends the text to the signed-in account's draft. Returns whether it was staged. */
export function stageMobileDrawerAskDraft(
  text: unknown,
  completion: AskCompletion = async () => undefined,
): boolean {
  const normalized = normalizeAskText(text);
  if (!normalized) return false;
  const draft = getMobileDrawerAskDraft(getOptionalDefaultZanvoZodaHost());
  return draft?.receive(normalized, completion) ?? false;
}

/** Opens the Ask field even when the text could not be staged. Returns whether it was. */
export function openMobileDrawerAsk(text: unknown, completion?: AskCompletion): boolean {
  const staged = stageMobileDrawerAskDraft(text, completion);
  openMobileDrawerSheet({ ask: true });
  return staged;
}

export function openOwnedMobileDrawerAsk(owner: { isCurrent(): boolean }, text: unknown): boolean {
  if (!owner.isCurrent()) {
    throw new Error("This Ask action belongs to an earlier drawer. Reopen it.");
  }
  return openMobileDrawerAsk(text);
}

/** The live summary's quick-Ask handler. After false, the caller keeps the text pending. */
export async function routeZanvoLiveQuickAsk(text: string): Promise<boolean> {
  if (!openMobileDrawerAsk(text)) return false;
  quietly(() => openZanvoLiveLink(ZANVO_LIVE_ASK_LINK));
  return true;
}

/** A pending text that cannot be staged is dropped. */
export function takePendingZanvoLiveAskIntoDraft(): boolean {
  return stageMobileDrawerAskDraft(consumePendingZanvoLiveAsk());
}

/** Takes pending text now and at every Ask opening. Returns the function that stops watching. */
export function watchMobileDrawerAskForPendingText(): () => void {
  takePendingZanvoLiveAskIntoDraft();
  return onAskOpened(takePendingZanvoLiveAskIntoDraft);
}

/** Whether an incoming share belongs to the Ask field. An unmarked one is judged by its timing. */
export function isMobileDrawerAskShare(share: IncomingShare, now = Date.now()): boolean {
  if (!normalizeAskText(share.text) || share.files.length > 0) return false;
  if (typeof share.fromAsk === "boolean") return share.fromAsk;
  return (
    lastAskOpenedAt !== null &&
    now - lastAskOpenedAt <= SHARE_WINDOW_MS &&
    Math.abs(share.createdAt - lastAskOpenedAt) <= SHARE_TOLERANCE_MS
  );
}

export function resetMobileDrawerAskTrackingForTests(): void {
  lastAskOpenedAt = null;
}

function onAskOpened(listener: () => void): () => void {
  let seenToken = mobileDrawerSheetStore.getState().askToken;
  return mobileDrawerSheetStore.subscribe(() => {
    const { askToken } = mobileDrawerSheetStore.getState();
    if (askToken === seenToken) return;
    seenToken = askToken;
    listener();
  });
}
