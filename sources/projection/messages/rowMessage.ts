/** Projects one decrypted row, whatever it holds, into at most one store message. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { asRecord, isRecord, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import {
  type DraftMessage,
  type MessageBase,
  normalizeSessionEnvelopeMessage,
} from "./envelopeMessage";
import { foreignRecordMessage } from "./foreignRecord";
import { stripHiddenContent } from "./hiddenContent";
import { readSessionEnvelope } from "./sessionEnvelope";

export function toStoreMessage(row: DecryptedSessionMessage): DraftMessage | null {
  const { id, seq, localId, content } = row;
  const base = { id, seq, createdAt: timestampOr(row.createdAt, null) ?? Date.now() };
  if (!isRecord(content)) {
    // A row that did not decrypt still holds its place in the transcript.
    const text = typeof content === "string" ? stripHiddenContent(content) : null;
    return { ...base, kind: "agent-text", text, content };
  }
  const message = normalizeRawMessageEnvelope(content, base);
  if (!message) return readSessionEnvelope(content) ? null : foreignRecordMessage(content, base);
  if (message.kind === "user-text" && localId) message.localId = localId;
  return message;
}

/** Projects a session record or a user record; null for any other. */
export function normalizeRawMessageEnvelope(
  record: UnknownRecord,
  base: MessageBase,
): DraftMessage | null {
  const envelope = readSessionEnvelope(record);
  if (envelope) return normalizeSessionEnvelopeMessage(record, envelope, base);
  if (record.role !== "user") return null;
  const meta = asRecord(record.meta);
  const content = asRecord(record.content);
  const displayText = nullableString(meta.displayText);
  return {
    id: base.id,
    seq: base.seq,
    createdAt: base.createdAt,
    kind: "user-text",
    role: "user",
    text: displayText ?? nullableString(content.text) ?? "",
    displayText,
    meta,
    content,
  };
}
