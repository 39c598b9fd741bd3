import { createListeners } from "@zanvo/zoda/lib/store";
import { parseDevicePairingPayload } from "@zanvo/zoda/pairing/devicePairingOffer";
import { rememberPendingDevicePairing } from "@zanvo/zoda/pairing/pendingDevicePairing";
import { initialLink, onLink } from "@zanvo/zoda/platform/links";
import { openSecureStore } from "@zanvo/zoda/platform/secureStore";

const USED_OFFER_ITEM = "zanvo.used-pairing-link";

const store = openSecureStore("zanvo-pairing");
const arrivals = createListeners();

/** Tells the open setup screen that a pairing link waits for it. Returns the way to stop listening. */
export const onPendingPairingLink: (listener: () => void) => () => void = arrivals.subscribe;

/** Keeps the pairing links that start the app or reach it later, for as long as the app runs. */
export function followPairingLinks(): void {
  let isNewest = true;
  onLink((link) => {
    isNewest = false;
    keep(link);
  });
  readFirstLink().then(
    (link) => {
      // The device may hand out the link that started the app after one that came later.
      if (link && isNewest) keep(link);
    },
    () => undefined,
  );
}

/**
 * An app opened from the device's recent ones gets the link of its first start again, and so does a page
 * that is loaded anew. The offer in it may have served by then.
 */
async function readFirstLink(): Promise<string | null> {
  const link = await initialLink();
  const usedId = await store.get(USED_OFFER_ITEM).catch(() => null);
  return parseDevicePairingPayload(link ?? "")?.pairingId === usedId ? null : link;
}

/** Once it has paired the phone, an offer is asked about no more. */
export function rememberUsedOffer(pairingId: string): void {
  store.set(USED_OFFER_ITEM, pairingId).catch(() => undefined);
}

function keep(link: string): void {
  if (!parseDevicePairingPayload(link)) return;
  rememberPendingDevicePairing(link);
  arrivals.emit();
}
