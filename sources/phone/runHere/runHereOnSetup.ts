import {
  completeRunHereReadiness,
  isOnPhoneTargetProfile,
  ON_PHONE_ACCOUNT_NOT_READY_MESSAGE,
  prepareOnPhoneAccountCreation,
  type RunHereReadiness,
  routeAfterRunHereFailure,
} from "@zanvo/zoda/authV3/nativeTargetStartup";
import type {
  AccountProfileHeader,
  UnlockedAccountProfile,
} from "@zanvo/zoda/authV3/vault/profileRecords";
import { nativeAccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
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

/** What Run here reads and changes of the phone's setup screen. */
export interface RunHereState {
  readonly mode: "choose" | "welcome" | "create" | "recover" | "connect";
  /** Null until they have been read. */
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
  /** Counts the intents that came while the screen was open. */
  readonly intentGeneration: number;
  /** The profile of the phone's target that may open, as the target has just answered. */
  readonly runHereReadyProfileId: string | null;
  /** A new account is being made or shows its key, for the only time: links wait until that is over. */
  readonly isRecoveryKeyPending: boolean;
}

/** The screen as its operations see it: they go on between two drawings, so they read it anew. */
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

/** Such a profile opens only by way of the companion app, which starts its server. */
export function needsRunHere(
  { runHereReadyProfileId }: Pick<RunHereState, "runHereReadyProfileId">,
  profile: AccountProfileHeader,
): boolean {
  return isOnPhoneTargetProfile(profile) && profile.profileId !== runHereReadyProfileId;
}

/** Sends the person to the companion app, which comes back with the Run here link. */
export async function openRunHere(
  screen: RunHereScreen,
  kind: PendingRunHereIntentKind = "open-local-profile",
): Promise<void> {
  const createsAccount = kind === "create-local-account";
  screen.change({ busy: true, errorMessage: null, notice: null, runHereReadyProfileId: null });
  try {
    const companion = targetCompanion();
    if (companion && (await companion.isInstalled()) === true) {
      // What an earlier visit was for, from which the person came back without the link, is over.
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
 * Carries out the Run here intents that reach the open screen. Another `onUnlocked` starts the running
 * check anew.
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
  // One may have come since the screen was first drawn.
  takeIntent();
  return onPendingRunHereIntent(takeIntent);
}

/** Returns the way to cancel the check. */
function runHereIntentEffect(
  screen: RunHereScreen,
  { runHereIntent, intentGeneration }: Pick<RunHereState, "runHereIntent" | "intentGeneration">,
  onUnlocked: OnUnlocked,
): () => void {
  const cancellation = new AbortController();
  const { signal } = cancellation;
  // A newer intent counts from the moment it comes, not from the next drawing on.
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
    attempt.change({
      profiles,
      selectedProfile: profiles.find(isOnPhoneTargetProfile) ?? screen.read().selectedProfile,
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
