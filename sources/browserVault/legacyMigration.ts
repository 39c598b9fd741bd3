import { createLog } from "@zanvo/zoda/lib/log";
import type { AuthV3ProfileVault } from "./perBrowser/authV3ProfileVault";
import { ProfileDecryptionError } from "./profileEncryption";
import { findAccount } from "./profileRules";
import type { LegacyDeviceProfileExport } from "./profileTypes";
import type { SharedDeviceBrowserVault } from "./sharedDevice/sharedDeviceBrowserVault";
import { isEligibleForMigration } from "./sharedDevice/vaultEntries";

const log = createLog("auth-v3");

/**
 * Copies this browser's device-protected profiles of a server into its shared vault, except for accounts
 * that it already has. Once each of them is there, a mark keeps those that are removed later from coming
 * back. Returns the number of profiles copied.
 */
export async function migrateLegacyDeviceProfilesToSharedVault(
  shared: SharedDeviceBrowserVault,
  legacy: AuthV3ProfileVault,
  serverIdentity: string,
): Promise<number> {
  if (await legacy.hasCompletedSharedDeviceVaultMigration(serverIdentity)) return 0;
  // An export makes its profile the active one, so the active id is read first.
  const [profiles, activeProfileId, sharedProfiles] = await Promise.all([
    legacy.listProfiles(),
    legacy.getActiveProfileId(),
    shared.listProfiles(),
  ]);
  const movable: LegacyDeviceProfileExport[] = [];
  let leavesNone = true;
  for (const profile of profiles) {
    if (profile.protection !== "device" || profile.serverIdentity !== serverIdentity) continue;
    // A hopeless unlock would use up one of the profile's attempts at every start.
    if (findAccount(sharedProfiles, profile) || !(await legacy.canUnlock(profile))) continue;
    try {
      const exported = await legacy.exportDeviceProfileForSharedVault(profile.profileId);
      if (exported && isEligibleForMigration(exported, serverIdentity)) movable.push(exported);
      else leavesNone = false;
    } catch (error) {
      log.warn("A saved profile could not be moved to the shared device vault.", error);
      // Damaged data will not open at the next start either.
      if (!(error instanceof ProfileDecryptionError)) leavesNone = false;
    }
  }
  const moved = await shared.importLegacyDeviceProfiles(movable, activeProfileId, serverIdentity);
  const stored = await shared.listProfiles();
  if (leavesNone && movable.every(({ header }) => findAccount(stored, header))) {
    await legacy.markSharedDeviceVaultMigrationCompleted(serverIdentity);
  }
  return moved;
}
