/** Reads a notification out of a transcript row or a decrypted realtime record. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { asRecord, isRecord, numberOr, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type { SessionNotification } from "@zanvo/zoda/records/sessionNotification";
import { copyString, type Draft, nonEmptyString, setIfPresent } from "./fieldReaders";
import { eventTime, readSessionEnvelope } from "./sessionEnvelope";

/**
 * Each name is read from the source and written to the notification unchanged, so both sides must
 * use the same one.
 */
const TEXT_FIELDS = [
  "body",
  "kind",
  "urgency",
  "deepLink",
  "collapseId",
  "threadId",
  "nativeMode",
  "requestId",
  "workflowRunId",
] as const;

/**
 * An envelope with an empty or absent id takes the row's id, so the notification can still be
 * identified.
 */
export function readSessionNotificationFromDecryptedMessage(
  row: DecryptedSessionMessage,
): SessionNotification | null {
  const envelope = readSessionEnvelope(row.content);
  if (envelope?.ev.t !== "notification") return null;
  return readNotification(envelope.ev, {
    id: envelope.id || row.id,
    seq: numberOr(row.seq, 0),
    createdAt: eventTime(envelope, row),
  });
}

/**
 * The value holds the notification's fields directly, with no envelope or row around it. It
 * therefore needs an id of its own, and no `createdAt` is set.
 */
export function normalizeSseNotification(value: unknown): SessionNotification | null {
  const record = asRecord(value);
  const id = nonEmptyString(record.id);
  return id === null ? null : readNotification(record, { id, seq: numberOr(record.seq, 0) });
}

/** The distinct, trimmed names of the list; undefined when none remains. */
function normalizeTargetOs(value: unknown): string[] | undefined {
  if (!Array.isArray(value)) return undefined;
  // Entries that are no text become "", so that one delete removes them together with the blank
  // ones: [" ios ", "ios", 5] gives ["ios"].
  const names = new Set(value.map((name) => (typeof name === "string" ? name.trim() : "")));
  names.delete("");
  return names.size > 0 ? [...names] : undefined;
}

function readNotification(
  source: UnknownRecord,
  identity: Pick<SessionNotification, "id" | "seq" | "createdAt">,
): SessionNotification | null {
  const category = nonEmptyString(source.category);
  const title = nonEmptyString(source.title);
  // Category and title are required; without either there is no notification at all.
  if (category === null || title === null) return null;
  const notification: Draft<SessionNotification> = { ...identity, category, title };
  for (const field of TEXT_FIELDS) copyString(source, notification, field);
  setIfPresent(notification, "targetOs", normalizeTargetOs(source.targetOs));
  const communication = source.executionCommunication;
  // An empty object is left out like a missing one. A filled one is shared with the source, not
  // copied.
  if (isRecord(communication) && Object.keys(communication).length > 0) {
    notification.executionCommunication = communication;
  }
  return notification;
}
