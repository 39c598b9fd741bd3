import { createListeners } from "@zanvo/zoda/lib/store";
import { parseDevicePairingPayload } from "@zanvo/zoda/pairing/devicePairingOffer";
import { rememberPendingDevicePairing } from "@zanvo/zoda/pairing/pendingDevicePairing";
import { initialLink, onLink } from "@zanvo/zoda/platform/links";
import { openSecureStore } from "@zanvo/zoda/platform/secureStore";

const USED_OFFER_ITEM = "zanvo.used-pairing-link";

const store = openSecureStore("zanvo-pairing");
const arrivals = createListeners();

/** Notifies the listener when a pairing link is pending. Returns an unsubscribe function. */
export const onPendingPairingLink: (listener: () => void) => () => void = arrivals.subscribe;

/** Captures the launch link and all later pairing links for the lifetime of the app. */
export function followPairingLinks(): void {
  let isNewest = true;
  onLink((link) => {
    isNewest = false;
    keep(link);
  });
  readFirstLink().then(
    (link) => {
      // The launch link may resolve after a newer link has arrived.
      if (link && isNewest) keep(link);
    },
    () => undefined,
  );
}

/**
 * The launch link, unless its offer was already used. An app reopened from the recent-apps list, or
 * a reloaded page, receives its original launch link again.
 */
async function readFirstLink(): Promise<string | null> {
  const link = await initialLink();
  const usedId = await store.get(USED_OFFER_ITEM).catch(() => null);
  return parseDevicePairingPayload(link ?? "")?.pairingId === usedId ? null : link;
}

/** Marks an offer as used, so that the user is not asked about it again at the next start. */
export function rememberUsedOffer(pairingId: string): void {
  store.set(USED_OFFER_ITEM, pairingId).catch(() => undefined);
}

function keep(link: string): void {
  if (!parseDevicePairingPayload(link)) return;
  rememberPendingDevicePairing(link);
  arrivals.emit();
}
