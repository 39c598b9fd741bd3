import { AGENT_DISPOSED, isAccountSessionTransportError, PORT_RESET } from "./agentErrors";
import { type DeviceLockChannel, openDeviceLockChannel } from "./deviceLockChannel";
import { WorkerConnection } from "./workerConnection";
import {
  readWorkerReplacement,
  replaceWorkerInstance,
  subscribeWorkerReplacement,
} from "./workerInstance";
import type { AccountWorkerPort } from "./workerPort";
import type {
  AccountSessionSnapshot,
  WorkerCommand,
  WorkerQuery,
  WorkerTransition,
} from "./workerProtocol";

const QUERY_TIMEOUT_MS = 8000;
const RESEND_TIMEOUT_MS = 12_000;
const TRANSITION_TIMEOUT_MS = 45_000;
const LIVENESS_TIMEOUT_MS = 4000;

export interface WorkerClientOptions {
  readonly openPort: (workerInstance: number) => AccountWorkerPort;
  readonly onSnapshot: (snapshot: AccountSessionSnapshot) => void;
  readonly onLockFromAnotherWindow: () => void;
  /** Another window replaced the worker, and this one has moved to the new instance. */
  readonly onFollowedReplacement: () => void;
  readonly hasOpenAccount: () => boolean;
  /** Opens the account again in the worker that took an unresponsive one's place. */
  readonly reopenAccount: () => Promise<void>;
}

/** Keeps a window connected to a responsive worker: timeouts, resends, reconnection and replacement. */
export class WorkerClient {
  /** Null while disconnected. */
  private connection: WorkerConnection | null = null;
  private workerInstance = readWorkerReplacement().instance;
  private nextId = 1;
  /** Fresh-worker reconnections since the worker last sent anything. */
  private unansweredRecoveries = 0;
  private runningTransitions = 0;
  private repair: Promise<void> | null = null;
  private deviceLock: DeviceLockChannel | null = null;
  private stopFollowingReplacements: (() => void) | null = null;

  constructor(private readonly options: WorkerClientOptions) {}

  get isConnected(): boolean {
    return this.connection !== null;
  }

  /** A second `freshWorker` in a row, with silence in between, moves to a new worker instance. */
  connect({ freshWorker = false }: { readonly freshWorker?: boolean } = {}): void {
    if (freshWorker) this.unansweredRecoveries += 1;
    if (this.unansweredRecoveries > 1) this.replaceWorker();
    else this.openConnection();
  }

  replaceWorker(): void {
    this.unansweredRecoveries = 0;
    const instance = replaceWorkerInstance(this.workerInstance, Date.now());
    // A shared worker outlives its ports. If it only stalled, no later lock would make it drop its keys.
    if (instance !== this.workerInstance && this.connection && !this.connection.isDedicated) {
      this.connection.notify(this.nextId++, { command: "lock", payload: { reason: "locked" } });
    }
    this.workerInstance = instance;
    this.openConnection();
  }

  disconnect(): void {
    this.deviceLock?.close();
    this.deviceLock = null;
    this.stopFollowingReplacements?.();
    this.stopFollowingReplacements = null;
    this.connection?.close(AGENT_DISPOSED);
    this.connection = null;
  }

  /** Reaches only windows with dedicated workers; a shared worker notifies its windows itself. */
  announceLock(): void {
    this.deviceLock?.announce();
  }

  async query(request: WorkerQuery): Promise<unknown> {
    if (this.repair) await this.repair;
    const { connection } = this;
    try {
      return await this.call(request, QUERY_TIMEOUT_MS);
    } catch (error) {
      if (!connection || !this.connection || !isAccountSessionTransportError(error)) throw error;
      await this.repairOnce(connection);
      return this.call(request, RESEND_TIMEOUT_MS);
    }
  }

  async transition(request: WorkerTransition): Promise<unknown> {
    this.runningTransitions += 1;
    try {
      return await this.call(request, TRANSITION_TIMEOUT_MS);
    } finally {
      this.runningTransitions -= 1;
    }
  }

  private call(request: WorkerCommand, timeoutMs: number): Promise<unknown> {
    if (!this.connection) return Promise.reject(new Error(AGENT_DISPOSED));
    return this.connection.call(this.nextId++, request, timeoutMs);
  }

  /** All calls that failed on one port share one repair. A second one would reset their resends. */
  private async repairOnce(failed: WorkerConnection): Promise<void> {
    if (!this.repair && this.mayClose(failed)) {
      this.repair = this.repairConnection(failed).finally(() => {
        this.repair = null;
      });
    }
    await this.repair;
  }

  private async repairConnection(failed: WorkerConnection): Promise<void> {
    if (!failed.isDedicated && !this.options.hasOpenAccount()) {
      this.openConnection();
      return;
    }
    // Giving this worker up closes its account, and a timeout may only mean that the computer slept.
    // Asking on the same port also delivers a lock that is still queued there.
    if ((await this.isWorkerResponsive()) || !this.mayClose(failed)) return;
    if (failed.isDedicated) this.openConnection();
    else this.replaceWorker();
    await this.options.reopenAccount();
  }

  /** A transition cannot be resent, so its port stays open until it has replied or timed out. */
  private mayClose(connection: WorkerConnection): boolean {
    return connection === this.connection && this.runningTransitions === 0;
  }

  private isWorkerResponsive(): Promise<boolean> {
    return this.call({ command: "status" }, LIVENESS_TIMEOUT_MS).then(
      () => true,
      (error) => !isAccountSessionTransportError(error),
    );
  }

  private openConnection(): void {
    const { openPort, onSnapshot, onLockFromAnotherWindow } = this.options;
    this.connection?.close(PORT_RESET);
    this.connection = new WorkerConnection(openPort(this.workerInstance), {
      onSnapshot,
      onSignOfLife: () => {
        this.unansweredRecoveries = 0;
      },
    });
    if (this.connection.isDedicated) {
      this.deviceLock ??= openDeviceLockChannel(onLockFromAnotherWindow);
    }
    this.stopFollowingReplacements ??= subscribeWorkerReplacement(({ instance }) => {
      if (instance <= this.workerInstance) return;
      this.workerInstance = instance;
      this.openConnection();
      this.options.onFollowedReplacement();
    });
  }
}
