/*
 * Runs each way of pairing as one attempt and leaves the view to `NativeDeviceConnectScreen`.
 * `pair` resets the progress shown and starts the work; a typed or scanned code, a computer found
 * on Wi-Fi and a link all lead to `joinAccount`, which claims the offer and opens a new profile.
 * Callbacks and steps after an await ask `isCurrent` before they touch the form, because the user
 * can cancel meanwhile.
 */
import { accountDisplayName } from "@zanvo/zoda/accountScreens/accountNames";
import { shouldClearCloudPairingZoda } from "@zanvo/zoda/accountScreens/pairingCode";
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import type { NewAccountProfile } from "@zanvo/zoda/authV3/vault/profileVault";
import { plainErrorMessage } from "@zanvo/zoda/mobileUi/plainErrorMessage";
import { claimCloudPairingMailbox } from "@zanvo/zoda/pairing/cloudPairingRelay";
import {
  COMPUTER_SERVER,
  claimDevicePairing,
  type DevicePairingClaimResult,
  type DevicePairingStatus,
  parseDevicePairingPayload,
} from "@zanvo/zoda/pairing/devicePairingClaim";
import { pairingPayloadToDeepLink } from "@zanvo/zoda/pairing/devicePairingOffer";
import { discoverLanPairingPayload } from "@zanvo/zoda/pairing/lanPairing";
import { pairedProfileSecrets } from "@zanvo/zoda/pairing/pairedProfileSecrets";
import { shownPairingError } from "@zanvo/zoda/pairing/pairingErrors";
import { ask } from "@zanvo/zoda/platform/alerts";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { type ReactElement, useEffect, useEffectEvent, useState } from "react";
import {
  type IsCurrent,
  type NewProfileHandlers,
  openNewProfile,
  useSetupAttempts,
} from "../accounts/setupAttempts";
import { NativeDeviceConnectScreen } from "./nativeDeviceConnectScreen";
import { confirmNearbyComputer, confirmSameCode } from "./nearbyComputerQuestions";
import { rememberUsedOffer } from "./pairingLink";
import type { PairingChannel } from "./pairingProgress";

const UNREADABLE_LINK =
  "That is not a valid Zanvo Zoda Connect payload. Use Find on Wi‑Fi or a cloud link from Connect device.";
const NOT_FOUND_ON_WIFI =
  "Couldn't reach a Zanvo Zoda computer on this Wi-Fi. On the computer, open Connect device → Find on Wi-Fi, then try again.";
const CODES_DIFFER = "The codes did not match, so this device was not connected.";

export interface ConnectAccountFormProps extends NewProfileHandlers {
  readonly onCancel: () => void;
  readonly onBeginPairing: () => void;
  readonly onOpenRunHere?: (() => Promise<void>) | undefined;
  /**
   * Takes priority over `initialConnectChannel` and is followed once, on mount; a later change of
   * this prop starts nothing.
   */
  readonly initialPairingPayload?: string | undefined;
  readonly initialConnectChannel: PairingChannel;
  readonly externalError?: string | undefined;
  readonly externalNotice?: string | undefined;
  readonly showBack: boolean;
}

