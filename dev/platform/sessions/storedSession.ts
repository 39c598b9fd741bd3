/** One session as the server keeps it: ciphertexts, their order, and the flags that need no key. */
import type { ControlEvent } from "../controlHub";
import { Refusal } from "../refusal";
import { newId } from "./routes";

export type Publish = (event: ControlEvent) => void;

/** Where a session runs. A plain chat has no workspace. */
export interface SessionPlacement {
  readonly kind: "zoda" | "plain-chat";
  readonly workspaceId: string | null;
  readonly projectId: string | null;
  readonly executionEnvironmentId: string;
  readonly executionTarget: { readonly kind: "registered-machine"; readonly machineId: string };
}

export interface SessionCiphertexts {
  /** The session's data key, wrapped for the account. */
  readonly dataEncryptionKey: string;
  readonly metadata: string;
}

/**
 * `forkMessageIdMap` leads from message ids of the source to those of the fork. `toRow` spreads
 * these fields into the session's row.
 */
export interface ForkOrigin {
  readonly forkSourceSessionId: string;
  readonly copiedHistoryFence: number;
  readonly forkMessageIdMap: Readonly<Record<string, string>>;
}

/**
 * `seq` counts from 1 within one session. `localId` is the id that the client chose, and null for
 * rows without one, such as the copied history of a fork.
 */
export interface MessageRow {
  readonly id: string;
  readonly seq: number;
  readonly localId: string | null;
  readonly content: { readonly t: "encrypted"; readonly c: string };
  readonly createdAt: number;
  readonly updatedAt: number;
}

const PREVIEW_ROWS = 8;

/**
 * Changes reach clients in two ways. `announce` raises the revision and publishes a sync update,
 * while `relay` publishes a passing event and leaves the revision alone. `metadataVersion` is a
 * separate counter that moves only with the metadata.
 */
export class StoredSession {
  readonly id = newId("sess");
  readonly messages: MessageRow[] = [];
  readonly dataEncryptionKey: string;
  metadata: string;
  metadataVersion = 1;
  forkOrigin: ForkOrigin | null = null;

  private readonly messagesByLocalId = new Map<string, MessageRow>();
  /**
   * Initializers run in the order of the fields, so this has to stay above `updatedAt` and
   * `activity`, which read it.
   */
  private readonly createdAt = Date.now();
  private updatedAt = this.createdAt;
  private revision = 1;
  private archived = false;
  private attention: "awaiting" | "error" | null = null;
  private activity = { active: true, thinking: false, activeAt: this.createdAt };

  constructor(
    readonly placement: SessionPlacement,
    ciphertexts: SessionCiphertexts,
    private readonly publish: Publish,
  ) {
    this.dataEncryptionKey = ciphertexts.dataEncryptionKey;
    this.metadata = ciphertexts.metadata;
  }

  get isActive(): boolean {
    return this.activity.active;
  }

  toRow(): object {
    const { id, createdAt, updatedAt, archived, attention, activity } = this;
    return {
      id,
      seq: this.revision,
      createdAt,
      updatedAt,
      archived,
      attention,
      ...activity,
      thinkingAt: activity.thinking ? activity.activeAt : 0,
      ...this.placement,
      ...this.forkOrigin,
      dataEncryptionKey: this.dataEncryptionKey,
      metadata: this.metadata,
      metadataVersion: this.metadataVersion,
      agentState: null,
      agentStateVersion: 0,
      lastMessageAt: this.messages.at(-1)?.createdAt ?? null,
      lastMessages: this.messages.slice(-PREVIEW_ROWS),
    };
  }

  findMessage(localId: string): MessageRow | undefined {
    return this.messagesByLocalId.get(localId);
  }

  /** A repeated local id gives the row of the first time, so a retry adds nothing. */
  append(ciphertext: string, localId: string | null = null): MessageRow {
    // Rows without a local id are never taken for repeats: two such calls with the same ciphertext
    // add two rows.
    const known = localId === null ? undefined : this.findMessage(localId);
    if (known) return known;
    const row = this.appendSilently(ciphertext, localId);
    this.announce({ t: "new-message", sid: this.id });
    return row;
  }

  /** For the history of a fork, which no client knows yet. */
  appendSilently(ciphertext: string, localId: string | null = null): MessageRow {
    const now = Date.now();
    // The seq is the new length, and paging and the fork check find rows by position. Rows must
    // therefore never be removed or reordered. After 4 rows, the next one gets seq 5 at index 4.
    const row: MessageRow = {
      id: newId("msg"),
      seq: this.messages.length + 1,
      localId,
      content: { t: "encrypted", c: ciphertext },
      createdAt: now,
      updatedAt: now,
    };
    this.messages.push(row);
    if (localId !== null) this.messagesByLocalId.set(localId, row);
    return row;
  }

  writeMetadata(ciphertext: string, expectedVersion: number): void {
    // Of two clients that both saw version 3, the first write makes it 4. The second still expects
    // 3 and is refused, so it cannot overwrite what it has not read.
    if (expectedVersion !== this.metadataVersion) {
      throw new Refusal(409, "session_metadata_changed");
    }
    this.metadata = ciphertext;
    this.metadataVersion += 1;
    const metadata = { version: this.metadataVersion, value: ciphertext };
    this.announce({ t: "update-session", id: this.id, metadata });
  }

  setArchived(archived: boolean): void {
    this.archived = archived;
    this.announce({ t: "update-session", id: this.id, archived });
  }

  setAttention(attention: StoredSession["attention"]): void {
    // Setting the same value again neither raises the revision nor sends an event.
    if (attention === this.attention) return;
    this.attention = attention;
    this.announce({ t: "update-session", id: this.id, attention });
  }

  setActivity(state: "thinking" | "idle" | "stopped"): void {
    const activeAt = Date.now();
    // Thinking counts as active too, and only "stopped" makes a session inactive. The object is
    // replaced and not changed, so one already handed to `relay` keeps its values.
    this.activity = { active: state !== "stopped", thinking: state === "thinking", activeAt };
    this.updatedAt = activeAt;
    this.relay("activity", this.activity);
  }

  /** Passes an event on to the account's clients without storing it. */
  relay(type: string, fields: object): void {
    // `fields` comes last, so an entry named `type` or `id` would replace the one set here.
    this.publish({ type, payload: { type, id: this.id, ...fields } });
  }

  announce(body: { readonly t: string } & Record<string, unknown>): void {
    // Raised before publishing, so a client that fetches the row on the event sees the new
    // revision. A session starts at 1 and is at 2 once the store has announced it.
    this.revision += 1;
    this.updatedAt = Date.now();
    this.publish({ type: "sync.update", payload: { body } });
  }
}
