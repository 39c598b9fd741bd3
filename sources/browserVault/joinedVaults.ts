/*
 * Presents the server's shared vault and this browser's own vault as one. Opening it first tries
 * to move the browser's device-protected profiles across, then builds the joined vault whether or
 * not that worked. From then on the lists are merged by account, with the shared entry taking
 * precedence, and calls that name a profile go to the vault that holds its id. The own vault's
 * migration mark decides whether its device-protected profiles still appear.
 */
import { createLog } from "@zanvo/zoda/lib/log";
import { migrateLegacyDeviceProfilesToSharedVault } from "./legacyMigration";
import type { AuthV3ProfileVault } from "./perBrowser/authV3ProfileVault";
import { findAccount, newestFirst, PROFILE_ALREADY_SAVED } from "./profileRules";
import type {
  AccountKey,
  BrowserProfileHeader,
  BrowserProfileVault,
  NewBrowserProfile,
  UnlockedBrowserProfile,
} from "./profileTypes";
import { SharedDeviceBrowserVault } from "./sharedDevice/sharedDeviceBrowserVault";

const log = createLog("auth-v3");

/**
 * The shared vault of this device, and beside it the profiles that only this browser can open: those with
 * a PIN or a passkey from before the server kept profiles, and any that could not be moved.
 */
export class JoinedProfileVault extends SharedDeviceBrowserVault {
  /**
   * The id of the profile used last before the move. It stays null on later starts, or when that
   * account is no longer listed.
   */
  openFirst: string | null = null;

  private constructor(
    serverUrl: string,
    private readonly own: AuthV3ProfileVault,
    private readonly serverIdentity: string,
  ) {
    super(serverUrl);
  }

  /** Moves what it can of this browser's own profiles into the shared vault. */
  static async open(
    serverUrl: string,
    own: AuthV3ProfileVault,
    serverIdentity: string,
  ): Promise<JoinedProfileVault> {
    // Both reads must come before the migration, which may set the mark and whose exports change
    // the active profile.
    const isFirstStart = !(await own.hasCompletedSharedDeviceVaultMigration(serverIdentity));
    const lastOpened = isFirstStart ? await lastOpenedProfile(own, serverIdentity) : undefined;
    const shared = new SharedDeviceBrowserVault(serverUrl);
    try {
      await migrateLegacyDeviceProfilesToSharedVault(shared, own, serverIdentity);
    } catch (error) {
      // Continuing is possible because the mark is not set, so `listProfiles` still shows the
      // profiles that stayed behind.
      log.warn("This browser's profiles stay in its own vault until the next start.", error);
    }
    const vault = new JoinedProfileVault(serverUrl, own, serverIdentity);
    if (lastOpened) {
      // Matched by account, because a moved profile has another id in the shared vault.
      vault.openFirst = findAccount(await vault.listProfiles(), lastOpened)?.profileId ?? null;
    }
    return vault;
  }

  override async listProfiles(): Promise<BrowserProfileHeader[]> {
    const shared = await super.listProfiles();
    const [own, hasMoved] = await Promise.all([
      this.own.listProfiles(),
      this.own.hasCompletedSharedDeviceVaultMigration(this.serverIdentity),
    ]);
    // Adds an own profile only if it belongs to this server and its account is not shared already.
    // After the move, device-protected ones are left out too, or an account removed from the
    // shared vault would reappear through its old copy.
    const beside = own.filter(
      (profile) =>
        profile.serverIdentity === this.serverIdentity &&
        !(hasMoved && profile.protection === "device") &&
        !findAccount(shared, profile),
    );
    return newestFirst([...shared, ...beside]);
  }

  override async createProfile(profile: NewBrowserProfile): Promise<UnlockedBrowserProfile> {
    // Checks the joined list, since the shared vault knows nothing of an account that exists only
    // in this browser.
    if (findAccount(await this.listProfiles(), profile)) throw new Error(PROFILE_ALREADY_SAVED);
    return super.createProfile(profile);
  }

  /**
   * An account can be in both vaults. The joined list then yields the shared entry, so the shared
   * vault answers.
   */
  override async canUnlock(account: AccountKey): Promise<boolean> {
    const profile = findAccount(await this.listProfiles(), account);
    return profile && (await this.isOwn(profile.profileId))
      ? this.own.canUnlock(account)
      : super.canUnlock(account);
  }

  override async unlock(profileId: string, pin?: string | null): Promise<UnlockedBrowserProfile> {
    return (await this.isOwn(profileId))
      ? this.own.unlock(profileId, pin)
      : super.unlock(profileId, pin);
  }

  override async selectProfile(profileId: string): Promise<void> {
    return (await this.isOwn(profileId))
      ? this.own.selectProfile(profileId)
      : super.selectProfile(profileId);
  }

  override async confirmRecovery(profileId: string, recoveryKey: string): Promise<void> {
    return (await this.isOwn(profileId))
      ? this.own.confirmRecovery(profileId, recoveryKey)
      : super.confirmRecovery(profileId, recoveryKey);
  }

  /** Also removes the copy from which a shared profile was made, which would otherwise keep its keys. */
  override async removeProfile(profileId: string): Promise<void> {
    const removed = (await this.listProfiles()).find((each) => each.profileId === profileId);
    const copy = removed && findAccount(await this.own.listProfiles(), removed);
    // The copy goes first. If the second removal fails, the shared profile is still listed and can
    // be removed again.
    if (copy) await this.own.removeProfile(copy.profileId);
    // Equal ids mean that the profile existed only in this browser. For a shared "v3:server:ada"
    // with the copy "server::ada" the ids differ, so both are removed.
    if (copy?.profileId !== profileId) await super.removeProfile(profileId);
  }

  private async isOwn(profileId: string): Promise<boolean> {
    return (await this.own.listProfiles()).some((profile) => profile.profileId === profileId);
  }
}

async function lastOpenedProfile(
  own: BrowserProfileVault,
  serverIdentity: string,
): Promise<BrowserProfileHeader | undefined> {
  const activeProfileId = await own.getActiveProfileId();
  const profiles = (await own.listProfiles()).filter(
    (profile) => profile.serverIdentity === serverIdentity,
  );
  // The active profile may belong to another server, in which case the first one listed for this
  // server is taken.
  return profiles.find(({ profileId }) => profileId === activeProfileId) ?? profiles[0];
}
