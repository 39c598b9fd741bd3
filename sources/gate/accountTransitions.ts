/**
 * Leaves or switches the open account. Every way out locks the worker, and the gate acts on the state
 * that the worker then publishes, so a lock from another window ends like one from this window's menu.
 */
import {
  type AccountLockReason,
  type AccountSessionSnapshot,
  isLockState,
} from "@zanvo/zoda/accountAgent/workerProtocol";
import type { BrowserProfileHeader } from "@zanvo/zoda/browserVault/profileTypes";
import { forgetAccountDrafts } from "@zanvo/zoda/drafts/windowDraftMemory";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { unlockOrAsk } from "./gateBoot";
import { forgetOnboardingComplete, rememberTabProfile } from "./gateMemory";
import type { GateSession } from "./gateSession";
import type { AuthGateIntent } from "./gateTypes";
import { unlockProfile } from "./profileUnlock";

/** Never rejects. With a null intent the window ends on the chooser. */
export async function transitionAccount(
  session: GateSession,
  intent: AuthGateIntent | null,
  reason: AccountLockReason = "account-transition",
): Promise<void> {
  const { store, runtimes } = session;
  runtimes.cancelOpening();
  session.pendingIntent = intent;
  store.setMenu("closed");
  store.startWorking();
  try {
    await session.lockAccountSession(reason);
    // A worker that was locked already has no change to publish.
    if (intent && session.pendingIntent === intent) handleLock(session);
  } catch (error) {
    session.pendingIntent = null;
    session.failedLock = reason;
    runtimes.drop();
    store.setNotice("The account could not be locked and may still be open.");
    session.showFailure(error);
  }
}

export function switchToProfile(
  session: GateSession,
  profile: BrowserProfileHeader,
  reason?: AccountLockReason,
): Promise<void> {
  const kind = profile.protection === "device" ? "unlock" : "locked";
  return transitionAccount(session, { kind, profile }, reason);
}

/** Ends on the unlock panel of the same profile. */
export async function lockOpenAccount(session: GateSession): Promise<void> {
  const accountId = session.runtimes.runtime?.accountId;
  if (!accountId) return;
  const { currentProfiles } = session.serverProfiles();
  const profile = currentProfiles.find((each) => each.accountId === accountId);
  // An account that was set up on another server has no panel to return to, but must still lock.
  await transitionAccount(session, profile ? { kind: "locked", profile } : null);
}

export function handlePublishedSnapshot(
  session: GateSession,
  snapshot: AccountSessionSnapshot,
): void {
  if (!session.bootSettled || session.cancelled) return;
  if (session.options().retireRuntimeOnNonReadyAgentState) {
    session.runtimes.retireIfInterrupted(snapshot);
  }
  // The lock that follows takes the person to the accounts, where this says why.
  const isLost = snapshot.state === "error" && session.runtimes.runtime !== null;
  if (isLost) session.store.setNotice(snapshot.error);
  if (isLockState(snapshot.state)) handleLock(session);
  else if (snapshot.state === "ready") followReadyAccount(session, snapshot);
}

function handleLock(session: GateSession): void {
  const intent = session.pendingIntent;
  session.hold = true;
  session.pendingIntent = null;
  if (!session.runtimes.closeForLock() && !intent) return;
  forgetOnboardingComplete();
  rememberTabProfile(null);
  session.store.startWorking();
  continueAfterLock(session, intent).catch((error: unknown) => session.showFailure(error));
}

async function continueAfterLock(
  session: GateSession,
  intent: AuthGateIntent | null,
): Promise<void> {
  if (intent?.kind === "remove") await removeProfile(session, intent.profileId);
  await session.refreshProfiles();
  if (session.cancelled) return;
  if (!intent || intent.kind === "remove") return session.showAccounts();
  if (intent.kind === "view") return session.store.show(intent.view);

  const profile = session.findProfile(intent.profile.profileId);
  if (!profile) return session.showAccounts();
  if (intent.kind === "locked") return session.showLocked(profile);
  session.store.select(profile);
  await unlockProfile(session, profile);
}

async function removeProfile(session: GateSession, profileId: string): Promise<void> {
  const profile = session.store.state.profiles.find((each) => each.profileId === profileId);
  await session.vault.removeProfile(profileId);
  if (profile) forgetAccountDrafts(profile.accountId);
}

/** Another window has opened an account in the shared worker, or the worker is back from a renewal. */
function followReadyAccount(session: GateSession, snapshot: AccountSessionSnapshot): void {
  const { store, runtimes } = session;
  const { view, newAccount } = store.state;
  // The other window may have added the account, or recovered it, which ends its PIN.
  if (view === "chooser" || view === "locked") quietly(() => session.refreshProfiles());
  if (session.hold || newAccount || view === "creating") return;
  const profile = session.profileOf(snapshot);
  if (!profile) {
    session.hold = true;
    runtimes.cancelOpening();
    runtimes.drop();
    session.showAccounts();
    // Most likely another window has just added the account, so the chooser should offer it.
    quietly(() => session.refreshProfiles());
  } else if (runtimes.runtime?.accountId !== profile.accountId) {
    runtimes.closeForAccountChange(profile.accountId);
    session.openReadyRuntime(snapshot).catch((error: unknown) => session.showFailure(error));
  }
}

/** Moves this window to the profile that another window has announced. Never rejects. */
export async function followAnnouncedProfile(
  session: GateSession,
  profileId: string,
): Promise<void> {
  // A new recovery key is shown only once, so nothing may take its page away.
  const isBusy = (): boolean =>
    session.cancelled ||
    ["booting", "working", "recovery-confirmation"].includes(session.store.state.view);
  try {
    if (isBusy()) return;
    if (!session.findProfile(profileId)) await session.refreshProfiles();
    const profile = session.findProfile(profileId);
    if (isBusy() || !profile || session.runtimes.runtime?.accountId === profile.accountId) return;
    if (session.store.state.view === "ready") {
      await switchToProfile(session, profile, "account-follow");
    } else {
      await unlockOrAsk(session, profile);
    }
  } catch (error) {
    session.showFailure(error);
  }
}