/** Pairs the phone with the user's computer by QR code, typed code, Wi-Fi discovery or link. */
export function ConnectAccountForm({
  onCancel,
  onBeginPairing,
  onOpenRunHere,
  initialPairingPayload,
  initialConnectChannel,
  externalError,
  externalNotice,
  showBack,
  ...handlers
}: ConnectAccountFormProps): ReactElement {
  const { busy, error, start, end } = useSetupAttempts();
  const [channel, setChannel] = useState(initialConnectChannel);
  const [pairingCode, setPairingCode] = useState("");
  const [showsPairingCode, setShowsPairingCode] = useState(initialConnectChannel === "cloud");
  const [status, setStatus] = useState<string | null>(null);
  const [verificationCode, setVerificationCode] = useState<string | null>(null);

  function pair(
    nextChannel: PairingChannel,
    firstStatus: string | null,
    work: (isCurrent: IsCurrent) => Promise<void>,
  ): void {
    setChannel(nextChannel);
    setStatus(firstStatus);
    // Otherwise the code of an earlier attempt would stay on screen until the new one reports
    // progress.
    setVerificationCode(null);
    start(work, shownPairingError);
  }

  /** With `confirmCode` the phone opens the account only once that resolves to true. */
  async function joinAccount(
    link: string,
    isCurrent: IsCurrent,
    confirmCode?: (code: string) => Promise<boolean>,
  ): Promise<void> {
    // Callers have awaited a question or the network by now, so a cancelled attempt ends here
    // quietly, before `claimDevicePairing` runs.
    if (!isCurrent()) return;
    const offer = parseDevicePairingPayload(link);
    if (!offer) throw new Error(UNREADABLE_LINK);
    const showProgress = (progress: DevicePairingStatus): void => {
      if (!isCurrent()) return;
      setStatus(progress.message);
      setVerificationCode(progress.verificationZoda?.trim() || null);
    };
    const claim = await claimDevicePairing(offer, showProgress, async (codes) => {
      // Typed codes and links bring no question along and pass at once.
      if (!confirmCode) return;
      const isSame = await confirmCode(codes.verificationZoda);
      // Refusing means throwing. The attempt is checked again because the user can cancel while
      // the question is open.
      if (!isSame || !isCurrent()) throw new Error(CODES_DIFFER);
    });
    // Comes before the last `isCurrent` check: the claim has gone through, so the offer counts as
    // used even if the user has just cancelled.
    rememberUsedOffer(offer.pairingId);
    await cryptoReady();
    if (isCurrent()) await openNewProfile(pairedProfile(claim), isCurrent, handlers);
  }

  function redeem(typed: string): void {
    pair("cloud", "Redeeming your cloud link…", async (isCurrent) => {
      // The code is normalised here, so " abcdefgh23" is sent as "ABCDEFGH23". A failure empties
      // the field only when `shouldClearCloudPairingZoda` says so, and is rethrown so that the
      // attempt still fails.
      const offer = await claimCloudPairingMailbox(typed.trim().toUpperCase()).catch((failure) => {
        if (isCurrent() && shouldClearCloudPairingZoda(failure)) setPairingCode("");
        throw failure;
      });
      await joinAccount(pairingPayloadToDeepLink(offer), isCurrent);
    });
  }

  function findOnWifi(): void {
    setShowsPairingCode(false);
    pair("wifi", "Looking for a Zanvo Zoda device on this Wi‑Fi…", async (isCurrent) => {
      const offer = await discoverLanPairingPayload((text) => {
        if (isCurrent()) setStatus(text);
      }).catch((failure) => {
        throw new Error(NOT_FOUND_ON_WIFI, { cause: failure });
      });
      if (!isCurrent()) return;
      if (await confirmNearbyComputer(offer.label)) {
        // This is the one path with `confirmSameCode`: its offer was found on the network and not
        // given by the user.
        await joinAccount(pairingPayloadToDeepLink(offer), isCurrent, confirmSameCode);
      } else if (isCurrent()) cancelPairing();
    });
  }

  /**
   * Asks before pairing: any web page can open such a link, and it may lead to a stranger's
   * account.
   */
  function followLink(link: string): void {
    // Keeps the current channel and shows no status while the question is open. Declining is not
    // an error; it goes back as cancelling does.
    pair(channel, null, async (isCurrent) => {
      const isWanted = await ask({
        title: "Connect this device?",
        message:
          "A link wants to connect this device to a computer. Go on only if it comes from your own computer.",
        yes: "Connect",
        no: "Not now",
      });
      if (isWanted) await joinAccount(link, isCurrent);
      else if (isCurrent()) cancelPairing();
    });
  }

  // An effect event reads the current props and functions without being a dependency, so the
  // effect below can run on mount only.
  const startAtOnce = useEffectEvent(() => {
    if (initialPairingPayload) followLink(initialPairingPayload);
    else if (initialConnectChannel === "wifi") findOnWifi();
  });
  useEffect(() => startAtOnce(), []);

  function showOptions(): void {
    setShowsPairingCode(false);
    setPairingCode("");
    setChannel(null);
    end();
  }

  function cancelPairing(): void {
    showOptions();
    setStatus(null);
    setVerificationCode(null);
    onCancel();
  }

  // Returns the handler for one step back instead of taking it: a running pairing is cancelled
  // first, then the code field closes, then the parent's `onCancel` applies. Null means that no
  // step is left here.
  function stepBack(): (() => void) | null {
    if (busy) return cancelPairing;
    if (showsPairingCode) return showOptions;
    return showBack ? onCancel : null;
  }
  useStepBack(stepBack());

  return (
    <NativeDeviceConnectScreen
      busy={busy}
      channel={channel}
      status={status}
      pairingVerificationZoda={verificationCode}
      cloudPairZoda={pairingCode}
      showCloudZoda={showsPairingCode}
      showBack={showBack}
      error={error === null ? (externalError ?? null) : plainErrorMessage(error)}
      notice={externalNotice ?? null}
      onCancel={busy ? cancelPairing : onCancel}
      onBeginPairing={onBeginPairing}
      onOpenRunHere={
        onOpenRunHere &&
        (() => {
          // Clear the form's own error, which would hide the parent's `externalError`.
          end();
          return onOpenRunHere();
        })
      }
      onChangeCloudZoda={setPairingCode}
      onCloud={() => {
        setShowsPairingCode(true);
        setChannel("cloud");
        setStatus(null);
        end();
      }}
      onCloseCloud={showOptions}
      onRedeemCloud={() => redeem(pairingCode)}
      onScanZoda={(scanned) => {
        // `pairingCode` still holds the old text until the next render, so the scanned code is
        // passed on directly.
        setPairingCode(scanned);
        redeem(scanned);
      }}
      onWifi={findOnWifi}
    />
  );
}

/**
 * Two of these values matter later: with `device` protection the profile can unlock automatically
 * if it is the phone's only one, and a `pairedMachine` lets `removeProfile` skip its warning about
 * losing the account.
 */
function pairedProfile(claim: DevicePairingClaimResult): NewAccountProfile {
  const { accountId } = claim;
  return {
    serverId: claim.serverIdentity,
    serverUrl: COMPUTER_SERVER,
    accountId,
    accountName: accountDisplayName("", accountId),
    pairedMachine: claim.pairedMachine,
    protection: "device",
    transportPreference: "webrtc",
    secrets: pairedProfileSecrets(claim),
  };
}
