/** Verifies the marker rows of a transcript and finds out which are missing. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { continueList } from "@zanvo/zoda/lib/continuedLists";
import { asRecord } from "@zanvo/zoda/lib/records";
import { ROW_TURNS } from "@zanvo/zoda/projection/messages/rowTurns";
import { keepSettledTurns } from "@zanvo/zoda/projection/settledTurns";
import {
  acceptedMessageIdOfMarker,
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

export interface TurnMarkers {
  /** The markers that did not verify. */
  readonly untrusted: readonly Row[];
  readonly receipts: readonly ZodaTurnReceipt[];
  /** Names the start row that the newest message without one should have. */
  readonly missingStart: MissingMarker | null;
  /** Names the receipt that the newest started turn without one should have. */
  readonly missingReceipt: MissingMarker | null;
}

export interface TranscriptOwner {
  readonly accountId: string;
  readonly sessionId: string;
  /** Rows at or below it were copied by a fork; their markers are bound to the source session. */
  readonly fence: number;
}

interface VerifiedStart {
  readonly binding: ZodaTurnBinding;
  readonly seq: number;
}

interface AcceptedMessage {
  readonly seq: number;
  start: VerifiedStart | null;
}

/** The rows are in rising seq order, so each message precedes its valid start row. */
export const verifyTurnMarkers = keepSettledTurns<Row, TurnMarkers, TranscriptOwner>({
  rules: {
    ...ROW_TURNS,
    tiesOf(row) {
      const acceptedMessageId = acceptedMessageIdOfMarker(row.localId);
      const ties = ROW_TURNS.tiesOf(row);
      return acceptedMessageId === null ? ties : [...ties, `row ${acceptedMessageId}`];
    },
  },
  nothing: { untrusted: [], receipts: [], missingStart: null, missingReceipt: null },
  extend(before, rows, owner) {
    const markers = new Map<string | null, Row>();
    for (const row of rows) {
      const isFirst = !markers.has(row.localId);
      if (isFirst && isZodaSessionTurnReceiptLocalId(row.localId)) markers.set(row.localId, row);
    }
    const trusted = new Set<Row>();
    const accepted = readAcceptedMessages(rows, owner, trusted);
    const receipts: ZodaTurnReceipt[] = [];
    let { missingStart, missingReceipt } = before;
    for (const [acceptedMessageId, { start }] of accepted) {
      const startId = zodaSessionTurnStartLocalId(acceptedMessageId);
      if (!start && startId && !markers.has(startId)) {
        missingStart = { acceptedMessageId, localId: startId };
      }
    }
    const starts = [...accepted.values()].flatMap(({ start }) => start ?? []);
    for (const { binding, seq } of starts.sort((left, right) => left.seq - right.seq)) {
      const { acceptedMessageId } = binding;
      const localId = zodaSessionTurnTerminalLocalId(acceptedMessageId);
      const row = markers.get(localId);
      const receipt = row && row.seq > seq && verifyTerminalDecryptedMessage(row, binding);
      if (receipt) {
        receipts.push(receipt);
        trusted.add(row);
      } else if (!row && localId) {
        missingReceipt = { acceptedMessageId, localId };
      }
    }
    const untrusted = rows.filter(
      (row) => row.seq > owner.fence && !trusted.has(row) && isMarkerRow(row),
    );
    return {
      untrusted: continueList(before.untrusted, untrusted),
      receipts: continueList(before.receipts, receipts),
      missingStart,
      missingReceipt,
    };
  },
});

/** The user's messages with the start rows that verify, which it adds to the trusted ones. */
function readAcceptedMessages(
  rows: readonly Row[],
  owner: TranscriptOwner,
  trusted: Set<Row>,
): Map<string, AcceptedMessage> {
  const accepted = new Map<string, AcceptedMessage>();
  for (const row of rows) {
    const { id, seq } = row;
    if (seq > owner.fence && asRecord(row.content).role === "user") {
      accepted.set(id, { seq, start: null });
    }
    const binding = readStart(row, owner);
    const message = binding && accepted.get(binding.acceptedMessageId);
    if (!binding || !message || message.start || seq <= message.seq) continue;
    message.start = { binding, seq };
    trusted.add(row);
  }
  return accepted;
}

function readStart(row: Row, { accountId, sessionId }: TranscriptOwner): ZodaTurnBinding | null {
  if (!isZodaSessionTurnReceiptLocalId(row.localId)) return null;
  const turn = readZodaSessionTurnEnvelope(row.content);
  if (turn?.event.t !== "turn-start") return null;
  return readZodaSessionTurnStart({
    accountId,
    sessionId,
    acceptedMessageId: turn.event.acceptedMessageId,
    turnId: turn.envelope.turn,
    localId: row.localId,
    payload: turn.event.zodaTurnBinding,
  });
}
