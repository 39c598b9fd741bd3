import type { Encryption } from "@zanvo/sync";
import { wipe } from "@zanvo/zoda/lib/bytes";
import type { Session } from "@zanvo/zoda/records/session";
import { sessionPath } from "@zanvo/zoda/server/apiPaths";
import type { SyncClientCore } from "../clientCore";
import type { ReadContext } from "../readContext";
import { logStandaloneSyncDebug } from "../syncDebug";
import { previewLoader } from "../transcripts/messagePages";
import { readRequiredArrayPayload } from "../wireValues";
import {
  decryptSessionWire,
  type SessionWire,
  toRequestedSessionWire,
  toSessionWire,
} from "./sessionRows";

/** Each row may read older messages for its preview; a long list must not flood the server. */
const MAX_CONCURRENT_ROWS = 6;

/** One read of session rows for one account. It knows what the store held when the read began. */
export class SessionReader {
  private readonly heldBefore: ReadonlyMap<string, Session>;
  private readonly wasForgotten: (sessionId: string) => boolean;

  constructor(
    private readonly core: SyncClientCore,
    private readonly context: ReadContext,
    private readonly encryption: Encryption,
  ) {
    this.heldBefore = core.state.sessions;
    this.wasForgotten = core.deletedSessions.watch();
  }

  /** False once the account has changed or the client has stopped. */
  isCurrent(): boolean {
    return this.core.encryption === this.encryption;
  }

  async fetchList(): Promise<SessionWire[]> {
    const response = await this.core.read(this.context, "/v1/sessions");
    return readRequiredArrayPayload(response, "sessions").map(toSessionWire);
  }

  async fetchOne(sessionId: string): Promise<SessionWire> {
    const response = await this.core.read(this.context, sessionPath(sessionId));
    return toRequestedSessionWire(response, sessionId);
  }

  /** Opens each row's data key and decrypts the row. The results keep the order of the rows. */
  async decrypt(wires: readonly SessionWire[]): Promise<Session[]> {
    const loadRange = previewLoader(this.core.readsFor(this.context));
    const sessions: Session[] = [];
    const remaining = wires.entries();
    const work = async (): Promise<void> => {
      for (const [index, wire] of remaining) {
        await this.openKey(wire);
        sessions[index] = await decryptSessionWire(wire, this.encryption, loadRange);
      }
    };
    await Promise.all(Array.from({ length: MAX_CONCURRENT_ROWS }, work));
    return sessions;
  }

  wasHeld(sessionId: string): boolean {
    return this.heldBefore.has(sessionId);
  }

  /** A deletion whose event was missed shows only in a list that drops the session. */
  wasDeleted(sessionId: string): boolean {
    const wasDropped = this.wasHeld(sessionId) && !this.core.session(sessionId);
    return wasDropped || this.wasForgotten(sessionId);
  }

  /** Keeps the rows from undoing what happened during the read. */
  withoutOutdated(rows: readonly Session[]): Session[] {
    return rows
      .filter(({ id }) => !this.wasDeleted(id))
      .map((row) => {
        const held = this.core.session(row.id);
        return held ? withChangesSince(this.heldBefore.get(row.id), held, row) : row;
      });
  }

  private async openKey({ id, dataEncryptionKey }: SessionWire): Promise<void> {
    const { encryption } = this;
    if (encryption.getSessionEncryption(id) || this.wasDeleted(id)) return;
    const dataKey = dataEncryptionKey
      ? await encryption.decryptEncryptionKey(dataEncryptionKey).catch(() => null)
      : null;
    if (!dataKey) {
      logStandaloneSyncDebug("session skipped: no data encryption key (pre-migration)", {
        sessionId: id,
      });
      return;
    }
    await encryption.initializeSessions([[id, dataKey]]).finally(() => wipe(dataKey));
  }
}

/** These fields carry no version, so the store cannot tell that the row is older than an event. */
function withChangesSince(before: Session | undefined, held: Session, row: Session): Session {
  const { archived, attention, active, runnerAttached, presence, activeAt, thinking, thinkingAt } =
    held;
  // A heartbeat alone moves only the time, and a transcript load only the state.
  const hasNewerActivity =
    (active !== before?.active || thinking !== before.thinking) &&
    activeAt !== before?.activeAt &&
    activeAt > row.activeAt;
  return {
    ...row,
    ...(archived !== undefined && archived !== before?.archived && { archived }),
    ...(before && (attention ?? null) !== (before.attention ?? null) && { attention }),
    ...(hasNewerActivity && { active, runnerAttached, presence, activeAt, thinking, thinkingAt }),
  };
}
