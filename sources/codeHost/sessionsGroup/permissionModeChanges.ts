/**
 * Changes a session's permission mode: at the agent, and in the metadata from which screens show it.
 *
 * A change can end between two requests, for want of a connection or because the account was locked,
 * and another device can make one at the same moment. Even then the agent must not allow more than the
 * screens say. So the agent hears of a stricter mode before it is stored, and of every mode after that;
 * and whoever has told it one reads afterwards whether a stricter one has been stored meanwhile.
 */
import type { SessionPermissionOperations } from "@zanvo/zoda/host/hostGroups";
import type { ReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { createKeyedQueue } from "@zanvo/zoda/lib/concurrency";
import { asRecord, textOf } from "@zanvo/zoda/lib/records";
import type { Session } from "@zanvo/zoda/records/session";
import {
  allowsMore,
  getDefaultPermissionModeKey,
  stricterOf,
} from "@zanvo/zoda/zodaSessions/models/modeTables";
import {
  applySessionUpdates,
  type HostContext,
  isCurrentOwner,
  stillHoldsSession,
} from "../hostContext";
import { nothingSentError } from "../syncClient/readContext";
import type { ReadRetries } from "../syncClient/readRetries";
import { agentRequest, readAgentVerdict } from "./agentRequests";
import type { MetadataWrites } from "./metadataWrites";

class ModeRefusedError extends Error {}

export function createPermissionModeChanges(
  context: HostContext,
  metadata: MetadataWrites,
  retries: ReadRetries,
): SessionPermissionOperations["setPermissionMode"] {
  // Two changes that overlapped could leave the agent in the mode of the earlier one.
  const enqueue = createKeyedQueue<string>();

  /** Repeats a failed attempt in the background. Nothing else would make the screens and the agent agree. */
  const settle = (change: ModeChange): Promise<void> =>
    retries.run(
      change.sessionId,
      () => change.settle(),
      () => enqueue(change.sessionId, () => settle(change)),
    );

  async function runAndSettle(change: ModeChange, mode: string, requestId?: string): Promise<void> {
    try {
      await change.run(mode, requestId);
    } catch (error) {
      if (!change.isUncertain()) throw error;
      await settle(change).catch(() => undefined);
      if (change.isUncertain() || !change.holds(mode)) throw error;
    }
  }

  return (sessionId, mode, requestId) => {
    const change = new ModeChange(context, metadata, sessionId);
    const running = enqueue(sessionId, () => runAndSettle(change, mode, requestId));
    return metadata.holdMessages(sessionId, running);
  };
}

class ModeChange {
  private readonly owner: ReadOwnerScope;

  constructor(
    private readonly context: HostContext,
    private readonly metadata: MetadataWrites,
    readonly sessionId: string,
  ) {
    this.owner = context.readCurrentOwnerScope();
  }

  async run(mode: string, requestId?: string): Promise<void> {
    // The mode may have been changed on another device, and no event has told us yet.
    await this.refresh();
    const previous = this.storedMode();
    const stricter = stricterOf(mode, previous);
    try {
      // The agent comes first: if it cannot be reached, nothing is stored.
      await this.tellAgent(stricter);
    } catch (error) {
      const isUnchanged = stricter === previous || error instanceof ModeRefusedError;
      if (!isUnchanged) this.show({ uncertainPermissionMode: stricter });
      throw error;
    }
    try {
      await this.storeAndTell(mode, requestId);
    } catch (error) {
      this.show({ uncertainPermissionMode: stricter });
      throw error;
    }
    if (this.isHeld() && !this.holds(mode)) throw new Error("Another device changed it meanwhile.");
  }

  /** Makes the agent and the metadata agree after a failed change, whose requests may have arrived. */
  async settle(): Promise<void> {
    const uncertain = this.session()?.uncertainPermissionMode;
    if (!uncertain) return;
    await this.refresh();
    const stricter = stricterOf(uncertain, this.storedMode());
    await this.tellAgent(stricter);
    await this.storeAndTell(stricter);
  }

  isUncertain(): boolean {
    return Boolean(this.session()?.uncertainPermissionMode);
  }

  holds(mode: string): boolean {
    return this.isHeld() && this.storedMode() === mode;
  }

  private async storeAndTell(mode: string, requestId?: string): Promise<void> {
    if (this.session()?.metadata?.currentOperatingModeZoda !== mode) await this.store(mode);
    await this.tellAgent(mode, requestId);
    await this.followStricterMode(mode);
    await this.tightenQueue();
    this.show({ permissionMode: this.storedMode(), uncertainPermissionMode: null });
  }

  /**
   * The agent is in the right mode already, so a failure is only repeated in the background. After a
   * change to a looser mode, this ends the repetition for the earlier one.
   */
  private async tightenQueue(): Promise<void> {
    const { syncClient } = this.context;
    await syncClient
      ?.tightenQueuedMessages(this.sessionId, this.storedMode())
      .catch(() => undefined);
  }

  private async followStricterMode(told: string): Promise<void> {
    await this.refresh();
    const stored = this.storedMode();
    if (!this.isHeld() || !allowsMore(told, stored)) return;
    await this.tellAgent(stored);
    await this.followStricterMode(stored);
  }

  private async tellAgent(mode: string, requestId?: string): Promise<void> {
    const { context } = this;
    this.assertOwner();
    if (!context.serverPersistence) return;
    const fields = { mode, request_id: requestId || undefined };
    const request = agentRequest(context, this.sessionId, "permission-mode", fields);
    const { ok, error } = readAgentVerdict(await context.api.fetchJson(...request));
    if (!ok) throw new ModeRefusedError(error ?? "The daemon did not accept the permission mode.");
  }

  private async store(mode: string): Promise<void> {
    if (!this.isHeld()) return;
    await this.metadata.patchSessionMetadata(this.sessionId, { currentOperatingModeZoda: mode });
  }

  private show(fields: Partial<Session>): void {
    const row = { ...fields, id: this.sessionId };
    if (this.isHeld()) applySessionUpdates(this.context, [row], this.owner);
  }

  private session(): Session | undefined {
    return this.context.store.getSnapshot().sessions.get(this.sessionId);
  }

  private async refresh(): Promise<void> {
    this.assertOwner();
    await this.context.syncClient?.refreshSession(this.sessionId);
  }

  private storedMode(): string {
    const session = this.session();
    const metadata = asRecord(session?.metadata);
    return (
      textOf(metadata, "currentOperatingModeZoda") ??
      session?.permissionMode ??
      getDefaultPermissionModeKey(textOf(metadata, "flavor"))
    );
  }

  private assertOwner(): void {
    if (!isCurrentOwner(this.context, this.owner)) throw nothingSentError();
  }

  private isHeld(): boolean {
    return stillHoldsSession(this.context, this.sessionId, this.owner);
  }
}
