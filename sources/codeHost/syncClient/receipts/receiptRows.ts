/**
 * The two marker rows that the daemon writes for each accepted message: one when its turn starts,
 * one with the receipt when it ends. Both bind the turn to an account, a session and that message.
 */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { decodeBase64Url, decodeUtf8, encodeBase64Url, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import {
  asRecord,
  isFilledText,
  isPositiveInteger,
  isRecord,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import {
  TURN_EXECUTION_OUTCOMES,
  type ZodaTurnExecutionOutcome,
} from "@zanvo/zoda/records/turnMetadata";
import { sessionMessagesByLocalIdPath } from "@zanvo/zoda/server/apiPaths";
import { ciphertextOf, toWireMessageRow, type WireMessageRow } from "../transcripts/wireMessageRow";

const START_PREFIX = "daemon:code-turn-start:";
const RECEIPT_PREFIX = "daemon:code-turn-receipt:";
const RECEIPT_IDENTIFIER = /^[A-Za-z0-9][\w.:-]{0,199}$/;
export interface ZodaTurnBinding {
  readonly accountId: string;
  readonly sessionId: string;
  readonly acceptedMessageId: string;
  readonly turnId: string;
}

export interface ZodaTurnReceipt {
  readonly schemaVersion: 1;
  readonly binding: ZodaTurnBinding;
  readonly executionOutcome: ZodaTurnExecutionOutcome;
}

export interface ZodaTurnEnvelope {
  readonly envelope: UnknownRecord;
  readonly event: UnknownRecord;
}

export function isReceiptIdentifier(value: unknown): value is string {
  return typeof value === "string" && RECEIPT_IDENTIFIER.test(value);
}

export function zodaSessionTurnStartLocalId(acceptedMessageId: unknown): string | null {
  return markerLocalId(START_PREFIX, acceptedMessageId);
}

export function zodaSessionTurnTerminalLocalId(acceptedMessageId: unknown): string | null {
  return markerLocalId(RECEIPT_PREFIX, acceptedMessageId);
}

export function isZodaSessionTurnReceiptLocalId(value: unknown): boolean {
  return (
    typeof value === "string" &&
    (value.startsWith(START_PREFIX) || value.startsWith(RECEIPT_PREFIX))
  );
}

/** The message whose turn a marker row marks, by the row's local id; null for any other row. */
export function acceptedMessageIdOfMarker(localId: string | null): string | null {
  const prefix = [START_PREFIX, RECEIPT_PREFIX].find((each) => localId?.startsWith(each));
  const bytes = prefix && localId ? decodeBase64Url(localId.slice(prefix.length)) : null;
  return bytes && decodeUtf8(bytes);
}

export function exactLookupPath(sessionId: string, localId: string): string {
  return `${sessionMessagesByLocalIdPath(sessionId)}?local_id=${encodeURIComponent(localId)}`;
}

export function normalizeReceiptServerUrl(url: string): string {
  return withoutTrailingSlashes(url.trim());
}

/** Unlike the projection's envelope reader, this one requires the agent role and no id. */
export function readZodaSessionTurnEnvelope(content: unknown): ZodaTurnEnvelope | null {
  if (!isRecord(content) || content.role !== "session" || !isRecord(content.content)) return null;
  const envelope = content.content.type === "session" ? content.content.data : content.content;
  if (!isRecord(envelope) || envelope.role !== "agent" || !isRecord(envelope.ev)) return null;
  return { envelope, event: envelope.ev };
}

/** The binding of a well-formed start payload, whichever turn it names. */
export function parseStartPayload(payload: unknown): ZodaTurnBinding | null {
  return isVersionedPayload(payload, 2) ? parseBinding(payload.binding) : null;
}

export function parseReceiptPayload(payload: unknown): ZodaTurnReceipt | null {
  if (!isVersionedPayload(payload, 3)) return null;
  const binding = parseBinding(payload.binding);
  const executionOutcome = TURN_EXECUTION_OUTCOMES.find(
    (known) => known === payload.executionOutcome,
  );
  return binding && executionOutcome ? { schemaVersion: 1, binding, executionOutcome } : null;
}

/** The payload's binding, when it names exactly the expected turn and the row has its local id. */
export function readZodaSessionTurnStart(
  expected: Record<keyof ZodaTurnBinding | "localId" | "payload", unknown>,
): ZodaTurnBinding | null {
  const binding = parseStartPayload(expected.payload);
  if (!binding || !sameBinding(binding, expected)) return null;
  return expected.localId === zodaSessionTurnStartLocalId(binding.acceptedMessageId)
    ? binding
    : null;
}

export function readZodaSessionTurnTerminal(expected: {
  readonly localId: unknown;
  readonly payload: unknown;
  readonly binding: ZodaTurnBinding;
}): ZodaTurnReceipt | null {
  const receipt = parseReceiptPayload(expected.payload);
  if (!receipt || !sameBinding(receipt.binding, expected.binding)) return null;
  return expected.localId === zodaSessionTurnTerminalLocalId(receipt.binding.acceptedMessageId)
    ? receipt
    : null;
}

export function verifyTerminalDecryptedMessage(
  row: DecryptedSessionMessage,
  binding: ZodaTurnBinding,
): ZodaTurnReceipt | null {
  const turn = readZodaSessionTurnEnvelope(row.content);
  if (turn?.event.t !== "turn-end" || turn.envelope.turn !== binding.turnId) return null;
  const payload = turn.event.zodaTurnReceipt;
  const receipt = readZodaSessionTurnTerminal({ localId: row.localId, payload, binding });
  return receipt && receipt.executionOutcome === turn.event.status ? receipt : null;
}

/** The row of an exact lookup, when it is the requested one and holds a ciphertext. */
export function readExactTerminalWireMessage(
  message: unknown,
  localId: string,
): WireMessageRow | null {
  const row = toWireMessageRow(asRecord(message));
  const isRequested = isFilledText(row.id) && isPositiveInteger(row.seq) && row.localId === localId;
  return isRequested && ciphertextOf(row) ? row : null;
}

/** Whether the row presents itself as a marker, by its local id or by carrying a receipt. */
export function isMarkerRow(row: DecryptedSessionMessage): boolean {
  if (isZodaSessionTurnReceiptLocalId(row.localId)) return true;
  const event = readZodaSessionTurnEnvelope(row.content)?.event;
  return event?.t === "turn-end" && Object.hasOwn(event, "zodaTurnReceipt");
}

/** Entries of missing rows stay. */
export function filterUnverifiedZodaSessionTurnRows<
  Row extends DecryptedSessionMessage | null | undefined,
>(rows: readonly Row[]): Row[] {
  return rows.filter((row) => !row || !isMarkerRow(row));
}

export function sameZodaTurnReceipts(
  left: readonly ZodaTurnReceipt[],
  right: readonly ZodaTurnReceipt[],
): boolean {
  return (
    left.length === right.length &&
    left.every((receipt, index) => {
      const other = right[index];
      return (
        other?.executionOutcome === receipt.executionOutcome &&
        sameBinding(receipt.binding, other.binding)
      );
    })
  );
}

function sameBinding(
  left: ZodaTurnBinding,
  right: Record<keyof ZodaTurnBinding, unknown>,
): boolean {
  return (
    left.accountId === right.accountId &&
    left.sessionId === right.sessionId &&
    left.acceptedMessageId === right.acceptedMessageId &&
    left.turnId === right.turnId
  );
}

function markerLocalId(prefix: string, acceptedMessageId: unknown): string | null {
  if (!isReceiptIdentifier(acceptedMessageId)) return null;
  return prefix + encodeBase64Url(encodeUtf8(acceptedMessageId));
}

/** The callers require each field they expect, so the count rules out any other. */
function isVersionedPayload(payload: unknown, keyCount: number): payload is UnknownRecord {
  return (
    isRecord(payload) && payload.schemaVersion === 1 && Object.keys(payload).length === keyCount
  );
}

function parseBinding(value: unknown): ZodaTurnBinding | null {
  if (!isRecord(value) || Object.keys(value).length !== 4) return null;
  const { accountId, sessionId, acceptedMessageId, turnId } = value;
  return isReceiptIdentifier(accountId) &&
    isReceiptIdentifier(sessionId) &&
    isReceiptIdentifier(acceptedMessageId) &&
    isReceiptIdentifier(turnId)
    ? { accountId, sessionId, acceptedMessageId, turnId }
    : null;
}
