/** Opens a stored profile: vault, then worker, then runtime, with one more attempt where that can help. */
import {
  isAccountSessionTransportError,
  isTimeoutLikeError,
} from "@zanvo/zoda/accountAgent/agentErrors";
import {
  describeKeyOperationFailure,
  formatUnlockAttempts,
  logKeyOperationFailure,
  readableUnlockFailure,
  type UnlockAttemptOutcome,
} from "@zanvo/zoda/accountAgent/keyOperationFailure";
import { parseLocalRuntimeFailure } from "@zanvo/zoda/accountAgent/localRuntimeFailure";
import { readDeliberateLockCount } from "@zanvo/zoda/accountAgent/lockCounter";
import {
  LOCAL_RUNTIME_STARTING_LABEL,
  runWithLocalRuntimeStartupRetry,
} from "@zanvo/zoda/accountAgent/startupRetries";
import type {
  AccountSessionSnapshot,
  UnlockedAccountMaterial,
} from "@zanvo/zoda/accountAgent/workerProtocol";
import { PROFILE_NOT_FOUND } from "@zanvo/zoda/browserVault/profileRules";
import type {
  BrowserProfileHeader,
  UnlockedBrowserProfile,
} from "@zanvo/zoda/browserVault/profileTypes";
import { abortError } from "@zanvo/zoda/lib/abort";
import {
  isPasskeyPromptDismissed,
  isServerAway,
  isServerUnreachedError,
  messageOf,
  serverUnavailableText,
} from "./authGateFailure";
import {
  isOrphanedBrowserProfileError,
  isRecoverableBrowserSessionError,
} from "./browserSessionErrors";
import { announceDeviceActiveProfile } from "./deviceActiveProfileChannel";
import { forgetOnboardingComplete } from "./gateMemory";
import type { GateSession } from "./gateSession";

export function materialFromProfile({
  header,
  secrets,
}: UnlockedBrowserProfile): UnlockedAccountMaterial {
  const { profileId, serverUrl, serverIdentity, accountId, accountName, protection } = header;
  const { signingSeed, signingPublicKey, accountContentKey } = secrets;
  const keys = { signingSeed, signingPublicKey, accountContentKey };
  // A profile opens with whatever secrets were stored in it.
  for (const [name, key] of Object.entries(keys)) {
    if (!key) throw new Error(`Profile secret '${name}' is missing.`);
  }
  return {
    profileId,
    serverUrl,
    serverIdentity,
    accountId,
    accountName,
    protection,
    ...keys,
  };
}

/** Never rejects: a failure ends on the profile's unlock panel. */
export async function unlockProfile(
  session: GateSession,
  profile: BrowserProfileHeader,
  pin?: string,
): Promise<void> {
  const { store, vault } = session;
  // This flow opens the runtime itself, so the worker's "ready" event must not start a second opening.
  session.hold = true;
  store.startWorking();
  store.setNotice(null);
  store.setUnlockTrace(null);

  let material: UnlockedAccountMaterial | undefined;
  async function attempt(): Promise<void> {
    material ??= {
      ...materialFromProfile(await vault.unlock(profile.profileId, pin)),
      serverUrl: profile.serverUrl,
    };
    const opened = await session.openReadyRuntime(await unlockWorker(session, material), material);
    if (opened && !session.options().followDeviceActiveProfile) {
      announceDeviceActiveProfile(profile.profileId);
    }
  }

  try {
    await attempt().catch(async (failure: unknown) => {
      // A refused PIN never reaches the worker, which may hold an account that another window shows.
      if (material) await session.lockQuietly("unlock-failed");
      await retryIfCurable(session, failure, attempt);
    });
    session.orphanedProfileIds.delete(profile.profileId);
  } catch (failure) {
    if (session.cancelled) return;
    if (messageOf(failure) === PROFILE_NOT_FOUND) return showAccountsAnew(session, failure);
    if (material && !isServerUnreachedError(failure)) forgetOnboardingComplete();
    showUnlockFailure(session, profile, failure);
  }
}

/** Another window has removed the profile since this one listed it. */
async function showAccountsAnew(session: GateSession, failure: unknown): Promise<void> {
  session.store.setNotice(messageOf(failure));
  // The new list is shown even when asking the server about its profiles fails.
  await session.refreshProfiles().catch(() => undefined);
  if (!session.cancelled) session.showAccounts();
}

