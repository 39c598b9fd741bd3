/**
 * Changes a session's permission mode: at the agent, and in the metadata from which screens show it.
 *
 * A change can end between two requests, for want of a connection or because the account was locked.
 * Even then the agent must not allow more than the screens say. So a stricter mode goes to the agent
 * first, and a looser one only once it is stored.
 */
import type { SessionPermissionOperations } from "@zanvo/zoda/host/hostGroups";
import type { ReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { createKeyedQueue } from "@zanvo/zoda/lib/concurrency";
import { asRecord, textOf } from "@zanvo/zoda/lib/records";
import type { Session } from "@zanvo/zoda/records/session";
import {
  allowsMore,
  getDefaultPermissionModeKey,
} from "@zanvo/zoda/zodaSessions/models/modeTables";
import {
  applySessionUpdates,
  type HostContext,
  isCurrentOwner,
  stillHoldsSession,
} from "../hostContext";
import { nothingSentError } from "../syncClient/readContext";
import { isDecrypted } from "../syncClient/transcripts/transcriptResults";
import { agentRequest, readAgentVerdict } from "./agentRequests";
import type { MetadataWrites } from "./metadataWrites";

class ModeRefusedError extends Error {}

export function createPermissionModeChanges(
  context: HostContext,
  metadata: MetadataWrites,
): SessionPermissionOperations["setPermissionMode"] {
  // Two changes that overlapped could leave the agent in the mode of the earlier one.
  const enqueue = createKeyedQueue<string>();
  return (sessionId, mode, requestId) => {
    const change = new ModeChange(context, metadata, sessionId);
    return enqueue(sessionId, () => change.run(mode, requestId));
  };
}

class ModeChange {
  private readonly owner: ReadOwnerScope;

  constructor(
    private readonly context: HostContext,
    private readonly metadata: MetadataWrites,
    private readonly sessionId: string,
  ) {
    this.owner = context.readCurrentOwnerScope();
  }

  async run(mode: string, requestId?: string): Promise<void> {
    if (!isCurrentOwner(this.context, this.owner)) throw nothingSentError();
    if (isDecrypted(this.session()) && allowsMore(this.shownMode(), mode)) {
      await this.tighten(mode, requestId);
    } else {
      // The mode may have been changed on another device, and no event has told us yet.
      await this.context.syncClient?.refreshSession(this.sessionId);
      const previous = this.shownMode();
      if (allowsMore(mode, previous)) await this.loosen(previous, mode, requestId);
      else await this.tighten(mode, requestId);
      await this.yieldToOtherDevice(mode);
    }
    this.show({ permissionMode: mode, uncertainPermissionMode: null });
  }

  private async tighten(mode: string, requestId?: string): Promise<void> {
    try {
      await this.tellAgent(mode, requestId);
      if (this.session()?.metadata?.currentOperatingModeZoda !== mode) await this.store(mode);
    } catch (error) {
      if (!(error instanceof ModeRefusedError)) this.show({ uncertainPermissionMode: mode });
      throw error;
    }
  }

  private async loosen(previous: string, mode: string, requestId?: string): Promise<void> {
    // Nothing is stored for an agent that cannot be reached.
    await this.tellAgent(previous);
    try {
      await this.store(mode);
      await this.tellAgent(mode, requestId);
    } catch (error) {
      await this.restore(previous);
      throw error;
    }
  }

  /** Takes a looser mode back, which may have arrived although its request failed. */
  private async restore(previous: string): Promise<void> {
    try {
      await this.tellAgent(previous);
      await this.store(previous);
      this.show({ permissionMode: previous, uncertainPermissionMode: null });
    } catch {
      this.show({ uncertainPermissionMode: previous });
    }
  }

  /** While our requests were held up, a stricter mode may have been chosen on another device. */
  private async yieldToOtherDevice(mode: string): Promise<void> {
    await this.context.syncClient?.refreshSession(this.sessionId).catch(() => null);
    if (!this.isHeld() || !allowsMore(mode, this.shownMode())) return;
    await this.tellAgent(this.shownMode());
    throw new Error("It was changed on another device meanwhile.");
  }

  private async tellAgent(mode: string, requestId?: string): Promise<void> {
    const { context } = this;
    if (!isCurrentOwner(context, this.owner)) throw nothingSentError();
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

  private shownMode(): string {
    const session = this.session();
    const metadata = asRecord(session?.metadata);
    return (
      textOf(metadata, "currentOperatingModeZoda") ??
      session?.permissionMode ??
      getDefaultPermissionModeKey(textOf(metadata, "flavor"))
    );
  }

  private isHeld(): boolean {
    return stillHoldsSession(this.context, this.sessionId, this.owner);
  }
}
