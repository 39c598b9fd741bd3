/**
 * Reports what the transcript records about the turn of one accepted message. The result states only
 * what was read: it never vouches for side effects, billing or a safe resend.
 */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { asRecord, isFiniteNumber } from "@zanvo/zoda/lib/records";
import type {
  ZodaTurnExecutionOutcome,
  ZodaTurnMarkerState,
  ZodaTurnMetadata,
  ZodaTurnMetadataUnavailableReason,
} from "@zanvo/zoda/records/turnMetadata";
import {
  exactLookupPath,
  isReceiptIdentifier,
  parseReceiptPayload,
  parseStartPayload,
  readExactTerminalWireMessage,
  readZodaSessionTurnEnvelope,
  readZodaSessionTurnStart,
  verifyTerminalDecryptedMessage,
  type ZodaTurnBinding,
  zodaSessionTurnStartLocalId,
  zodaSessionTurnTerminalLocalId,
} from "./syncClient/receipts/receiptRows";
import type { WireMessageRow } from "./syncClient/transcripts/wireMessageRow";

/**
 * The limit is inclusive and counts the UTF-8 bytes of the message serialised again as JSON, not
 * its characters, so an "é" counts as two.
 */
export const ZODA_TURN_METADATA_MAX_MESSAGE_BYTES = 131_072;
export const ZODA_TURN_METADATA_TIMEOUT_MS = 20_000;
/**
 * Covers the whole id with its prefix, and an id of exactly this length still passes.
 */
const MAX_ID_LENGTH = 200;

/**
 * Each of these states is a plain string, while a verified marker is an object. The `typeof … ===
 * "string"` checks below rely on that difference to tell the two apart.
 */
type UnverifiedState = Exclude<ZodaTurnMarkerState, "verified">;

export interface ZodaTurnMetadataRequest {
  readonly accountId: string;
  readonly sessionId: string;
  readonly acceptedMessageId: string;
  readonly signal: AbortSignal;
}

/**
 * Both calls may reject. `readMarker` turns a failed fetch into "unavailable" and a failed
 * decryption into "malformed", so neither reaches the caller as an error.
 */
export interface ZodaTurnMetadataIo {
  fetchExact(path: string, signal: AbortSignal): Promise<unknown>;
  decryptRow(row: WireMessageRow): Promise<DecryptedSessionMessage>;
  /** Whether the caller's identity and keys still hold. */
  isCurrent(): boolean;
}

/**
 * `classifyTerminal` needs both fields: the binding to verify the receipt, and `seq` to prove that
 * the turn's end comes after its start.
 */
interface VerifiedStart {
  readonly binding: ZodaTurnBinding;
  readonly seq: number;
}

interface VerifiedTerminal {
  readonly seq: number;
  readonly storedOutcome: ZodaTurnExecutionOutcome;
}

/**
 * The pattern is anchored at both ends and needs at least one ASCII letter or digit after the
 * prefix, so "sess_" alone fails, as does an id with a slash or a space.
 */
export function isZodaTurnMetadataSessionId(value: string): boolean {
  return value.length <= MAX_ID_LENGTH && /^sess_[A-Za-z0-9]+$/.test(value);
}

export function isZodaTurnMetadataMessageId(value: string): boolean {
  return value.length <= MAX_ID_LENGTH && /^msg_[A-Za-z0-9]+$/.test(value);
}

/**
 * Gives null when either id has the wrong shape or a local id can't be derived from the message
 * id. A caller that gets an object therefore has both paths.
 */
export function zodaTurnMetadataRoutes(sessionId: string, acceptedMessageId: string) {
  if (!isZodaTurnMetadataSessionId(sessionId) || !isZodaTurnMetadataMessageId(acceptedMessageId)) {
    return null;
  }
  const startLocalId = zodaSessionTurnStartLocalId(acceptedMessageId);
  const terminalLocalId = zodaSessionTurnTerminalLocalId(acceptedMessageId);
  if (!startLocalId || !terminalLocalId) return null;
  return {
    startLocalId,
    terminalLocalId,
    startPath: exactLookupPath(sessionId, startLocalId),
    terminalPath: exactLookupPath(sessionId, terminalLocalId),
  };
}

