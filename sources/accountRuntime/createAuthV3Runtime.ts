/** Assembles everything that lives for one opening of an account in a browser or the desktop shell. */
import { isLoopbackServerUrl } from "@zanvo/zoda/appVersion/appVersion";
import { getZanvoNativePlatform, zanvoNativeIsMainWindow } from "@zanvo/zoda/desktop/desktopShell";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { settlesWithin } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { ensureBundledLocalMachineEnrollmentWithRetry } from "@zanvo/zoda/pairing/machinePairingApi";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { createStandaloneSignalRSyncUpdates } from "@zanvo/zoda/realtime/controlHub";
import {
  clearAccountData,
  loadAccountData,
  log,
  validateBootstrap,
  warnOfFailure,
} from "./accountData";
import { bootstrapAccountHost } from "./accountHost";
import { openAccountContentKey } from "./contentKeySealing";
import { bindShell, startReceiptSync, startStatusMachine, unbindShell } from "./desktopServices";
import { createProviderSignIn } from "./providerSignIn";
import type { AuthV3Runtime, AuthV3RuntimeOptions } from "./runtimeTypes";
import { createZodaWorkflowSessions } from "./workflowCreator/zodaWorkflowSessions";

/** The longest that a lock waits for an unresponsive server. */
const REVOCATION_LIMIT_MS = 2800;

/**
 * The bootstrap is validated before anything else is made, so one that does not fit this account
 * fails the call with nothing to undo. From the assignment of `host.ui` on, a failure goes through
 * `dispose`, because by then the host is registered and the content key is open in memory.
 */
export async function createAuthV3Runtime(options: AuthV3RuntimeOptions): Promise<AuthV3Runtime> {
  const { agent, material } = options;
  const { profileId, accountId, accountName, serverUrl, serverIdentity } = material;
  const bootstrap = validateBootstrap(options.bootstrap, accountId);
  // Two results are kept for three promises: `cryptoReady` is awaited for its completion alone, so
  // that the content key below is opened after it has settled.
  const [platform, isMainWindow] = await Promise.all([
    getZanvoNativePlatform(),
    zanvoNativeIsMainWindow(),
    cryptoReady(),
  ]);
  const contentKey = openAccountContentKey(material.accountContentKey);

  const authority = Object.freeze({ profileId, accountId, serverUrl });
  // Keep this one object for both binding and unbinding. `unbindShell` compares by reference, so
  // an equal copy would leave the shell bound.
  const account = { serverUrl, serverIdentity, accountId };
  const lifetime = new AbortController();
  const authorizedFetch: FetchFunction = (input, init) =>
    agent.authorizedFetchForAuthority(authority, input, init);
  const workflowSessions = createZodaWorkflowSessions({ ...account, authorizedFetch });
  const { host, dispose: unregisterHost } = bootstrapAccountHost(contentKey, {
    serverUrl,
    onLockProfile: options.onLock,
    fetchImpl: authorizedFetch,
    authenticatedFetchForIdentity: (identity, path, init) =>
      agent.authorizedFetchForIdentity(authority, identity, path, init),
    syncUpdates: createStandaloneSignalRSyncUpdates(),
  });

  // Calls that overlap share this promise, so a lock and a dispose at the same moment start one
  // revocation. It is reset after settling, and a later call revokes again.
  let revocation: Promise<void> | null = null;
  function revokeWorkflowCreatorActivations(): Promise<void> {
    revocation ??= settlesWithin(
      Promise.allSettled([unbindShell(account), workflowSessions.revokeAll()]),
      REVOCATION_LIMIT_MS,
    ).then(() => {
      revocation = null;
    });
    return revocation;
  }

  // The abort comes first, which ends the status machine, the receipt sync and a pending popup
  // sign-in before the data they belong to is cleared. The revocation is started but not awaited,
  // so this returns without waiting for the server.
  function dispose(): void {
    lifetime.abort();
    workflowSessions.dispose();
    void revokeWorkflowCreatorActivations();
    try {
      clearAccountData(host);
    } finally {
      // A store listener that throws must not leave the key in memory.
      unregisterHost();
      contentKey.dispose();
    }
  }

  try {
    host.ui = {
      ...host.ui,
      providerAuthorization: createProviderSignIn(platform, authorizedFetch, lifetime.signal),
      workflowSession: workflowSessions.service,
      accountSession: {
        accountId,
        accountName,
        serverUrl,
        ...(platform !== "browser" && {
          statusMachine: startStatusMachine(options, authority, lifetime.signal),
        }),
        openMenu: options.onOpenAccountMenu,
        lock: options.onLockAccount,
        signOut: options.onSignOutAccount,
      },
    };
    // A failed load ends the opening before enrollment or shell binding has begun. The `dispose`
    // that follows then leaves the shell's binding alone, since this account was not yet recorded
    // as bound.
    await loadAccountData(host, accountId, bootstrap);
    // Enrollment seals the content key, unasked, for whatever key the server names.
    if (isLoopbackServerUrl(serverUrl))
      enrollLocalMachine(host, lifetime.signal).catch(
        warnOfFailure("bundled local machine enrollment"),
      );
    // Receipts start after the shell is bound, and a failed binding fails the whole opening. Other
    // windows do neither.
    if (isMainWindow) {
      await bindShell(account);
      startReceiptSync(accountId, authorizedFetch, lifetime.signal);
    }
  } catch (error) {
    // The caller receives no runtime that it could dispose of, so the cleanup has to happen here.
    dispose();
    throw error;
  }
  return { host, serverUrl, accountId, authorizedFetch, revokeWorkflowCreatorActivations, dispose };
}

/**
 * Runs beside the opening without delaying it. A result other than "approved" is logged and
 * changes nothing further.
 */
async function enrollLocalMachine(
  host: StandaloneZanvoZodaHost,
  lifetime: AbortSignal,
): Promise<void> {
  const result = await ensureBundledLocalMachineEnrollmentWithRetry();
  log.info(`bundled local machine enrollment: ${result}`);
  if (result !== "approved") return;
  // In a browser there is no `statusMachine`, hence the optional chain. The refresh takes time in
  // which the account can close, so `lifetime` is checked before the machine list is touched.
  await host.ui?.accountSession?.statusMachine?.refresh();
  if (!lifetime.aborted) await host.machines.refreshMachines().catch(() => undefined);
}
