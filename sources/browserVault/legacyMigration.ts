import { createLog } from "@zanvo/zoda/lib/log";
import type { AuthV3ProfileVault } from "./perBrowser/authV3ProfileVault";
import type { BrowserProfileHeader, LegacyDeviceProfileExport } from "./profileTypes";
import type { SharedDeviceBrowserVault } from "./sharedDevice/sharedDeviceBrowserVault";
import { isEligibleForMigration } from "./sharedDevice/vaultEntries";

const log = createLog("auth-v3");

/**
 * Copies this browser's device-protected profiles of a server into its shared vault while that is still
 * empty. A mark keeps removed profiles from coming back. Returns the number of profiles copied.
 */
export async function migrateLegacyDeviceProfilesToSharedVault(
  shared: SharedDeviceBrowserVault,
  legacy: AuthV3ProfileVault,
  serverIdentity: string,
): Promise<number> {
  if (await legacy.hasCompletedSharedDeviceVaultMigration(serverIdentity)) return 0;
  if ((await shared.listProfiles()).length > 0) {
    await legacy.markSharedDeviceVaultMigrationCompleted(serverIdentity);
    return 0;
  }

  // An export makes its profile the active one, so the active id is read first.
  const [profiles, activeProfileId] = await Promise.all([
    legacy.listProfiles(),
    legacy.getActiveProfileId(),
  ]);
  const movable: LegacyDeviceProfileExport[] = [];
  for (const profile of profiles) {
    if (profile.protection !== "device" || profile.serverIdentity !== serverIdentity) continue;
    const exported = await tryExport(legacy, profile);
    if (exported && isEligibleForMigration(exported, serverIdentity)) movable.push(exported);
  }
  if (movable.length === 0) return 0;

  const moved = await shared.importLegacyDeviceProfiles(movable, activeProfileId, serverIdentity);
  if (moved > 0) await legacy.markSharedDeviceVaultMigrationCompleted(serverIdentity);
  return moved;
}

/** A profile that does not open stays where it is and must not keep the other accounts closed. */
async function tryExport(
  legacy: AuthV3ProfileVault,
  profile: BrowserProfileHeader,
): Promise<LegacyDeviceProfileExport | null> {
  try {
    // A hopeless unlock would use up one of the profile's attempts at every start.
    if (!(await legacy.canUnlock(profile))) return null;
    const exported = await legacy.exportDeviceProfileForSharedVault(profile.profileId);
    return exported?.header.accountId === profile.accountId ? exported : null;
  } catch (error) {
    log.warn("A saved profile could not be moved to the shared device vault.", error);
    return null;
  }
}
