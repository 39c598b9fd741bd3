/** The setup screen's operations on stored profiles: load, unlock, choose and remove. */
import { forgetAccountSnapshot } from "@zanvo/zoda/authV3/accountSnapshotStore";
import { isOnPhoneTargetProfile } from "@zanvo/zoda/authV3/nativeTargetStartup";
import type {
  AccountProfileHeader,
  ProfileProtection,
} from "@zanvo/zoda/authV3/vault/profileRecords";
import { nativeAccountProfileVault as vault } from "@zanvo/zoda/authV3/vault/profileVault";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { ask } from "@zanvo/zoda/platform/alerts";
import { needsRunHere, openRunHere } from "../runHere/runHereOnSetup";
import { lockAgain } from "./lockAgain";
import type { SetupScreen, SetupState, UnlockOptions } from "./setupScreenState";

/** Reads the profiles and opens the one that was open before the app restarted into another UI. */
export async function readStoredProfiles(screen: SetupScreen): Promise<void> {
  try {
    await loadProfiles(screen);
  } catch (error) {
    // Continue with an empty list: connecting, creating and recovering need no stored profile.
    screen.change({ profiles: [], errorMessage: messageOf(error) });
  }
  if (screen.read().reopenPending) await reopenRememberedProfile(screen);
  screen.change({ reopenPending: false });
}

export async function loadProfiles(screen: SetupScreen): Promise<void> {
  const profiles = await vault.listProfiles();
  const activeId = await vault.getActiveProfileId();
  const active = profiles.find(({ profileId }) => profileId === activeId) ?? profiles[0] ?? null;
  // Keep the selection if Run here has made one in the meantime.
  screen.change({ profiles, selectedProfile: screen.read().selectedProfile ?? active });
}

async function reopenRememberedProfile(screen: SetupScreen): Promise<void> {
  // Run here takes priority; the reopen marker is left for the next start.
  if (screen.read().intentGeneration > 0) return;
  const profile = await vault.takeProfileToReopen().catch(() => null);
  if (!profile) return;
  screen.autoUnlockTried.add(profile.profileId);
  screen.change({ selectedProfile: profile });
  await unlockProfile(screen, {}, profile);
}

/**
 * Unlocks the profile, or opens the companion app if that must run first. Does nothing while busy.
 */
export async function unlockProfile(
  screen: SetupScreen,
  options: UnlockOptions = {},
  profile: AccountProfileHeader | null = screen.read().selectedProfile,
): Promise<void> {
  const state = screen.read();
  if (!profile || state.busy) return;
  const { useBiometric = false, enableBiometric = false } = options;
  const isReady = profile.protection === "pin" && (useBiometric || state.pin.trim() !== "");
  if (needsRunHere(state, profile)) {
    screen.unlockAfterRunHere = isReady ? { profile, options, pin: state.pin } : null;
    await openRunHere(screen);
    return;
  }
  screen.unlockAfterRunHere = null;
  screen.change({ busy: true, errorMessage: null });
  const { profileId, protection } = profile;
  // Pasting can add blanks, which the field does not show.
  const pin = protection === "pin" && !useBiometric ? state.pin.trim() : undefined;
  try {
    const unlocked = await vault.unlock({ profileId, pin, useBiometric });
    if (enableBiometric) await vault.enableBiometricQuickUnlock(unlocked);
    if (screen.isOpen) screen.onUnlocked(unlocked);
    else lockAgain(unlocked);
  } catch (error) {
    if (screen.isOpen) vault.lock();
    screen.change({ errorMessage: messageOf(error), busy: false });
  }
}

/**
 * Goes on with an unlock once the phone's own target runs, for which it had to wait. Until then, the user
 * takes it back by changing the PIN, choosing another account or leaving the page. Call it after every render.
 */
