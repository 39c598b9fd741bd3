import { runWithDesktopCellStartupRetry } from "@zanvo/zoda/accountAgent/startupRetries";
import { WebAccountSessionAgent } from "@zanvo/zoda/accountAgent/webAccountSessionAgent";
import { resendVaultRequests } from "@zanvo/zoda/browserVault/sharedDevice/vaultRequests";
import { createStore } from "@zanvo/zoda/lib/store";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";
import { handlePublishedSnapshot, lockOpenAccount, transitionAccount } from "./accountTransitions";
import { isServerUnreachedError } from "./authGateFailure";
import { bootGate, restartGate, retryGate } from "./gateBoot";
import { rememberTabProfile } from "./gateMemory";
import { GateSession } from "./gateSession";
import { GateStore } from "./gateStore";
import type { GateOptions, GateVault, ProfileVaultFactory } from "./gateTypes";
import { unlockProfile } from "./profileUnlock";

interface GateRun {
  readonly vaultFactory: ProfileVaultFactory;
  unsubscribe?: () => void;
}

/** Owns the gate's agent and vault from mount to unmount, outside React. */
export class GateController {
  readonly store: GateStore;
  /** Null until the vault exists. */
  readonly session = createStore<GateSession | null>(null);
  private agent: WebAccountSessionAgent | null = null;
  private agentDisposal: ReturnType<typeof setTimeout> | undefined;
  private run: GateRun | null = null;

  constructor(
    readonly expectedServerUrl: string,
    private readonly options: () => GateOptions,
    private readonly createAgent = () => new WebAccountSessionAgent(),
  ) {
    this.store = new GateStore(expectedServerUrl);
  }

  /** Makes the vault and boots. Resolves once the gate has reached its first view; never rejects. */
  async start(vaultFactory: ProfileVaultFactory): Promise<void> {
    clearTimeout(this.agentDisposal);
    const run: GateRun = { vaultFactory };
    this.run = run;
    this.store.navigate("booting");
    try {
      this.agent ??= this.createAgent();
      this.agent.ensureConnected();
      const vault = await runWithDesktopCellStartupRetry(
        () => vaultFactory(this.expectedServerUrl),
        { enabled: hasDesktopShell(), isRetryable: () => this.run === run },
      );
      if (this.run !== run) return;
      if (vault.openFirst) rememberTabProfile(vault.openFirst);
      const session = this.createSession(this.agent, vault);
      run.unsubscribe = this.agent.subscribe((next) => handlePublishedSnapshot(session, next));
      this.session.set(session);
      await bootGate(session);
    } catch (error) {
      if (this.run === run) this.store.showFailure(error);
    }
  }

  stop(): void {
    this.run?.unsubscribe?.();
    this.run = null;
    this.session.getSnapshot()?.cancel();
    this.session.set(null);
    // A remount in the same tick keeps the agent, and with it a dedicated worker's open account.
    this.agentDisposal = setTimeout(() => this.agent?.dispose(), 0);
  }

  /** Makes the vault anew when that is what failed. */
  async retry(): Promise<void> {
    const session = this.session.getSnapshot();
    if (session) await retryGate(session);
    else if (this.run) await this.start(this.run.vaultFactory);
  }

  /**
   * Begins anew what failed or still waits because the server did not answer. `hasReturned` is true after
   * an outage, whose requests may never be answered.
   */
  async serverAnswered(hasReturned: boolean): Promise<void> {
    const session = this.session.getSnapshot();
    if (hasReturned) {
      resendVaultRequests();
      session?.interruptUnlock?.();
    }
    const { view, error, selected } = this.store.state;
    if (view === "failure") {
      if (session && isServerUnreachedError(error)) await restartGate(session);
      else if (!session && (hasReturned || isServerUnreachedError(error))) await this.retry();
    } else if (view === "locked" && session?.missedServer && error && selected) {
      this.store.navigate("locked");
      if (selected.protection === "device") await unlockProfile(session, selected);
    }
  }

  private createSession(agent: WebAccountSessionAgent, vault: GateVault): GateSession {
    const { store, expectedServerUrl, options } = this;
    const session: GateSession = new GateSession(agent, vault, store, expectedServerUrl, options, {
      onOpenAccountMenu: () => store.setMenu("open"),
      onSignOutAccount: () => store.setMenu("confirming-sign-out"),
      onLockAccount: () => void lockOpenAccount(session),
      async onLock() {
        if (session.runtimes.runtime) await transitionAccount(session, null, "manual");
      },
    });
    return session;
  }
}
