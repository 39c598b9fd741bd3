/** Builds the code host of a paired profile, with every request going through the tunnel. */
import {
  clearAccountData,
  loadAccountData,
  validateBootstrap,
} from "@zanvo/zoda/accountRuntime/accountData";
import { bootstrapAccountHost } from "@zanvo/zoda/accountRuntime/accountHost";
import { openAccountContentKey } from "@zanvo/zoda/accountRuntime/contentKeySealing";
import type { AuthV3Runtime } from "@zanvo/zoda/accountRuntime/runtimeTypes";
import { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import { nativeAccountProfileVault as vault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { openKeptTexts } from "@zanvo/zoda/drafts/keptTexts";
import { throwIfAborted } from "@zanvo/zoda/lib/abort";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { openMobileUiForProfile } from "@zanvo/zoda/mobileUi/mobileUiForProfile";
import { openRedialingTunnel } from "./redialingTunnel";

export type PairedAccount = Pick<AuthV3Runtime, "host" | "authorizedFetch">;

export interface PairedAccountOptions {
  readonly profile: UnlockedAccountProfile;
  /** Abort it to close the account, also after a failure: it releases the tunnel, the host and the key. */
  readonly signal: AbortSignal;
  readonly onOpenMenu: () => void;
  readonly onLock: () => void;
}

/** Resolves with null when the app is restarting into another mobile UI. */
export async function openPairedAccount(
  options: PairedAccountOptions,
): Promise<PairedAccount | null> {
  const { profile, signal, onOpenMenu, onLock } = options;
  const { profileId, accountId, accountName, serverUrl } = profile.header;
  const releaseOnClose = createReleaseStack(signal);

  // A UI that one computer served must not get the keys of another computer's account.
  const launch = await openMobileUiForProfile({ profile, vault, signal });
  if (launch === "reloading") return null;
  const machineId = profile.secrets.pairedWebRtc?.machineId;
  if (launch !== "current" || !machineId)
    throw new Error("This mobile UI opens only the accounts of the computer that it came from.");

  const agent = new NativeAccountSessionAgent(profile, vault);
  releaseOnClose(() => agent.dispose());
  const tunnel = await openRedialingTunnel({ profile, agent, machineId, signal });
  const bootstrap = validateBootstrap(await agent.bootstrap(), accountId);

  const contentKey = openAccountContentKey(profile.secrets.accountContentKey);
  releaseOnClose(contentKey.dispose);
  const authority = { profileId, accountId, serverUrl };
  const { host, dispose: unregisterHost } = bootstrapAccountHost(contentKey, {
    serverUrl,
    onLockProfile: onLock,
    p2pTunnel: tunnel,
    syncUpdates: tunnel.syncUpdates,
    authenticatedFetchForIdentity: (identity, path, init) =>
      tunnel.fetchForIdentity(authority, identity, path, init),
  });
  releaseOnClose(unregisterHost);
  releaseOnClose(() => clearAccountData(host));
  host.ui = {
    ...host.ui,
    accountSession: { accountId, accountName, serverUrl, openMenu: onOpenMenu, lock: onLock },
  };
  await loadAccountData(host, accountId, bootstrap);
  // The composers look for their texts as soon as they are on the screen.
  const { cacheEncryptionKey } = profile.secrets;
  releaseOnClose(await openKeptTexts({ profileId, accountId, cacheEncryptionKey }));
  return { host, authorizedFetch: tunnel.fetch };
}

/** Runs the added functions at the abort, the latest first. Adding one after the abort runs it and throws. */
function createReleaseStack(signal: AbortSignal): (release: () => void) => void {
  const releases: (() => void)[] = [];
  const releaseAll = (): void => {
    for (const release of releases.splice(0)) quietly(release);
  };
  signal.addEventListener("abort", releaseAll);
  return (release) => {
    releases.unshift(release);
    if (signal.aborted) releaseAll();
    throwIfAborted(signal);
  };
}
