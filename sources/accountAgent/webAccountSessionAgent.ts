import type { AccountSessionAgent } from "@zanvo/zoda/authV3/session/accountSessionAgentTypes";
import { delay } from "@zanvo/zoda/lib/abort";
import { quietly } from "@zanvo/zoda/lib/quietly";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import type { RequestTarget } from "./authenticatedRequest";
import { fetchWithWorkerAuthorization, type RequestAuthorizer } from "./authorizedFetch";
import { countDeliberateLock, readDeliberateLockCount } from "./lockCounter";
import { AccountSessionTracker, isSameServerUrl, snapshotKeepsAccount } from "./requestAuthority";
import { WorkerClient } from "./workerClient";
import { type AccountWorkerPort, openAccountWorkerPort, toWorkerPort } from "./workerPort";
import {
  type AccountAuthority,
  type AccountLockReason,
  type AccountSessionSnapshot,
  emptySnapshot,
  isLockState,
  isRenewalState,
  type PreparedBrowserSession,
  parseAuthorizationHeaders,
  parsePreparedSession,
  parseRuntimeMaterial,
  parseSnapshot,
  type UnlockedAccountMaterial,
} from "./workerProtocol";

const READY_WAIT_MS = 60_000;
const READY_POLL_MS = 250;
const LOCKED_DURING_RENEWAL = "The account locked during browser-session renewal.";

/** What reopens the account in a new worker. It is valid only while no window has asked for a lock. */
interface KeptAccount {
  readonly material: UnlockedAccountMaterial;
  readonly deliberateLocks: number;
}

/** A window's client of the account session worker, which holds the open account's keys and session. */
export class WebAccountSessionAgent implements AccountSessionAgent {
  private readonly session = new AccountSessionTracker(() => this.renewal ?? undefined);
  private readonly worker: WorkerClient;
  private readonly authorizer: RequestAuthorizer;
  private renewal: Promise<void> | null = null;
  /** Locks that this window has begun. */
  private lockCount = 0;
  /** Lock states that it has seen, whichever window caused them. */
  private observedLocks = 0;
  /** Lets the account survive the loss of its worker. Dropped as soon as a lock begins. */
  private keptAccount: KeptAccount | null = null;

  /** Connects at once. `portFactory` supplies the port in place of a real worker. */
  constructor(
    portFactory: (
      workerInstance: number,
    ) => AccountWorkerPort | MessagePort = openAccountWorkerPort,
  ) {
    this.worker = new WorkerClient({
      openPort: (workerInstance) => toWorkerPort(portFactory(workerInstance)),
      onSnapshot: (snapshot) => this.publish(snapshot),
      onLockFromAnotherWindow: () => quietly(() => this.lockFromAnotherWindow()),
      // The new worker may hold no account, and it reports only changes.
      onFollowedReplacement: () => quietly(() => this.initialize()),
      hasOpenAccount: () => this.keptAccount !== null,
      reopenAccount: () => this.reopenAccount(),
    });
    this.authorizer = {
      session: this.session,
      settledSnapshot: () => this.settledSnapshot(),
      renewSession: () => this.recoverBrowserSession(),
      authorize: async (payload) =>
        parseAuthorizationHeaders(
          await this.worker.query({ command: "authorize-request", payload }),
        ),
    };
    this.worker.connect();
  }

  getSnapshot(): AccountSessionSnapshot {
    return this.session.getSnapshot();
  }

  subscribe(listener: (snapshot: AccountSessionSnapshot) => void): () => void {
    return this.session.subscribe(listener);
  }

  reconnect(options?: { readonly freshWorker?: boolean }): void {
    this.reviveIfDisposed();
    this.worker.connect(options);
  }

  replaceWorker(): void {
    this.reviveIfDisposed();
    this.worker.replaceWorker();
  }

  ensureConnected(): void {
    if (!this.worker.isConnected) this.reconnect();
  }

  dispose(): void {
    this.keptAccount = null;
    this.session.dispose();
    this.worker.disconnect();
  }

  /** Asks the worker for its snapshot and publishes it. */
  async initialize(): Promise<AccountSessionSnapshot> {
    const snapshot = parseSnapshot(await this.worker.query({ command: "status" }));
    this.publish(snapshot);
    return snapshot;
  }

  /** Polls while the worker is still opening an account. Returns the last snapshot, whatever its state. */
  async waitForReadyAccount(): Promise<AccountSessionSnapshot> {
    let snapshot = await this.initialize();
    const deadline = Date.now() + READY_WAIT_MS;
    while (isOpening(snapshot) && Date.now() < deadline) {
      await delay(READY_POLL_MS);
      snapshot = this.getSnapshot();
      if (snapshot.state !== "ready") snapshot = await this.initialize();
    }
    return snapshot;
  }

  async prepareSession(payload: UnlockedAccountMaterial): Promise<PreparedBrowserSession> {
    return parsePreparedSession(
      await this.worker.transition({ command: "prepare-session", payload }),
    );
  }

  async abortPreparedSession(): Promise<void> {
    await this.worker.transition({ command: "abort-prepared-session" });
  }

  unlock(material: UnlockedAccountMaterial): Promise<AccountSessionSnapshot> {
    return this.openAccount("unlock", material);
  }

  /** Unlocks the account that is open. A lock that reaches the worker just before is not undone. */
  async unlockAgain(material: UnlockedAccountMaterial): Promise<AccountSessionSnapshot> {
    const { observedLocks } = this;
    const snapshot = await this.unlock(material);
    if (observedLocks === this.observedLocks) return snapshot;
    await this.lock("other-window");
    throw new Error(LOCKED_DURING_RENEWAL);
  }

