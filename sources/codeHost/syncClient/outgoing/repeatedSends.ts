/** Keeps a message single when its response is lost and the user sends or queues it once more. */
import { asRecord, definedFields } from "@zanvo/zoda/lib/records";
import type { QueuedMessage, UserMessageOptions } from "@zanvo/zoda/records/outgoingMessage";
import type { SyncClientCore } from "../clientCore";
import type { ReadContext } from "../readContext";
import { exactLookupPath, readExactTerminalWireMessage } from "../receipts/receiptRows";
import type { TranscriptLoader } from "../transcripts/transcriptLoader";
import type { WireMessageRow } from "../transcripts/wireMessageRow";
import { isRefusal } from "../wireValues";
import type { MessageQueue } from "./messageQueue";
import type { OutgoingMessages } from "./outgoingMessages";

/** Where the message of an earlier try has arrived: in the queue or in the transcript. */
type Arrival = { readonly queued: QueuedMessage } | { readonly row: WireMessageRow };

export class RepeatedSends {
  /** The local ids of messages whose writes have not succeeded, though they may have arrived. */
  private readonly unanswered = new Set<string>();

  constructor(
    private readonly core: SyncClientCore,
    private readonly loader: TranscriptLoader,
    private readonly queue: MessageQueue,
    private readonly outgoing: OutgoingMessages,
  ) {}

  sendMessage(sessionId: string, text: string, options: UserMessageOptions = {}): Promise<void> {
    return this.once(
      sessionId,
      options.localId,
      () => this.outgoing.sendMessage(sessionId, text, options),
      async (arrival) => {
        if ("row" in arrival) this.showArrived(sessionId);
        else await this.queue.sendQueuedMessageNow(sessionId, arrival.queued.id);
      },
    );
  }

  queueMessage(
    sessionId: string,
    text: string,
    options: UserMessageOptions = {},
  ): Promise<QueuedMessage> {
    return this.once(
      sessionId,
      options.localId,
      () => this.queue.queueMessage(sessionId, text, options),
      async (arrival) => {
        if ("queued" in arrival) return arrival.queued;
        this.showArrived(sessionId);
        const { id, localId, createdAt } = arrival.row;
        const { displayText, meta = {} } = options;
        const stamps = { position: 0, version: 0, createdAt, updatedAt: createdAt };
        return { id, localId, text, ...definedFields({ displayText }), meta, ...stamps };
      },
    );
  }

  private async once<Result>(
    sessionId: string,
    localId: string | undefined,
    write: () => Promise<Result>,
    accept: (arrival: Arrival) => Promise<Result>,
  ): Promise<Result> {
    if (!localId) return write();
    let arrival: Arrival | null = null;
    if (this.unanswered.has(localId)) {
      const context = this.core.captureReadContext();
      arrival = await this.findArrival(context, sessionId, localId.trim());
      this.core.assertCurrentAccountEpoch(context);
    }
    this.unanswered.add(localId);
    const result = await (arrival ? accept(arrival) : write());
    this.unanswered.delete(localId);
    return result;
  }

  /** Messages move from the queue into the transcript, so the queue is read first. */
  private async findArrival(
    context: ReadContext,
    sessionId: string,
    localId: string,
  ): Promise<Arrival | null> {
    // Without the key, the queue would look empty.
    if (!this.core.sessionKey(sessionId))
      throw new Error(`Session encryption not found for ${sessionId}.`);
    try {
      const entries = await this.queue.listQueuedMessages(sessionId, { fresh: true });
      const queued = entries.find((entry) => entry.localId === localId);
      if (queued) return { queued };
      const response = await this.core.read(context, exactLookupPath(sessionId, localId));
      const row = readExactTerminalWireMessage(asRecord(response).message, localId);
      return row && { row };
    } catch (error) {
      // The write itself will say what has become of the session.
      if (isRefusal(error, 404, "session_not_found")) return null;
      throw error;
    }
  }

  private showArrived(sessionId: string): void {
    this.loader.reloadInBackground(sessionId, "repeated message reconciliation failed");
  }
}
