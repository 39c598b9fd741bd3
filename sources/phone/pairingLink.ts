import { createListeners } from "@zanvo/zoda/lib/store";
import { parseDevicePairingPayload } from "@zanvo/zoda/pairing/devicePairingOffer";
import { rememberPendingDevicePairing } from "@zanvo/zoda/pairing/pendingDevicePairing";
import { initialLink, launchLink, onLink } from "@zanvo/zoda/platform/links";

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
  const link = readLaunchLink();
  if (link) keep(link);
  else {
    initialLink().then(
      (first) => {
        // The device may hand out the link that started the app after one that came later.
        if (first && isNewest) keep(first);
      },
      () => undefined,
    );
  }
}

function keep(link: string): void {
  if (!parseDevicePairingPayload(link)) return;
  rememberPendingDevicePairing(link);
  arrivals.emit();
}

function readLaunchLink(): string | null {
  try {
    return launchLink();
  } catch {
    // The device does not know it without waiting.
    return null;
  }
}
