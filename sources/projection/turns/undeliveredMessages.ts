/** Finds the user messages that were written after the last turn boundary and never reached a turn. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { asRecord, isFilledText } from "@zanvo/zoda/lib/records";
import type { SessionEnvelope, UndeliveredMessages } from "@zanvo/zoda/records/storeMessage";
import { countOrNull, nonEmptyString } from "../messages/fieldReaders";
import { readSessionEnvelope, type TranscriptRows } from "../messages/sessionEnvelope";
import { rowContentRole, rowSeq } from "./contentRoles";

type UserInput = UndeliveredMessages["messages"][number];

/**
 * Reads all rows once, keeping the newest turn boundaries and every user input, and only then
 * filters, because a boundary may come after an input it covers. The result is null when nothing
 * is left over.
 */
export function findUndeliveredMessages(
  rows: TranscriptRows,
  { inertPrefixSeq }: { readonly inertPrefixSeq?: number | null } = {},
): UndeliveredMessages | null {
  // A fence of 0 means that there is none, so no row is skipped for it.
  const fence = countOrNull(inertPrefixSeq) ?? 0;
  let start = { seq: -1, accepted: false };
  let end = { seq: -1, accepted: false };
  let sawAgent = false;
  const inputs: { seq: number; message: UserInput }[] = [];

  for (const row of rows) {
    if (!row || (fence > 0 && rowSeq(row) <= fence)) continue;
    const seq = rowSeq(row);
    const envelope = readSessionEnvelope(row.content);
    // The highest number wins, not the last row read.
    if (envelope?.ev.t === "turn-start" && seq > start.seq) {
      start = { seq, accepted: nonEmptyString(envelope.ev.acceptedMessageId) !== null };
    } else if (envelope?.ev.t === "turn-end" && seq > end.seq) {
      // An end takes its flag from the newest start read so far, so a turn's start has to precede
      // its end in the rows.
      end = { seq, accepted: start.accepted };
    }
    const role = rowContentRole(row, envelope);
    sawAgent ||= role === "agent";
    const message = role === "user" ? readUserInput(row, envelope) : null;
    if (message) inputs.push({ seq, message });
  }

  // With a start at 5, an end at 9 and no fence, inputs at 8 and 11 leave only 11.
  const boundary = Math.max(start.seq, end.seq, fence);
  const messages = inputs
    .filter(({ seq }) => seq > boundary)
    .sort((left, right) => left.seq - right.seq)
    .map(({ message }) => message);
  if (messages.length === 0) return null;
  // This holds only when the newest turn has ended; a start with no later end gives "resend".
  const afterAcceptedTurn = start.seq < end.seq && end.accepted;
  // Rows up to the fence were skipped above, so these conditions speak only of what follows it.
  const afterCopiedHistory = fence > 0 && start.seq < 0 && end.seq < 0 && !sawAgent;
  return { kind: afterAcceptedTurn || afterCopiedHistory ? "resume" : "resend", messages };
}

export function sameUndelivered(
  left: UndeliveredMessages | null | undefined,
  right: UndeliveredMessages | null | undefined,
): boolean {
  // Null and undefined count as equal to each other, and as different from any record.
  if (!left || !right) return !left && !right;
  return (
    left.kind === right.kind &&
    left.messages.length === right.messages.length &&
    left.messages.every(({ id }, index) => id === right.messages[index]?.id)
  );
}

function readUserInput(
  row: DecryptedSessionMessage,
  envelope: SessionEnvelope | null,
): UserInput | null {
  if (row.localId?.startsWith("daemon:")) return null;
  const record = asRecord(row.content);
  const { text } = envelope ? envelope.ev : asRecord(record.content);
  if (!isFilledText(text)) return null;
  return { id: row.id, text, meta: envelope ? null : asRecord(record.meta) };
}
