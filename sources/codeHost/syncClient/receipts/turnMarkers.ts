import type { DecryptedSessionMessage } from "@zanvo/sync";
import { asRecord } from "@zanvo/zoda/lib/records";
import {
  isMarkerRow,
  isZodaSessionTurnReceiptLocalId,
  readZodaSessionTurnEnvelope,
  readZodaSessionTurnStart,
  verifyTerminalDecryptedMessage,
  type ZodaTurnBinding,
  type ZodaTurnReceipt,
  zodaSessionTurnStartLocalId,
  zodaSessionTurnTerminalLocalId,
} from "./receiptRows";

type Row = DecryptedSessionMessage;

export interface MissingMarker {
  readonly acceptedMessageId: string;
  readonly localId: string;
}

interface VerifiedStart {
  readonly binding: ZodaTurnBinding;
  readonly seq: number;
}

interface TranscriptOwner {
  readonly accountId: string;
  readonly sessionId: string;
  /** Rows at or below it were copied by a fork; their markers are bound to the source session. */
  readonly fence: number;
}

/** Verifies the marker rows of one transcript and finds out which are missing. */
export class TurnMarkers {
  readonly receipts: ZodaTurnReceipt[] = [];
  private rows: readonly Row[];
  private readonly userSeqs = new Map<string, number>();
  private readonly markersByLocalId = new Map<string | null, Row>();
  private readonly starts = new Map<string, VerifiedStart>();
  private readonly verified = new Set<Row>();

  /** The rows are in rising seq order, so each message precedes its valid start row. */
  constructor(
    rows: readonly Row[],
    private readonly owner: TranscriptOwner,
  ) {
    this.rows = rows;
    for (const row of rows) {
      if (row.seq > owner.fence && asRecord(row.content).role === "user") {
        this.userSeqs.set(row.id, row.seq);
      }
      if (!isZodaSessionTurnReceiptLocalId(row.localId)) continue;
      if (!this.markersByLocalId.has(row.localId)) this.markersByLocalId.set(row.localId, row);
      this.verifyStart(row);
    }
  }

  /** The start row of the newest message that has none. */
  missingStart(): MissingMarker | null {
    for (const acceptedMessageId of [...this.userSeqs.keys()].reverse()) {
      if (this.starts.has(acceptedMessageId)) continue;
      const localId = zodaSessionTurnStartLocalId(acceptedMessageId);
      if (localId && !this.markersByLocalId.has(localId)) return { acceptedMessageId, localId };
    }
    return null;
  }

  addStart(row: Row): void {
    if (this.verifyStart(row)) this.insert(row);
  }

  /** Verifies the receipts at hand and returns the missing one of the newest turn that lacks it. */
  verifyReceipts(): MissingMarker | null {
    let frontier: (MissingMarker & { readonly seq: number }) | null = null;
    for (const [acceptedMessageId, start] of this.starts) {
      const localId = zodaSessionTurnTerminalLocalId(acceptedMessageId);
      const row = this.markersByLocalId.get(localId);
      if (row) this.verifyReceipt(row, start);
      else if (localId && (!frontier || start.seq > frontier.seq)) {
        frontier = { acceptedMessageId, localId, seq: start.seq };
      }
    }
    return frontier;
  }

  addReceipt(row: Row, acceptedMessageId: string): void {
    const start = this.starts.get(acceptedMessageId);
    if (start && this.verifyReceipt(row, start)) this.insert(row);
  }

  /** The transcript without the markers that did not verify. */
  trustedRows(): Row[] {
    return this.rows.filter(
      (row) => row.seq <= this.owner.fence || this.verified.has(row) || !isMarkerRow(row),
    );
  }

  private verifyStart(row: Row): boolean {
    const turn = readZodaSessionTurnEnvelope(row.content);
    if (turn?.event.t !== "turn-start") return false;
    const binding = readZodaSessionTurnStart({
      accountId: this.owner.accountId,
      sessionId: this.owner.sessionId,
      acceptedMessageId: turn.event.acceptedMessageId,
      turnId: turn.envelope.turn,
      localId: row.localId,
      payload: turn.event.zodaTurnBinding,
    });
    if (!binding || this.starts.has(binding.acceptedMessageId)) return false;
    const userSeq = this.userSeqs.get(binding.acceptedMessageId);
    if (userSeq === undefined || row.seq <= userSeq) return false;
    this.starts.set(binding.acceptedMessageId, { binding, seq: row.seq });
    this.verified.add(row);
    return true;
  }

  private verifyReceipt(row: Row, start: VerifiedStart): boolean {
    const receipt = row.seq > start.seq && verifyTerminalDecryptedMessage(row, start.binding);
    if (!receipt) return false;
    this.receipts.push(receipt);
    this.verified.add(row);
    return true;
  }

  private insert(row: Row): void {
    if (this.rows.some(({ id }) => id === row.id)) return;
    this.rows = [...this.rows, row].sort((left, right) => left.seq - right.seq);
  }
}