export function unavailableZodaTurnMetadata(
  unavailableReason: ZodaTurnMetadataUnavailableReason,
): ZodaTurnMetadata {
  // The order matters: `projectRecords` sets its own status and reason, and the properties after
  // the spread replace them.
  return { ...projectRecords("not-read", "not-read"), status: "unavailable", unavailableReason };
}

export function unsupportedZodaTurnMetadata(): ZodaTurnMetadata {
  const unread = projectRecords("not-read", "not-read");
  return { ...unread, status: "unsupported", unavailableReason: "unsupported-host" };
}

/** Never rejects. */
export async function readZodaTurnMetadataWith(
  request: ZodaTurnMetadataRequest,
  io: ZodaTurnMetadataIo,
): Promise<ZodaTurnMetadata> {
  try {
    // The `await` has to stay inside the `try`. A rejection would otherwise escape the `catch` and
    // break the promise that this function never rejects.
    const result = await readZodaTurnRecords(request, io);
    // These checks also override a finished result. Records read before an abort or a change of
    // identity are discarded, and an abort is named first when both have happened.
    if (request.signal.aborted) return unavailableZodaTurnMetadata("aborted");
    return io.isCurrent() ? result : unavailableZodaTurnMetadata("identity-changed");
  } catch {
    return unavailableZodaTurnMetadata(request.signal.aborted ? "aborted" : "request-failed");
  }
}

async function readZodaTurnRecords(
  request: ZodaTurnMetadataRequest,
  io: ZodaTurnMetadataIo,
): Promise<ZodaTurnMetadata> {
  const routes = zodaTurnMetadataRoutes(request.sessionId, request.acceptedMessageId);
  if (!routes) return unavailableZodaTurnMetadata("invalid-identifiers");
  if (!isReceiptIdentifier(request.accountId)) {
    return unavailableZodaTurnMetadata("no-cached-session-context");
  }
  // The start is read first because the terminal can't be judged without it. If the start isn't
  // verified, the function returns early, no second request is made and the terminal stays
  // "not-read".
  const startRow = await readMarker(io, request.signal, routes.startPath, routes.startLocalId);
  const start = typeof startRow === "string" ? startRow : classifyStart(startRow, request);
  if (typeof start === "string") return projectRecords(start, "not-read");

  const endRow = await readMarker(io, request.signal, routes.terminalPath, routes.terminalLocalId);
  const terminal = typeof endRow === "string" ? endRow : classifyTerminal(endRow, start);
  return projectRecords(start, terminal);
}

/** An interrupted read gives "not-read"; the caller's final check then names the reason. */
async function readMarker(
  io: ZodaTurnMetadataIo,
  signal: AbortSignal,
  path: string,
  localId: string,
): Promise<DecryptedSessionMessage | UnverifiedState> {
  // A function and not a stored value, because the answer can change while the fetch is pending.
  const isInterrupted = (): boolean => signal.aborted || !io.isCurrent();
  if (isInterrupted()) return "not-read";
  // Only a rejected fetch is mapped to null here, which becomes "unavailable" below.
  const response = await io.fetchExact(path, signal).then(asRecord, () => null);
  // The second check keeps an aborted fetch from being reported as "unavailable", and stops a row
  // that arrived after a change of identity from being decrypted.
  if (isInterrupted()) return "not-read";
  if (!response) return "unavailable";
  // A pending response means that no row exists yet. If it has a `message` key as well, whatever
  // its value, it contradicts itself and counts as malformed.
  if (response.pending === true) return "message" in response ? "malformed" : "absent";

  const wire = readWireRow(response.message, localId);
  if (!wire) return "malformed";
  // The decrypted row must agree with the wire row on id and sequence number, and with the
  // requested local id. A failed decryption leaves null, whose missing id can't match.
  const row = await io.decryptRow(wire).catch(() => null);
  return row?.id === wire.id && row.seq === wire.seq && row.localId === localId ? row : "malformed";
}

