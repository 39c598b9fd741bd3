/** Joins this device to an account that is open elsewhere: by cloud code, on Wi-Fi, or in development. */
import { shouldClearCloudPairingZoda } from "@zanvo/zoda/accountScreens/pairingCode";
import {
  connectAuthV3Device,
  type DeviceConnectionOptions,
} from "@zanvo/zoda/authV3/account/deviceConnection";
import type {
  NewBrowserProfile,
  UnlockedBrowserProfile,
} from "@zanvo/zoda/browserVault/profileTypes";
import { isAbortError } from "@zanvo/zoda/lib/abort";
import { claimCloudPairingMailbox } from "@zanvo/zoda/pairing/cloudPairingRelay";
import {
  type DevicePairingOobPayload,
  pairingPayloadToDeepLink,
  parseDevicePairingPayload,
} from "@zanvo/zoda/pairing/devicePairingOffer";
import { discoverLanPairingPayload } from "@zanvo/zoda/pairing/lanPairing";
import { shownPairingError } from "@zanvo/zoda/pairing/pairingErrors";
import { devTestPairingEnabled } from "../authGateFailure";
import type { GateSession } from "../gateSession";
import { approveDevelopmentPairing, startDevelopmentPairing } from "./developmentPairing";
import { assertPageServer } from "./pageServer";
import {
  assertPageSecure,
  chosenProtection,
  findStoredProfile,
  openNewlyStored,
  startSetup,
} from "./storedAccount";

/**
 * Claims the mailbox inside the attempt, so the page check comes before any request and a failed
 * claim is shown by `whileConnecting`.
 */
export function connectCloudZoda(session: GateSession): Promise<void> {
  const { store } = session;
  return whileConnecting(session, async (abandoned) => {
    try {
      await connectDevice(
        session,
        await claimCloudPairingMailbox(store.state.form.pairingCode),
        abandoned,
      );
    } catch (error) {
      // Errors outside this group leave the code typed for another try. The rethrow is needed,
      // because `whileConnecting` shows the message.
      if (shouldClearCloudPairingZoda(error)) store.editForm({ pairingCode: "" });
      throw error;
    }
  });
}

export function findNearbyDevice(session: GateSession): Promise<void> {
  return whileConnecting(session, async (abandoned) => {
    const offer = await discoverLanPairingPayload((status) => {
      // The search is not given the signal, so it can still report after the person has left, and
      // its status would then appear on another view.
      if (!abandoned.aborted) session.store.setNotice(status);
    });
    await connectDevice(session, offer, abandoned);
  });
}

export async function pairLocalDevelopmentServer(session: GateSession): Promise<void> {
  const { store } = session;
  const { serverUrl } = store.state.form;
  // Returns without a message, and before the connecting flag is set.
  if (!devTestPairingEnabled(serverUrl)) return;
  await whileConnecting(session, async (abandoned) => {
    store.startWorking();
    store.setNotice("Pairing this device with the local development account…");
    const offer = await startDevelopmentPairing(serverUrl);
    await connectDevice(session, offer, abandoned, ({ approvalVerificationZoda }) =>
      approveDevelopmentPairing(serverUrl, offer.pairingId, approvalVerificationZoda),
    );
  });
}

/**
 * Runs one attempt at a time. Leaving the connect step abandons it; otherwise its expiry, minutes later,
 * would lock whatever account the person has opened since.
 */
async function whileConnecting(
  session: GateSession,
  attempt: (abandoned: AbortSignal) => Promise<void>,
): Promise<void> {
  const { store } = session;
  // A second call returns silently. No await stands between this check and `startConnecting`, so
  // two calls in a row cannot both pass.
  if (store.state.connecting) return;
  store.startConnecting();
  const abandonment = new AbortController();
  const stopWatching = store.subscribe(() => {
    // "working" counts as staying, because `startSetup` calls `startWorking` in the middle of an
    // attempt. An abort is final: returning to the connect step does not revive the attempt.
    if (store.state.view !== "connecting" && store.state.view !== "working") abandonment.abort();
  });
  try {
    // Inside the try, so that a refusal is shown on the connect step and the flag is still
    // released.
    assertPageSecure();
    await attempt(abandonment.signal);
  } catch (error) {
    // After an abandonment the error is dropped, since showing it would pull the person back to
    // the connect step.
    if (!abandonment.signal.aborted) store.showWithError("connecting", shownPairingError(error));
  } finally {
    stopWatching();
    store.setNotice(null);
    store.stopConnecting();
  }
}

/** Reports its own failures. */
async function connectDevice(
  session: GateSession,
  offer: DevicePairingOobPayload,
  abandoned: AbortSignal,
  onPairingClaimed?: DeviceConnectionOptions["onPairingClaimed"],
): Promise<void> {
  const { store, agent } = session;
  // The offer may arrive after the person has left. Going on to `startSetup` would set
  // `session.hold` under whatever they have opened since.
  if (abandoned.aborted) return;
  // The link's parser holds the rules for an offer, wherever it came from.
  const pairing = parseDevicePairingPayload(pairingPayloadToDeepLink(offer));
  if (!pairing) {
    store.showWithError(
      "connecting",
      "Use Find on Wi‑Fi, enter a cloud code, or paste a valid Connect payload.",
    );
    return;
  }

  // Takes the worker's snapshot before pairing can change it. `lockAfterFailure` compares against
  // it and spares an account that was open before.
  const lockAfterFailure = startSetup(session);
  try {
    // Compares server identities before the device is connected. The offer's own address only
    // serves to word the error; the connection uses the page's address.
    await assertPageServer(session, pairing, abandoned);
    const { profile } = await connectAuthV3Device({
      pairing,
      serverUrl: session.expectedServerUrl,
      ...chosenProtection(store.state.form),
      agent,
      signal: abandoned,
      onVerificationZoda: (code) => store.showVerificationCode(code),
      onPairingClaimed,
    });
    const stored = await storeConnectedProfile(session, profile);
    store.editForm({ pairingCode: "" });
    await openNewlyStored(session, stored);
  } catch (error) {
    // Leaving ends the attempt with neither a lock nor a message. Both conditions count: another
    // kind of error still locks and is shown.
    if (abandoned.aborted && isAbortError(error)) return;
    await lockAfterFailure("device-pairing-failed");
    store.showWithError("connecting", shownPairingError(error));
  }
}

/** A stored profile that still works is kept, so pairing cannot strip it of its PIN or passkey. */
async function storeConnectedProfile(
  session: GateSession,
  profile: NewBrowserProfile,
): Promise<UnlockedBrowserProfile> {
  const { vault, orphanedProfileIds } = session;
  const existing = await findStoredProfile(session, profile);
  // Only an explicit false from `canUnlock` counts against the profile. A vault without that
  // method gives undefined, so the profile is taken to work.
  const stillWorks =
    existing &&
    !orphanedProfileIds.has(existing.profileId) &&
    (await vault.canUnlock?.(existing)) !== false;
  // For a working profile this is null, and `createProfile` then refuses the duplicate. Otherwise
  // it holds a promise, so a rejected replacement is not followed by a creation.
  const replaced = stillWorks ? null : vault.replaceProfile?.(profile);
  return replaced ?? vault.createProfile(profile);
}