  adoptCreatedAccount(material: UnlockedAccountMaterial): Promise<AccountSessionSnapshot> {
    return this.openAccount("adopt-created-account", material);
  }

  async getRuntimeMaterial(): Promise<UnlockedAccountMaterial | null> {
    const keep = this.prepareToKeepAccount();
    const material = parseRuntimeMaterial(await this.worker.query({ command: "runtime-material" }));
    if (material) keep(material);
    return material;
  }

  /** The snapshot changes only when the worker reports the lock. */
  async lock(reason: AccountLockReason = "locked"): Promise<void> {
    this.lockCount += 1;
    this.keptAccount = null;
    if (reason === "manual" || reason === "account-transition") {
      countDeliberateLock();
      this.worker.announceLock();
    }
    await this.worker.transition({ command: "lock", payload: { reason } });
  }

  async lockFromAnotherWindow(): Promise<void> {
    this.publish(emptySnapshot("locking"));
    try {
      await this.lock("other-window");
    } catch {
      // Reconnecting stops the dedicated worker, which closes the account as well.
      if (this.worker.isConnected) this.reconnect();
    }
  }

  /** Signs the open account in again. Concurrent callers share one renewal. */
  recoverBrowserSession(): Promise<void> {
    this.renewal ??= this.renewBrowserSession().finally(() => {
      this.renewal = null;
    });
    return this.renewal;
  }

  /** A request for whichever account is open. */
  authorizedFetch(target: RequestTarget, init: RequestInit = {}): Promise<Response> {
    return fetchWithWorkerAuthorization(this.authorizer, null, target, init);
  }

  /** A request that is sent, and whose response is returned, only while this account stays open. */
  authorizedFetchForAuthority(
    authority: AccountAuthority,
    target: RequestTarget,
    init: RequestInit = {},
  ): Promise<Response> {
    return fetchWithWorkerAuthorization(this.authorizer, authority, target, init);
  }

  async authorizedFetchForIdentity(
    authority: AccountAuthority,
    identity: RequestIdentity,
    path: string,
    init: RequestInit = {},
  ): Promise<Response> {
    const isSameAccount =
      identity.accountId === authority.accountId &&
      isSameServerUrl(identity.serverUrl, authority.serverUrl);
    if (!isSameAccount || !path.startsWith("/") || path.startsWith("//")) {
      throw new Error(
        "The identity-bound request does not match the captured authenticated profile.",
      );
    }
    return this.authorizedFetchForAuthority(authority, path, init);
  }

  private reviveIfDisposed(): void {
    if (!this.worker.isConnected) this.session.revive();
  }

  private publish(snapshot: AccountSessionSnapshot): void {
    if (this.keptAccount && !snapshotKeepsAccount(snapshot, this.keptAccount.material)) {
      this.keptAccount = null;
    }
    if (isLockState(snapshot.state)) this.observedLocks += 1;
    this.session.publish(snapshot);
  }

  private async settledSnapshot(): Promise<AccountSessionSnapshot> {
    if (this.renewal) await this.renewal;
    const snapshot = this.getSnapshot();
    return snapshot.state === "ready" ? snapshot : this.waitForReadyAccount();
  }

  private async openAccount(
    command: "unlock" | "adopt-created-account",
    payload: UnlockedAccountMaterial,
  ): Promise<AccountSessionSnapshot> {
    const keep = this.prepareToKeepAccount();
    const snapshot = parseSnapshot(await this.worker.transition({ command, payload }));
    keep(payload);
    return snapshot;
  }

  /** Called before a request, so that a lock which begins during it still counts. */
  private prepareToKeepAccount(): (material: UnlockedAccountMaterial) => void {
    const { lockCount } = this;
    const deliberateLocks = readDeliberateLockCount();
    return (material) => {
      if (lockCount === this.lockCount && snapshotKeepsAccount(this.getSnapshot(), material)) {
        this.keptAccount = { material, deliberateLocks };
      }
    };
  }

  private async renewBrowserSession(): Promise<void> {
    const { lockCount } = this;
    const material = await this.getRuntimeMaterial();
    if (lockCount !== this.lockCount) {
      throw new Error(LOCKED_DURING_RENEWAL);
    }
    if (!material) {
      throw new Error("Unlocked account material is unavailable for browser-session renewal.");
    }
    try {
      await this.signInAgain(material);
    } catch (error) {
      // The worker drops an account that the server refuses, so every later request would fail as well.
      if (this.getSnapshot().state === "error") quietly(() => this.lock("unlock-failed"));
      throw error;
    }
  }

  private async reopenAccount(): Promise<void> {
    if (!this.keptAccount) return;
    const { material, deliberateLocks } = this.keptAccount;
    if (deliberateLocks !== readDeliberateLockCount()) return this.lockFromAnotherWindow();
    try {
      await this.signInAgain(material);
    } catch (error) {
      // The new worker holds no account. Locking it takes every window back to the gate.
      quietly(() => this.lock("unlock-failed"));
      throw error;
    }
  }

  private async signInAgain(material: UnlockedAccountMaterial): Promise<void> {
    const { state, accountId, error } = await this.unlockAgain(material);
    if (state !== "ready" || accountId !== material.accountId) {
      throw new Error(error || "Browser session renewal did not reach ready state.");
    }
  }
}

function isOpening({ state }: AccountSessionSnapshot): boolean {
  return state === "booting" || isRenewalState(state);
}