export function resumeUnlock(screen: SetupScreen): void {
  const { unlockAfterRunHere } = screen;
  if (!unlockAfterRunHere) return;
  const { profile, options, pin } = unlockAfterRunHere;
  const state = screen.read();
  if (profile.profileId === state.runHereReadyProfileId) {
    if (state.busy || state.runHereIntent) return;
    // Run here has emptied the field.
    screen.change({ pin });
    void unlockProfile(screen, options, profile);
  } else if (
    state.pin !== pin ||
    state.selectedProfile?.profileId !== profile.profileId ||
    state.mode !== "choose"
  ) {
    screen.unlockAfterRunHere = null;
  }
}

/** Handles a press on a profile's row. A PIN-protected profile is only selected, not unlocked. */
export function chooseProfile(screen: SetupScreen, profile: AccountProfileHeader): void {
  screen.change({ selectedProfile: profile, pin: "", errorMessage: null });
  if (profile.protection === "pin" && !needsRunHere(screen.read(), profile)) return;
  void unlockProfile(screen, {}, profile);
}

/** Forgets the profile on this phone and goes to the connect form, which shows the notice. */
export async function removeProfile(
  screen: SetupScreen,
  { profileId, accountName, pairedMachine }: AccountProfileHeader,
  notice: string,
): Promise<void> {
  // Only an account on a paired computer can be paired again.
  if (!pairedMachine && !(await agreesToLose(accountName))) return;
  screen.change({ busy: true, errorMessage: null });
  try {
    vault.lock();
    await vault.removeProfile(profileId);
    forgetAccountSnapshot(profileId);
    screen.change({
      profiles: await vault.listProfiles(),
      selectedProfile: null,
      removeCandidateId: null,
      pin: "",
      notice,
      mode: "connect",
    });
  } catch (error) {
    screen.change({ errorMessage: messageOf(error) });
  }
  screen.change({ busy: false });
}

function agreesToLose(accountName: string): Promise<boolean> {
  return ask({
    title: `Lose ${accountName} for good?`,
    message: "Without its recovery key, nobody can open this account again, not even Zanvo.",
    yes: "Remove account",
    no: "Keep account",
  });
}

interface AutoUnlockCase {
  readonly profileCount: number;
  readonly protection: ProfileProtection | null;
  readonly requireExplicitAccountSelection: boolean;
  readonly isLocalOnPhoneTarget: boolean;
}

/** Whether to unlock automatically, as for a phone's only account with device protection. */
export function shouldAutoUnlockNativeDeviceProfile({
  busy,
  ...profile
}: AutoUnlockCase & { readonly busy: boolean }): boolean {
  return !busy && qualifiesForAutoUnlock(profile);
}

/** Whether to show the waiting view for an automatic unlock instead of the account list. */
export function shouldShowNativeAutoUnlockPending({
  mode,
  error = null,
  ...profile
}: AutoUnlockCase & {
  readonly mode: SetupState["mode"];
  readonly error?: string | null;
}): boolean {
  return mode === "choose" && error === null && qualifiesForAutoUnlock(profile);
}

function qualifiesForAutoUnlock({
  profileCount,
  protection,
  requireExplicitAccountSelection,
  isLocalOnPhoneTarget,
}: AutoUnlockCase): boolean {
  return (
    profileCount === 1 &&
    protection === "device" &&
    !requireExplicitAccountSelection &&
    !isLocalOnPhoneTarget
  );
}

/** Auto-unlocks the phone's only profile when appropriate. Call it after every render. */
export function unlockOnlyProfile(
  screen: SetupScreen,
  requireExplicitAccountSelection: boolean,
): void {
  const { busy, mode, profiles, reopenPending, runHereIntent, selectedProfile } = screen.read();
  if (!selectedProfile || reopenPending || mode !== "choose") return;
  const isWanted = shouldAutoUnlockNativeDeviceProfile({
    profileCount: profiles?.length ?? 0,
    protection: selectedProfile.protection,
    busy,
    requireExplicitAccountSelection: requireExplicitAccountSelection || runHereIntent !== null,
    isLocalOnPhoneTarget: isOnPhoneTargetProfile(selectedProfile),
  });
  if (!isWanted || screen.autoUnlockTried.has(selectedProfile.profileId)) return;
  screen.autoUnlockTried.add(selectedProfile.profileId);
  void unlockProfile(screen, {}, selectedProfile);
}
