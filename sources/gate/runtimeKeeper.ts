/** Turns a ready worker into an open account runtime, and makes sure that a stale opening never lands. */
import { classifyRuntimeInterruption } from "@zanvo/zoda/accountAgent/runtimeInterruption";
import type { WebAccountSessionAgent } from "@zanvo/zoda/accountAgent/webAccountSessionAgent";
import type {
  AccountSessionSnapshot,
  UnlockedAccountMaterial,
} from "@zanvo/zoda/accountAgent/workerProtocol";
import type {
  AuthV3Runtime,
  AuthV3RuntimeFactory,
  AuthV3RuntimeOptions,
} from "@zanvo/zoda/accountRuntime/runtimeTypes";
import { windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import { createSerialQueue } from "@zanvo/zoda/lib/concurrency";
import { createLog } from "@zanvo/zoda/lib/log";
import { isRecoverableBrowserSessionError } from "./browserSessionErrors";
import { rememberTabProfile } from "./gateMemory";
import type { GateStore } from "./gateStore";
import type { GateOptions, RuntimeLifecycleEvent } from "./gateTypes";
import { type ReadyToken, ReadyTransitionEpoch } from "./readyTransitionEpoch";

const log = createLog("Auth V3");

export type RuntimeCallbacks = Pick<
  AuthV3RuntimeOptions,
  "onLock" | "onOpenAccountMenu" | "onLockAccount" | "onSignOutAccount"
>;

const createDefaultRuntime: AuthV3RuntimeFactory = async (options) => {
  const client = await import("@zanvo/zoda/accountRuntime/createAuthV3Runtime");
  return client.createAuthV3Runtime(options);
};

/**
 * Runtimes share process-wide state such as the default host and the project lists. Building them one
 * at a time lets an overtaken runtime be disposed before the next one claims that state.
 */
const enqueueOpening = createSerialQueue();

export class RuntimeKeeper {
  private readonly epoch = new ReadyTransitionEpoch();
  private opening: { readonly token: ReadyToken; readonly opened: Promise<boolean> } | null = null;
  /** Set from the retirement of a runtime until the next one opens or the worker locks. */
  private retired: { readonly accountId: string | null } | null = null;

  constructor(
    private readonly agent: WebAccountSessionAgent,
    private readonly store: GateStore,
    private readonly options: () => GateOptions,
    private readonly callbacks: RuntimeCallbacks,
  ) {}

  get runtime(): AuthV3Runtime | null {
    return this.store.state.runtime;
  }

  /** Resolves to false when a lock or another account overtook the opening; that is not a failure. */
  async open(
    snapshot: AccountSessionSnapshot,
    material?: UnlockedAccountMaterial,
  ): Promise<boolean> {
    if (snapshot.state !== "ready" || !snapshot.bootstrap || !snapshot.accountId) {
      throw new Error("Account did not reach ready state.");
    }
    const token = this.epoch.begin(snapshot.accountId);
    if (this.opening && this.epoch.isCurrent(this.opening.token)) return this.opening.opened;

    const opened = enqueueOpening(() => this.buildAndInstall(token, snapshot, material))
      .catch((error: unknown) => {
        if (this.epoch.isCurrent(token)) throw error;
        return false;
      })
      .finally(() => {
        if (this.opening?.opened === opened) this.opening = null;
      });
    this.opening = { token, opened };
    return opened;
  }

  /** Makes the opening in progress, if any, dispose what it builds. */
  cancelOpening(): void {
    this.epoch.invalidate();
    this.opening = null;
  }

  drop(): void {
    const { runtime } = this;
    if (!runtime) return;
    this.store.accountClosed();
    runtime.dispose();
  }

  /**
   * The worker has locked, or is about to be given a new account. Returns false when no account was
   * open, retired or being opened.
   */
  closeForLock(): boolean {
    const hadAccount = Boolean(this.runtime ?? this.retired ?? this.opening);
    const accountId =
      this.runtime?.accountId ?? this.retired?.accountId ?? this.opening?.token.accountId;
    this.cancelOpening();
    this.retired = null;
    if (accountId) this.emit({ kind: "locked", accountId });
    this.drop();
    return hadAccount;
  }

  /** The worker is ready for this account, and no runtime of it is open. */
  closeForAccountChange(accountId: string): void {
    const previousAccountId = this.runtime?.accountId ?? this.retired?.accountId;
    if (previousAccountId && previousAccountId !== accountId) {
      this.emit({ kind: "account-changed", previousAccountId, accountId });
      this.retired = null;
    }
    this.drop();
  }

  /** Gives up the runtime, or its opening, while the worker is neither ready nor locked. */
  retireIfInterrupted(snapshot: AccountSessionSnapshot): void {
    const interruption = classifyRuntimeInterruption(snapshot);
    if (!interruption) return;
    if (this.runtime) {
      this.retire(this.runtime.accountId, snapshot.accountId);
    } else if (this.opening) {
      this.retired = { accountId: this.opening.token.accountId };
      this.cancelOpening();
    } else if (!this.retired || interruption === "loading") {
      return;
    }
    if (interruption === "loading") this.store.startWorking();
    else this.store.showFailure(snapshot.error || "The account session could not be restored.");
  }

  private retire(previousAccountId: string, accountId: string | null): void {
    this.cancelOpening();
    if (accountId && accountId !== previousAccountId) {
      this.retired = { accountId: null };
      this.emit({ kind: "account-changed", previousAccountId, accountId });
    } else {
      this.retired = { accountId: previousAccountId };
      this.emit({ kind: "interrupted", accountId: previousAccountId });
    }
    this.drop();
  }

  private async buildAndInstall(
    token: ReadyToken,
    snapshot: AccountSessionSnapshot,
    givenMaterial: UnlockedAccountMaterial | undefined,
  ): Promise<boolean> {
    const material = givenMaterial ?? (await this.agent.getRuntimeMaterial());
    if (!this.epoch.isCurrent(token)) return false;
    if (!material) throw new Error("Unlocked account material is unavailable.");
    if (material.accountId !== token.accountId) {
      throw new Error("Unlocked account material no longer matches the active account.");
    }
    this.store.editForm({ serverUrl: material.serverUrl });
    this.drop();

    const { runtime, profileId } = await this.buildWithOneRenewal(token, snapshot, material);
    if (!this.epoch.isCurrent(token)) {
      runtime.dispose();
      return false;
    }
    this.retired = null;
    windowDraftMemory.allow(runtime.accountId);
    rememberTabProfile(profileId);
    this.store.accountOpened(runtime);
    this.emit({ kind: "ready", accountId: runtime.accountId });
    return true;
  }

  private async buildWithOneRenewal(
    token: ReadyToken,
    snapshot: AccountSessionSnapshot,
    material: UnlockedAccountMaterial,
  ) {
    try {
      return await this.build(snapshot, material);
    } catch (error) {
      // Renewing for an overtaken opening would unlock an account that has just been locked.
      if (!isRecoverableBrowserSessionError(error) || !this.epoch.isCurrent(token)) throw error;
      const renewed = await this.agent.unlockAgain(material);
      if (renewed.state !== "ready" || !renewed.bootstrap) {
        throw new Error(renewed.error || "Browser session renewal did not complete.");
      }
      return this.build(renewed, material);
    }
  }

  private async build(snapshot: AccountSessionSnapshot, material: UnlockedAccountMaterial) {
    const { profileId, accountId, serverUrl, bootstrap } = snapshot;
    const { runtimeFactory = createDefaultRuntime } = this.options();
    const runtime = await runtimeFactory({
      agent: this.agent,
      material,
      bootstrap,
      bootstrapAuthority: {
        profileId: profileId ?? "",
        accountId: accountId ?? "",
        serverUrl: serverUrl ?? "",
      },
      ...this.callbacks,
    });
    if (!runtime) throw new Error("Account runtime could not be created.");
    return { runtime, profileId };
  }

  private emit(event: RuntimeLifecycleEvent): void {
    try {
      this.options().onRuntimeLifecycleChange?.(event);
    } catch (error) {
      log.warn("Runtime lifecycle callback failed.", error);
    }
  }
}