/** Throws the worker's own explanation unless the account is ready. */
export async function unlockWorker(
  session: GateSession,
  material: UnlockedAccountMaterial,
): Promise<AccountSessionSnapshot> {
  const locksAtStart = readDeliberateLockCount();
  async function unlock(): Promise<AccountSessionSnapshot> {
    // The retries can last minutes. One that follows another window's lock would undo that lock.
    if (readDeliberateLockCount() !== locksAtStart) throw new Error("The account is locked.");
    let wasInterrupted = false;
    session.interruptUnlock = () => {
      wasInterrupted = true;
      session.agent.replaceWorker();
    };
    const unlocked = session.agent.unlock(material).catch((failure: unknown) => {
      // Counts as "still starting", so the next attempt follows.
      if (wasInterrupted) throw abortError();
      // The retry would otherwise wait on the same dead or hung worker until its time is used up.
      const isSilent = isAccountSessionTransportError(failure) && isTimeoutLikeError(failure);
      if (isSilent && !session.cancelled) session.agent.reconnect({ freshWorker: true });
      throw failure;
    });
    const snapshot = await unlocked.finally(() => {
      session.interruptUnlock = null;
    });
    if (snapshot.state !== "ready" && snapshot.error) throw new Error(snapshot.error);
    return snapshot;
  }
  try {
    return await runWithLocalRuntimeStartupRetry(unlock, {
      isStarting: isTimeoutLikeError,
      isCancelled: () => session.cancelled,
      onStarting: () => session.store.setWorkingLabel(LOCAL_RUNTIME_STARTING_LABEL),
    });
  } finally {
    session.store.setWorkingLabel(null);
  }
}

async function retryIfCurable(
  session: GateSession,
  failure: unknown,
  attempt: () => Promise<void>,
): Promise<void> {
  const keyFailure = describeKeyOperationFailure(failure);
  if (session.cancelled || !(keyFailure || isRecoverableBrowserSessionError(failure)))
    throw failure;
  if (keyFailure) {
    logKeyOperationFailure(failure, 1);
    session.agent.replaceWorker();
  }

  function traceSecondAttempt(outcome: UnlockAttemptOutcome): void {
    if (keyFailure) session.store.setUnlockTrace(formatUnlockAttempts([keyFailure, outcome]));
  }
  try {
    await attempt();
    traceSecondAttempt("ok");
  } catch (secondFailure) {
    traceSecondAttempt(describeKeyOperationFailure(secondFailure) ?? "other");
    await session.lockQuietly("unlock-retry-failed");
    throw secondFailure;
  }
}

export function showUnlockFailure(
  session: GateSession,
  profile: BrowserProfileHeader,
  failure: unknown,
): void {
  if (isOrphanedBrowserProfileError(failure)) {
    session.orphanedProfileIds.add(profile.profileId);
    session.store.setNotice(
      "The saved profile was preserved. Remove it only if you choose to replace this account.",
    );
  }
  session.missedServer = isServerUnreachedError(failure);
  session.store.select(profile);
  session.store.showWithError("locked", unlockErrorText(failure, profile.serverUrl));
}

export function unlockErrorText(failure: unknown, serverUrl: string): string {
  // The raw text keeps its bracketed code, by which the panel knows to offer "Retry".
  if (parseLocalRuntimeFailure(failure)) return messageOf(failure);
  if (isOrphanedBrowserProfileError(failure)) {
    return `This saved account could not authenticate with the current server. Its profile was preserved; retry, reconnect, or restore before removing it. Check this device's date and time. (${messageOf(failure)})`;
  }
  if (isAccountSessionTransportError(failure)) {
    return "The account session broker stopped responding. Try again — this is usually a temporary desktop/webview glitch.";
  }
  if (isPasskeyPromptDismissed(failure)) return "Passkey unlock was cancelled.";
  if (isTimeoutLikeError(failure)) return "Zanvo is still starting. Try again in a moment.";
  if (isServerAway(failure)) return serverUnavailableText(serverUrl);
  return readableUnlockFailure(failure);
}