function readWireRow(message: unknown, localId: string): WireMessageRow | null {
  const row = readExactTerminalWireMessage(message, localId);
  // The size comes last, so a message is serialised only once its id and creation time have
  // passed.
  const isSound =
    isReceiptIdentifier(row?.id) &&
    isFiniteNumber(asRecord(message).createdAt) &&
    encodeUtf8(JSON.stringify(message)).length <= ZODA_TURN_METADATA_MAX_MESSAGE_BYTES;
  return isSound ? row : null;
}

/**
 * "malformed" means the row lacks the shape of a turn start. "conflict" means that the shape is
 * right but the contents don't bind to this request.
 */
function classifyStart(
  row: DecryptedSessionMessage,
  request: ZodaTurnMetadataRequest,
): VerifiedStart | UnverifiedState {
  const turn = readZodaSessionTurnEnvelope(row.content);
  if (turn?.event.t !== "turn-start" || !isReceiptIdentifier(turn.envelope.turn))
    return "malformed";
  const { acceptedMessageId, zodaTurnBinding: payload } = turn.event;
  // The string check also protects the comparison at the end: with both sides undefined, a missing
  // binding would count as a match.
  if (typeof acceptedMessageId !== "string" || !parseStartPayload(payload)) return "malformed";

  const turnId = turn.envelope.turn;
  const binding = readZodaSessionTurnStart({ ...request, localId: row.localId, turnId, payload });
  return binding?.acceptedMessageId === acceptedMessageId ? { binding, seq: row.seq } : "conflict";
}

function classifyTerminal(
  row: DecryptedSessionMessage,
  start: VerifiedStart,
): VerifiedTerminal | UnverifiedState {
  const turn = readZodaSessionTurnEnvelope(row.content);
  if (turn?.event.t !== "turn-end" || !isReceiptIdentifier(turn.envelope.turn)) return "malformed";
  const { status, zodaTurnReceipt: payload } = turn.event;
  if (typeof status !== "string" || !parseReceiptPayload(payload)) return "malformed";

  const receipt = verifyTerminalDecryptedMessage(row, start.binding);
  // The sequence must be strictly greater. With the start at 7, a terminal at 7 is a conflict and
  // one at 8 can be verified.
  return receipt && row.seq > start.seq
    ? { seq: row.seq, storedOutcome: receipt.executionOutcome }
    : "conflict";
}

function projectRecords(
  start: VerifiedStart | UnverifiedState,
  terminal: VerifiedTerminal | UnverifiedState,
): ZodaTurnMetadata {
  // One failed request makes the whole result unavailable, even if the start was verified. Other
  // states keep the status "read": a verified start with an absent terminal gives "read" and the
  // stored outcome "unknown".
  const requestFailed = start === "unavailable" || terminal === "unavailable";
  return {
    schema: "zanvo.zoda.turn-metadata.v1",
    status: requestFailed ? "unavailable" : "read",
    unavailableReason: requestFailed ? "request-failed" : null,
    start:
      typeof start === "string"
        ? { state: start, turnId: null, seq: null }
        : { state: "verified", turnId: start.binding.turnId, seq: start.seq },
    terminal:
      typeof terminal === "string"
        ? { state: terminal, seq: null, storedOutcome: null }
        : { state: "verified", ...terminal },
    storedOutcome: typeof terminal === "string" ? "unknown" : terminal.storedOutcome,
    acceptedRowIndependentlyRead: false,
    physicalCoverage: "unknown",
    sideEffectsVerified: false,
    providerExecutionVerified: false,
    billingVerified: false,
    resendAuthorized: false,
    recoveryAuthorized: false,
  };
}
