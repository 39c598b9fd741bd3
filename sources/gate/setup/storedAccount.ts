/** The steps that all setup flows share once the server has accepted this device. */
import { isTimeoutLikeError } from "@zanvo/zoda/accountAgent/agentErrors";
import { snapshotKeepsAccount } from "@zanvo/zoda/accountAgent/requestAuthority";
import type { AccountLockReason } from "@zanvo/zoda/accountAgent/workerProtocol";
import { findAccount } from "@zanvo/zoda/browserVault/profileRules";
import type {
  AccountKey,
  BrowserProfileHeader,
  UnlockedBrowserProfile,
} from "@zanvo/zoda/browserVault/profileTypes";
import { isPageSecure } from "@zanvo/zoda/platform/browser/page";
import {
  isPasskeyPromptDismissed,
  isServerUnavailableError,
  messageOf,
  serverUnavailableText,
} from "../authGateFailure";
import type { GateSession } from "../gateSession";
import type { SetupForm } from "../gateStore";
import { snapshotMatchesProfile } from "../initialProfileRoute";
import { materialFromProfile, showUnlockFailure, unlockWorker } from "../profileUnlock";

/** Without this check, a setup would fail only after the server or the other device has accepted it. */
export function assertPageSecure(): void {
  if (isPageSecure()) return;
  throw new Error("To create, recover or connect an account, open this page over https.");
}

/**
 * Holds off the worker's "ready", which arrives before the new profile is in the list. Returns the lock
 * for a setup that fails.
 */
export function startSetup(session: GateSession): (reason: AccountLockReason) => Promise<void> {
  const { agent, store } = session;
  const before = agent.getSnapshot();
  session.hold = true;
  store.startWorking();
  return async (reason) => {
    // Another window may show the account that the worker has had open all along.
    if (!snapshotKeepsAccount(agent.getSnapshot(), before)) await session.lockQuietly(reason);
  };
}

/** Without the blanks that pasting adds to a PIN: they cannot be seen, so nobody would type them again. */
export function chosenProtection({ protection, pin }: SetupForm) {
  return { protection, pin: protection === "pin" ? pin.trim() : null };
}

export async function findStoredProfile(
  session: GateSession,
  account: AccountKey,
): Promise<BrowserProfileHeader | undefined> {
  return findAccount(await session.vault.listProfiles(), account);
}

/** `unlock` is called only when the worker does not hold the account under the stored profile's id. */
export async function openStoredAccount(
  session: GateSession,
  header: BrowserProfileHeader,
  unlock: () => Promise<UnlockedBrowserProfile>,
): Promise<void> {
  session.store.select(header);
  session.orphanedProfileIds.delete(header.profileId);
  await session.refreshProfiles();
  const snapshot = await session.agent.initialize();
  if (snapshotMatchesProfile(snapshot, header)) {
    await session.openReadyRuntime(snapshot);
    return;
  }
  const material = materialFromProfile(await unlock());
  await session.openReadyRuntime(await unlockWorker(session, material), material);
}

/** Opens an account that has just been stored. A failure leaves the setup for the account's unlock panel. */
export async function openNewlyStored(
  session: GateSession,
  stored: UnlockedBrowserProfile,
): Promise<void> {
  try {
    await openStoredAccount(session, stored.header, async () => stored);
  } catch (failure) {
    await session.lockQuietly("unlock-failed");
    showUnlockFailure(session, stored.header, failure);
  }
}

/** The availability overlay does not watch a typed server address, so this names one that is down. */
export function setupErrorText(failure: unknown, serverUrl: string): string {
  if (isPasskeyPromptDismissed(failure)) return "Passkey creation was cancelled.";
  return isServerUnavailableError(failure) || isTimeoutLikeError(failure)
    ? serverUnavailableText(serverUrl)
    : messageOf(failure);
}
