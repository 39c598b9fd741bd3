import type { Session } from "@zanvo/zoda/records/session";
import { sessionPath } from "@zanvo/zoda/server/apiPaths";
import type { SyncClientCore } from "../clientCore";
import type { Encryption } from "../encryptionTypes";
import type { ReadContext } from "../readContext";
import { logStandaloneSyncDebug } from "../syncDebug";
import { previewLoader } from "../transcripts/messagePages";
import {
  SECONDARY_REQUEST_MAX_DEFER_MS,
  waitForTranscriptPriority,
} from "../transcripts/transcriptPriority";
import { readRequiredArrayPayload } from "../wireValues";
import {
  decryptSessionWire,
  type SessionWire,
  toRequestedSessionWire,
  toSessionWire,
} from "./sessionRows";

const LIST_PATH = "/v1/sessions";
/** Each row may read older messages for its preview; a long list must not flood the server. */
const MAX_CONCURRENT_ROWS = 6;

/** One read of session rows for one account. It knows what the store held when the read began. */
export class SessionReader {
  private readonly heldBefore: ReadonlyMap<string, Session>;
  private readonly wasForgotten: (sessionId: string) => boolean;
  readonly startedAt: number;

  constructor(
    private readonly core: SyncClientCore,
    private readonly context: ReadContext,
    private readonly encryption: Encryption,
  ) {
    this.heldBefore = core.state.sessions;
    this.wasForgotten = core.deletedSessions.watch();
    this.startedAt = core.flagNews.now();
  }

  /** False once the account has changed or the client has stopped. */
  isCurrent(): boolean {
    return this.core.encryption === this.encryption;
  }

  async fetchList(): Promise<SessionWire[]> {
    const response = await this.core.read(this.context, LIST_PATH);
    return readRequiredArrayPayload(response, "sessions").map(toSessionWire);
  }

  async fetchOne(sessionId: string): Promise<SessionWire> {
    const response = await this.core.read(this.context, sessionPath(sessionId));
    return toRequestedSessionWire(response, sessionId);
  }

  /** Returns the sessions in the order of the list. Transcripts that load for the first time go first. */
  async decryptList(wires: readonly SessionWire[]): Promise<Session[]> {
    const sessions: Session[] = [];
    const remaining = wires.entries();
    const patientUntil = Date.now() + SECONDARY_REQUEST_MAX_DEFER_MS;
    const work = async (): Promise<void> => {
      for (const [index, wire] of remaining) {
        const patience = patientUntil - Date.now();
        if (patience > 0) await waitForTranscriptPriority(LIST_PATH, "GET", patience);
        sessions[index] = await this.decrypt(wire);
      }
    };
    await Promise.all(Array.from({ length: MAX_CONCURRENT_ROWS }, work));
    return sessions;
  }

  /** Opens the row's data key first. */
  async decrypt(wire: SessionWire): Promise<Session> {
    await this.openKey(wire);
    const loadRange = previewLoader(this.core.readsFor(this.context));
    return decryptSessionWire(wire, this.encryption, loadRange);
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
        return held ? { ...row, ...this.toldSince(held, row) } : row;
      });
  }

  /** The fields that events have changed since the read began. The row still has their old values. */
  private toldSince(held: Session, row: Session): Partial<Session> {
    const { id, activeAt } = held;
    const isOutdated = (flag: string): boolean =>
      !this.core.flagNews.accept(`${flag} ${id}`, this.startedAt);
    const hasNewerActivity =
      activeAt !== this.heldBefore.get(id)?.activeAt && activeAt > row.activeAt;
    return {
      ...(isOutdated("archived") && { archived: held.archived }),
      ...(isOutdated("attention") && { attention: held.attention }),
      ...(hasNewerActivity && activityOf(held)),
    };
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
    // The key stays as it is, because another program's encryption may keep this very array.
    await encryption.initializeSessions(new Map([[id, dataKey]]));
  }
}

function activityOf(session: Session): Partial<Session> {
  const { active, runnerAttached, presence, activeAt, thinking, thinkingAt } = session;
  return { active, runnerAttached, presence, activeAt, thinking, thinkingAt };
}
