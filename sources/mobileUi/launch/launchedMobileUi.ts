import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import {
  type AccountProfileVault,
  nativeAccountProfileVault,
} from "@zanvo/zoda/authV3/vault/profileVault";
import { assertCurrentPairedMobileUiSource } from "../paired/pairedBackendUpdate";
import { isCurrentVerifiedPublishedMobileUiLaunch } from "../published/publishedUpdate";
import { readPendingMobileUiLaunch } from "./pendingMobileUiLaunch";

/** What a downloaded UI running in a web page needs to know about its launch. */
export interface LaunchedMobileUiFacts {
  /** The account's name; null for the demo. */
  readonly account: string | null;
  /** Whether this phone accepted the UI, from the feed or from the account's own computer. */
  readonly isAccepted: boolean;
}

export async function describeLaunchedMobileUi(
  vault: AccountProfileVault = nativeAccountProfileVault,
): Promise<LaunchedMobileUiFacts> {
  const profile = await profileToOpen(vault);
  const isAccepted =
    (await isCurrentVerifiedPublishedMobileUiLaunch()) ||
    (profile !== null && (await isFromComputerOf(profile.serverId)));
  return { account: profile?.accountName ?? null, isAccepted };
}

/**
 * The profile marked for reopening; otherwise the last active one, unless this is a demo launch.
 */
async function profileToOpen(vault: AccountProfileVault): Promise<AccountProfileHeader | null> {
  const reopened = await vault.takeProfileToReopen();
  if (reopened || (await readPendingMobileUiLaunch()) === "demo") return reopened;
  const activeId = await vault.getActiveProfileId();
  const profiles = await vault.listProfiles();
  return profiles.find(({ profileId }) => profileId === activeId) ?? null;
}

async function isFromComputerOf(serverIdentity: string): Promise<boolean> {
  try {
    await assertCurrentPairedMobileUiSource(serverIdentity);
    return true;
  } catch {
    return false;
  }
}
