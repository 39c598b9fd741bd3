/** Reads the worker and the vault, and decides where the gate starts. */
import { isAccountSessionTransportError } from "@zanvo/zoda/accountAgent/agentErrors";
import { runWithDesktopCellStartupRetry } from "@zanvo/zoda/accountAgent/startupRetries";
import type { AccountSessionSnapshot } from "@zanvo/zoda/accountAgent/workerProtocol";
import type { BrowserProfileHeader } from "@zanvo/zoda/browserVault/profileTypes";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";
import { isServerUnavailableError } from "./authGateFailure";
import { readTabProfile } from "./gateMemory";
import type { GateSession } from "./gateSession";
import { unlockProfile } from "./profileUnlock";

/** What steers the choice besides the vault and the worker. */
interface StartHints {
  readonly tabProfileId: string | null;
  readonly follows: boolean;
}

const NO_HINTS: StartHints = { tabProfileId: null, follows: false };

function startHints({ options }: GateSession): StartHints {
  return {
    tabProfileId: readTabProfile(),
    follows: options().followDeviceActiveProfile ?? false,
  };
}

export async function bootGate(session: GateSession): Promise<void> {
  try {
    const activeProfileId = await whileCellStarts(session, () => readGateWithOneRetry(session));
    await routeStart(session, activeProfileId, startHints(session));
  } catch (error) {
    session.bootSettled = true;
    session.showFailure(error);
  }
}

/** The start that follows the server's return. */
export function restartGate(session: GateSession): Promise<void> {
  return retryGate(session, startHints(session));
}

/** The failure view's "Try again". */
export async function retryGate(session: GateSession, hints = NO_HINTS): Promise<void> {
  session.hold = true;
  session.store.navigate("booting");
  try {
    session.agent.reconnect({ freshWorker: true });
    const activeProfileId = await whileCellStarts(session, () => readGateWithOneRetry(session));
    // Without this, the retry would walk back into the account that the person tried to lock.
    if (session.failedLock) {
      await session.lockAccountSession(session.failedLock);
      session.failedLock = null;
      session.showAccounts();
      return;
    }
    await routeStart(session, activeProfileId, hints);
  } catch (error) {
    session.showFailure(error);
  }
}

/** Refreshes the agent's snapshot and the profile list. Returns the vault's active profile id. */
async function readGate(session: GateSession): Promise<string | null> {
  const [activeProfileId] = await Promise.all([
    session.vault.getActiveProfileId(),
    session.agent.initialize(),
    session.refreshProfiles(),
  ]);
  return activeProfileId;
}

async function readGateWithOneRetry(session: GateSession): Promise<string | null> {
  try {
    return await readGate(session);
  } catch (error) {
    if (session.cancelled || !isAccountSessionTransportError(error)) throw error;
    session.agent.reconnect({ freshWorker: true });
    return readGate(session);
  }
}

function whileCellStarts<Result>(
  session: GateSession,
  operation: () => Promise<Result>,
): Promise<Result> {
  return runWithDesktopCellStartupRetry(operation, {
    enabled: hasDesktopShell(),
    isRetryable: (error) =>
      !session.cancelled &&
      (isServerUnavailableError(error) || isAccountSessionTransportError(error)),
    onRetry(error) {
      if (isAccountSessionTransportError(error)) session.agent.reconnect({ freshWorker: true });
    },
  });
}

async function routeStart(
  session: GateSession,
  activeProfileId: string | null,
  hints: StartHints,
): Promise<void> {
  if (session.cancelled) return;
  const snapshot = await pruneStaleSession(session);
  if (session.cancelled) return;
  session.bootSettled = true;

  const { active, route } = session.serverProfiles(activeProfileId);
  if (!active) return session.showAccounts();
  const remembered =
    route === "chooser" && !hints.follows && session.findProfile(hints.tabProfileId);
  const open = session.profileOf(snapshot);
  const isTabFree = hints.tabProfileId === null || hints.tabProfileId === active.profileId;
  if (open && ((open === active && isTabFree) || hints.follows || open === remembered)) {
    session.store.select(open);
    await session.openReadyRuntime(snapshot);
  } else if (remembered && !open) {
    await unlockOrAsk(session, remembered);
  } else if (route === "chooser" && !hints.follows) {
    session.store.select(active);
    session.store.show("chooser");
  } else {
    await unlockOrAsk(session, active);
  }
}

/** Locks a worker that is ready for an account without a stored profile. Returns the snapshot after that. */
async function pruneStaleSession(session: GateSession): Promise<AccountSessionSnapshot> {
  // The agent's copy includes what the worker published while the vault was still being read.
  const snapshot = session.agent.getSnapshot();
  if (snapshot.state !== "ready" || session.profileOf(snapshot)) return snapshot;
  await session.lockQuietly("stale-profile-prune");
  return session.agent.getSnapshot();
}

/** Unlocks a device-protected profile at once; for any other it shows the unlock panel. */
export async function unlockOrAsk(
  session: GateSession,
  profile: BrowserProfileHeader,
): Promise<void> {
  if (profile.protection !== "device") return session.showLocked(profile);
  session.store.select(profile);
  await unlockProfile(session, profile);
}
