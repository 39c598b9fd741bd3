// The setup screen's Run here flow: open the companion app, then unlock or create an account on the
// phone's own target.

import {
  completeRunHereReadiness,
  isOnPhoneTargetProfile,
  ON_PHONE_ACCOUNT_NOT_READY_MESSAGE,
  prepareOnPhoneAccountCreation,
  type RunHereReadiness,
  routeAfterRunHereFailure,
} from "@zanvo/zoda/authV3/nativeTargetStartup";
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import { nativeAccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import {
  consumePendingRunHereIntent,
  consumePendingRunHereIntentKind,
  onPendingRunHereIntent,
  type PendingRunHereIntentKind,
  preparePendingRunHereIntent,
} from "@zanvo/zoda/mobileUi/launch/pendingRunHereIntent";
import { targetCompanion } from "@zanvo/zoda/platform/targetCompanion";
import { useEffect } from "react";
import { lockAgain } from "../accounts/lockAgain";

/** The part of the setup screen's state that Run here uses. */
export interface RunHereState {
  readonly mode: "choose" | "welcome" | "create" | "recover" | "connect";
  /** Null until loaded. */
  readonly profiles: readonly AccountProfileHeader[] | null;
  readonly selectedProfile: AccountProfileHeader | null;
  readonly pin: string;
  readonly busy: boolean;
  readonly errorMessage: string | null;
  readonly notice: string | null;
  /** The account that is created next belongs on the phone's own target. */
  readonly createOnPhone: boolean;
  /** The intent that is being carried out. */
  readonly runHereIntent: PendingRunHereIntentKind | null;
  /** Incremented for each intent received while the screen is open. */
  readonly intentGeneration: number;
  /** The on-phone profile that may be unlocked, because its target has just responded. */
  readonly runHereReadyProfileId: string | null;
  /**
   * True while an account is being created or shows its one-time key. Incoming links wait
   * meanwhile.
   */
  readonly isRecoveryKeyPending: boolean;
}

/** A handle for async operations, which outlive a render and so must read the latest state. */
export interface RunHereScreen {
  read(): RunHereState;
  change(patch: Partial<RunHereState>): void;
}

type OnUnlocked = (profile: UnlockedAccountProfile) => void;

/** One check of the phone's target. Once it is replaced, or the screen closed, it changes nothing. */
interface Attempt {
  readonly signal: AbortSignal;
  isCurrent(): boolean;
  change(patch: Partial<RunHereState>): void;
}

/** Whether the companion app must be opened first, to start this profile's server. */
export function needsRunHere(
  { runHereReadyProfileId }: Pick<RunHereState, "runHereReadyProfileId">,
  profile: AccountProfileHeader,
): boolean {
  return isOnPhoneTargetProfile(profile) && profile.profileId !== runHereReadyProfileId;
}

/** Opens the companion app, which returns to this app with the Run here link. */
export async function openRunHere(
  screen: RunHereScreen,
  kind: PendingRunHereIntentKind = "open-local-profile",
): Promise<void> {
  const createsAccount = kind === "create-local-account";
  screen.change({ busy: true, errorMessage: null, notice: null, runHereReadyProfileId: null });
  try {
    const companion = targetCompanion();
    if (companion && (await companion.isInstalled()) === true) {
      // Discard the intent of an earlier visit from which the user returned without the link.
      consumePendingRunHereIntent();
      if (createsAccount) preparePendingRunHereIntent(kind);
      await companion.open();
    } else {
      screen.change({
        mode: "connect",
        createOnPhone: createsAccount,
        notice: createsAccount
          ? "Install Zanvo Android Service, then tap Run here to create an account on this phone."
          : "Install Zanvo Android Service, then tap Run here to start this phone’s target.",
      });
    }
  } catch {
    consumePendingRunHereIntent();
    screen.change({
      errorMessage:
        "Could not open Zanvo Android Service. Try Run here again or connect from a computer.",
    });
  }
  screen.change({ busy: false });
}

export function clearRunHereIntent(screen: RunHereScreen): void {
  consumePendingRunHereIntent();
  screen.change({
    runHereIntent: null,
    runHereReadyProfileId: null,
    errorMessage: null,
    notice: null,
  });
}

/**
 * Handles Run here intents while the screen is open. A new `onUnlocked` restarts the running check.
 */
export function useRunHereOnSetup(
  screen: RunHereScreen,
  { runHereIntent, intentGeneration, isRecoveryKeyPending }: RunHereState,
  onUnlocked: OnUnlocked,
): void {
  useEffect(
    () => (isRecoveryKeyPending ? undefined : listenForRunHereIntents(screen)),
    [screen, isRecoveryKeyPending],
  );
  useEffect(
    () => runHereIntentEffect(screen, { runHereIntent, intentGeneration }, onUnlocked),
    [screen, runHereIntent, intentGeneration, onUnlocked],
  );
}

function listenForRunHereIntents(screen: RunHereScreen): () => void {
  const takeIntent = (): void => {
    const runHereIntent = consumePendingRunHereIntentKind();
    if (!runHereIntent) return;
    screen.change({ runHereIntent, intentGeneration: screen.read().intentGeneration + 1 });
  };
  // An intent may have arrived between the first render and this effect.
  takeIntent();
  return onPendingRunHereIntent(takeIntent);
}

/** Starts the check and returns a function that cancels it. */
function runHereIntentEffect(
  screen: RunHereScreen,
  { runHereIntent, intentGeneration }: Pick<RunHereState, "runHereIntent" | "intentGeneration">,
  onUnlocked: OnUnlocked,
): () => void {
  const cancellation = new AbortController();
  const { signal } = cancellation;
  // Read the store directly, so that a newer intent takes effect before the next render.
  const isCurrent = (): boolean =>
    !signal.aborted && screen.read().intentGeneration === intentGeneration;
  const attempt: Attempt = {
    signal,
    isCurrent,
    change(patch) {
      if (isCurrent()) screen.change(patch);
    },
  };
  if (runHereIntent) void carryOut(runHereIntent, screen, attempt, onUnlocked);
  return () => cancellation.abort();
}

async function carryOut(
  kind: PendingRunHereIntentKind,
  screen: RunHereScreen,
  attempt: Attempt,
  onUnlocked: OnUnlocked,
): Promise<void> {
  attempt.change({ busy: true, errorMessage: null });
  if (kind === "create-local-account") await startAccountOnPhone(attempt);
  else await openAccountOnPhone(screen, attempt, onUnlocked);
  attempt.change({ busy: false, runHereIntent: null });
}

async function startAccountOnPhone({ signal, change }: Attempt): Promise<void> {
  await prepareOnPhoneAccountCreation({
    fetchImpl: fetch,
    signal,
    onReady: () => change({ mode: "create", createOnPhone: true, notice: null }),
    onNotReady: () =>
      change({
        mode: "choose",
        createOnPhone: true,
        errorMessage: ON_PHONE_ACCOUNT_NOT_READY_MESSAGE,
        notice: null,
      }),
  });
}

async function openAccountOnPhone(
  screen: RunHereScreen,
  attempt: Attempt,
  onUnlocked: OnUnlocked,
): Promise<void> {
  const vault = nativeAccountProfileVault;
  const { selectedProfile } = screen.read();
  try {
    const readiness = await completeRunHereReadiness({
      fetchImpl: fetch,
      listProfiles: () => vault.listProfiles(),
      unlock: ({ profileId }) => vault.unlock({ profileId }),
      preferredProfileId: isOnPhoneTargetProfile(selectedProfile)
        ? selectedProfile?.profileId
        : null,
      signal: attempt.signal,
      onCancelledAfterUnlock: (_profile, unlocked) => lockAgain(unlocked),
    });
    if (attempt.isCurrent()) {
      attempt.change({ ...outcomeOf(readiness), profiles: [...readiness.profiles], notice: null });
      if (readiness.kind === "unlocked") onUnlocked(readiness.unlocked);
    } else if (readiness.kind === "unlocked") {
      lockAgain(readiness.unlocked);
    }
  } catch (error) {
    const profiles = await vault.listProfiles().catch(() => screen.read().profiles ?? []);
    const chosen = screen.read().selectedProfile;
    attempt.change({
      profiles,
      selectedProfile: [chosen, ...profiles].find(isOnPhoneTargetProfile) ?? chosen,
      runHereReadyProfileId: null,
      mode: routeAfterRunHereFailure(profiles.length),
      errorMessage: messageOf(error),
      notice: null,
    });
  }
}

function outcomeOf(readiness: RunHereReadiness): Partial<RunHereState> {
  switch (readiness.kind) {
    case "unlocked":
      return cleared(readiness.profile);
    case "pin-required":
      return { ...cleared(readiness.profile), pin: "", mode: "choose" };
    case "selection-required":
      return { ...cleared(readiness.localProfiles[0]), mode: "choose" };
    case "no-local-profile":
      return { runHereReadyProfileId: null, mode: "welcome" };
  }
}

function cleared(profile: AccountProfileHeader): Partial<RunHereState> {
  return { selectedProfile: profile, runHereReadyProfileId: profile.profileId };
}
