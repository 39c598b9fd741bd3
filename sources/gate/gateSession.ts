/** What the gate's flows share for the lifetime of one profile vault. */
import type { WebAccountSessionAgent } from "@zanvo/zoda/accountAgent/webAccountSessionAgent";
import type {
  AccountLockReason,
  AccountSessionSnapshot,
  UnlockedAccountMaterial,
} from "@zanvo/zoda/accountAgent/workerProtocol";
import { discoverAuthV3Capabilities } from "@zanvo/zoda/authV3/account/capabilityDiscovery";
import type { BrowserProfileHeader } from "@zanvo/zoda/browserVault/profileTypes";
import { forgetOnboardingComplete, rememberTabProfile } from "./gateMemory";
import type { GateStore } from "./gateStore";
import type { AuthGateIntent, GateOptions, GateVault } from "./gateTypes";
import {
  profileMatchesServer,
  type ServerProfileSelection,
  selectServerProfiles,
  snapshotMatchesProfile,
} from "./initialProfileRoute";
import {
  inspectProfilesForRotatedServerIdentity,
  PROFILE_PRUNE_DISCOVER_TIMEOUT_MS,
} from "./profileIdentityInspection";
import { type RuntimeCallbacks, RuntimeKeeper } from "./runtimeKeeper";

const DELIBERATE_LOCKS: readonly AccountLockReason[] = [
  "manual",
  "account-transition",
  "account-follow",
];

export class GateSession {
  readonly runtimes: RuntimeKeeper;
  /** While set, a "ready" from the worker does not open the account in this window. */
  hold = true;
  /** Published snapshots are ignored until the boot has chosen a view. */
  bootSettled = false;
  /** Set when the gate has unmounted or changed its vault. Flows check it after each wait. */
  cancelled = false;
  pendingIntent: AuthGateIntent | null = null;
  /** A lock that the person asked for and the worker has not confirmed. */
  failedLock: AccountLockReason | null = null;
  /** The last unlock failed because the server did not answer. */
  missedServer = false;
  /** Set while the worker unlocks. Makes it start again instead of waiting for an answer. */
  interruptUnlock: (() => void) | null = null;
  /** The identity of this page's server, asked for only when a profile has another address. */
  private serverIdentity: string | null = null;
  /** Profiles whose keys the server refused. Connecting the account again may replace them. */
  readonly orphanedProfileIds = new Set<string>();

  constructor(
    readonly agent: WebAccountSessionAgent,
    readonly vault: GateVault,
    readonly store: GateStore,
    readonly expectedServerUrl: string,
    readonly options: () => GateOptions,
    callbacks: RuntimeCallbacks,
  ) {
    this.runtimes = new RuntimeKeeper(agent, store, options, callbacks);
  }

  cancel(): void {
    this.cancelled = true;
    this.runtimes.cancelOpening();
    this.runtimes.drop();
  }

  /** Throws when profiles are stored and their server cannot be reached. */
  async refreshProfiles(): Promise<void> {
    const profiles = await this.vault.listProfiles();
    const { expectedServerUrl } = this;
    // Listed before the server is asked, so that "Return to accounts" finds them while it is away.
    this.list(profiles);
    await inspectProfilesForRotatedServerIdentity(profiles, discover, { expectedServerUrl });
    const isAtPage = (profile: BrowserProfileHeader) =>
      profileMatchesServer(profile, expectedServerUrl);
    if (this.serverIdentity !== null || profiles.every(isAtPage)) return;
    this.serverIdentity = (await discover(expectedServerUrl)).serverIdentity;
    this.list(profiles);
  }

  /** A profile stored under another address of this page's server would never open there. */
  private list(profiles: readonly BrowserProfileHeader[]): void {
    if (this.cancelled) return;
    const serverUrl = this.expectedServerUrl;
    this.store.setProfiles(
      profiles.map((profile) =>
        profile.serverIdentity === this.serverIdentity && !profileMatchesServer(profile, serverUrl)
          ? { ...profile, serverUrl }
          : profile,
      ),
    );
  }

  serverProfiles(activeProfileId?: string | null): ServerProfileSelection<BrowserProfileHeader> {
    return selectServerProfiles(this.store.state.profiles, this.expectedServerUrl, activeProfileId);
  }

  /** Only among the profiles of the configured server. */
  findProfile(profileId: string | null): BrowserProfileHeader | undefined {
    return this.serverProfiles().currentProfiles.find((each) => each.profileId === profileId);
  }

  /** The profile of the configured server that the worker has ready. */
  profileOf(snapshot: AccountSessionSnapshot): BrowserProfileHeader | undefined {
    return this.serverProfiles().currentProfiles.find((profile) =>
      snapshotMatchesProfile(snapshot, profile),
    );
  }

  /** The chooser, or the welcome page when nothing is stored. */
  accountsView(): "chooser" | "no-profiles" {
    return this.serverProfiles().route === "no-profiles" ? "no-profiles" : "chooser";
  }

  showAccounts(): void {
    this.store.select(this.serverProfiles().active);
    this.store.show(this.accountsView());
  }

  showLocked(profile: BrowserProfileHeader): void {
    this.hold = true;
    this.store.select(profile);
    this.store.show("locked");
  }

  showFailure(failure: unknown): void {
    if (!this.cancelled) this.store.showFailure(failure);
  }

  /** Resolves to false when the opening was overtaken. */
  async openReadyRuntime(
    snapshot: AccountSessionSnapshot,
    material?: UnlockedAccountMaterial,
  ): Promise<boolean> {
    if (this.cancelled) return false;
    if (snapshot.state === "ready") {
      this.hold = false;
      this.failedLock = null;
    }
    return this.runtimes.open(snapshot, material);
  }

  lockAccountSession(reason: AccountLockReason): Promise<void> {
    this.hold = true;
    const isDeliberate = DELIBERATE_LOCKS.includes(reason);
    if (isDeliberate) rememberTabProfile(null);
    if (isDeliberate || reason === "stale-profile-prune") forgetOnboardingComplete();
    return lockWithWorkflowCreatorRevocation(
      async () => this.runtimes.runtime?.revokeWorkflowCreatorActivations(),
      () => this.agent.lock(reason),
    );
  }

  /** Cleans up after another failure, which is the one worth reporting. */
  async lockQuietly(reason: AccountLockReason): Promise<void> {
    await this.lockAccountSession(reason).catch(() => undefined);
  }
}

/** With a limit of its own, because a request that is never answered would hold its connection. */
function discover(serverUrl: string) {
  const options = { timeoutMs: PROFILE_PRUNE_DISCOVER_TIMEOUT_MS };
  return discoverAuthV3Capabilities(serverUrl, undefined, undefined, options);
}

/** Revokes while the account can still sign requests, then locks whatever came of that. */
export async function lockWithWorkflowCreatorRevocation(
  revoke: () => Promise<void>,
  lock: () => Promise<void>,
): Promise<void> {
  try {
    await revoke();
  } finally {
    await lock();
  }
}
