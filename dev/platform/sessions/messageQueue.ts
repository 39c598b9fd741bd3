/** The messages that wait for a session's running turn to end. */
import { Refusal } from "../refusal";
import { newId } from "./routes";
import type { MessageRow, StoredSession } from "./storedSession";

/**
 * The id names the row in the queue, while localId comes from the caller of add and marks repeats.
 * Only the fields that edit changes are writable.
 */
export interface QueueRow {
  readonly id: string;
  readonly localId: string;
  readonly createdAt: number;
  content: string;
  position: number;
  version: number;
  updatedAt: number;
}

/**
 * The version is the one the editor last saw. Without a position the row keeps its place.
 */
export interface QueueEdit {
  readonly content: string;
  readonly version: number;
  readonly position?: number;
}

export class MessageQueue {
  /** Also those that left the queue, so that a late retry does not queue one again. */
  readonly everQueued = new Map<string, QueueRow>();
  /**
   * Keyed by id, where everQueued is keyed by localId. Both hold the same row objects, so an edit
   * shows in each.
   */
  private readonly waiting = new Map<string, QueueRow>();

  constructor(private readonly session: StoredSession) {}

  list(): QueueRow[] {
    return [...this.waiting.values()].sort((left, right) => left.position - right.position);
  }

  add(localId: string, content: string): QueueRow {
    // A repeat changes and announces nothing, even when the message was sent or removed long ago.
    const known = this.everQueued.get(localId);
    if (known) return known;
    const now = Date.now();
    // One past the last waiting row: positions 1, 2 and 5 give 6, and an empty queue gives 1.
    const position = (this.list().at(-1)?.position ?? 0) + 1;
    const id = newId("queued");
    const row = { id, localId, content, position, version: 1, createdAt: now, updatedAt: now };
    this.everQueued.set(localId, row);
    this.waiting.set(id, row);
    this.announce();
    return row;
  }

  edit(id: string, { content, version, position }: QueueEdit): QueueRow {
    const row = this.require(id, version);
    row.content = content;
    row.position = position ?? row.position;
    // Two editors who both saw version 3: the first makes it 4, and the second gets the 409.
    row.version += 1;
    row.updatedAt = Date.now();
    this.announce();
    return row;
  }

  remove(id: string, version?: number): QueueRow {
    const row = this.require(id, version);
    this.waiting.delete(id);
    this.announce();
    return row;
  }

  /** Moves the entry into the transcript. */
  send(id: string): MessageRow {
    // Removed first, so a second send gets a 404 instead of appending the message twice. No
    // version is passed, so the latest content goes out.
    const { content, localId } = this.remove(id);
    return this.session.append(content, localId);
  }

  private require(id: string, version: number | undefined): QueueRow {
    const row = this.waiting.get(id);
    if (!row) throw new Refusal(404, "queued_message_not_found", "This message left the queue.");
    // Callers that pass no version skip this check.
    if (version !== undefined && version !== row.version) {
      throw new Refusal(409, "queued_message_changed", "This message was changed elsewhere.");
    }
    return row;
  }

  private announce(): void {
    // Carries no rows, so a listener has to read the list again.
    this.session.announce({ t: "message-queue", sid: this.session.id });
  }
}
