/** Whether a session's latest turn runs, waits for the user, failed or was stopped. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { asRecord, nullableString } from "@zanvo/zoda/lib/records";
import type { Session } from "@zanvo/zoda/records/session";
import type { SessionAttention, StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { nonEmptyString } from "../messages/fieldReaders";
import { ROW_TURNS } from "../messages/rowTurns";
import {
  isGateTool,
  normalizeWireStatus,
  presentRows,
  QUESTION_TOOL,
  readSessionEnvelope,
  TERMINAL_TURN_SERVICE_CODES,
  type TranscriptRows,
} from "../messages/sessionEnvelope";
import { commandRuntimeHasWorkflowRail } from "../messages/workflowRail";
import { keepSettledTurns } from "../settledTurns";
import { rowContentRole, rowSeq, type TurnContentRole } from "./contentRoles";
import { isPlanGateId } from "./gateIds";
import { readTranscript } from "./readTranscript";
import { hasUnansweredPendingQuestion } from "./structuredQuestion";
import { eventKindOf } from "./toolCallGroups";

/**
 * `stopped` is never true while `inFlight` is, since new work or new input supersedes the stop.
 */
export interface TurnState {
  /** The latest turn is running, or user input waits for a turn. */
  readonly inFlight: boolean;
  /**
   * "awaiting" outranks errors and warnings. While a turn is in flight and nothing awaits an
   * answer, this is null.
   */
  readonly attention: SessionAttention | null;
  /** A permission gate or a structured question is open. */
  readonly awaitingPermission: boolean;
  readonly stopped: boolean;
}

/** The highest seq of each kind of row that decides the turn state; -1 where there is none. */
interface TurnMarks {
  /**
   * `startTurn`, `endStatus` and `contentRole` belong to the row whose seq stands beside them, and
   * each pair must be set together.
   */
  startSeq: number;
  startTurn: string | null;
  endSeq: number;
  endStatus: string | null;
  /**
   * Kept apart from the warning notices, because a provider's warning counts only after the turn's
   * end and a notice only within the turn.
   */
  providerWarningSeq: number;
  warningNoticeSeq: number;
  contentSeq: number;
  contentRole: TurnContentRole | null;
  /**
   * Keyed by turn, so a notice can close only its own turn. The key null holds notices without a
   * turn and fits a start without one.
   */
  readonly terminalNotices: Map<string | null, number>;
  readonly stopNotices: Map<string | null, number>;
}

/**
 * "cancelled" is not among them, as it is reported through `stopped`.
 */
const FAILED_STATUSES = new Set<unknown>(["failed", "exhausted", "blocked", "outcome-unknown"]);
const WARNING_SEVERITIES = new Set<unknown>(["warn", "warning", "degraded"]);

/** Rows and messages at or below the fence were copied by a fork and count for nothing. */
export function computeTurnState(
  rows: TranscriptRows,
  storeMessages?: readonly StoreMessage[] | null,
  fence = 0,
): TurnState {
  if (fence > 0) {
    const ownRows = rows.filter((row) => row && rowSeq(row) > fence);
    const ownMessages = storeMessages?.filter(({ seq }) => (seq ?? 0) > fence);
    // Without any row of its own, a fork passes no messages either, so that a message alone cannot
    // report an open gate.
    return computeTurnState(ownRows, ownRows.length > 0 ? ownMessages : []);
  }
  const marks = readTurnMarks(presentRows(rows), undefined);
  // Start 5 and end 3 mean an open turn, start 5 and end 8 a closed one. With neither, both marks
  // are -1 and nothing is open.
  const open = marks.startSeq > marks.endSeq;
  // Checked before the stop notices, so a turn with both kinds ends as an error. Both branches
  // return before gates are looked for, so a gate left open by such a turn does not wait for an
  // answer.
  if (open && closesLatestTurn(marks, marks.terminalNotices)) {
    return { inFlight: false, attention: "error", awaitingPermission: false, stopped: false };
  }
  if (open && closesLatestTurn(marks, marks.stopNotices)) {
    return { inFlight: false, attention: "warning", awaitingPermission: false, stopped: true };
  }

  // User input after the last end counts as work before its turn start arrives. With the end at 8,
  // a user text at 9 is in flight, but an agent text at 9 is not.
  const inFlight = open || (marks.contentSeq > marks.endSeq && marks.contentRole === "user");
  const awaitingPermission = storeMessages
    ? awaitsAnswer(storeMessages)
    : decryptedHasPendingPermissionGate(rows);
  // A review is dismissed when its agent was restarted, and so has forgotten the whole turn.
  if (open && !awaitingPermission && isDismissedReview(storeMessages?.at(-1))) {
    return { inFlight: false, attention: null, awaitingPermission: false, stopped: false };
  }
  const settledAttention = inFlight ? null : attentionAfterTurn(marks);
  return {
    inFlight,
    attention: awaitingPermission ? "awaiting" : settledAttention,
    awaitingPermission,
    stopped: !inFlight && marks.endStatus === "cancelled",
  };
}

/** The test for callers that have rows only, such as the preview of a session that is not loaded. */
export function decryptedHasPendingPermissionGate(rows: TranscriptRows): boolean {
  const turnEnds = new Map<string | null, number>();
  const gates = new Map<string, { turn: string | null; seq: number; resolved: boolean }>();
  for (const row of rows) {
    const envelope = readSessionEnvelope(row?.content);
    if (!row || !envelope) continue;
    const event = envelope.ev;
    const turn = nonEmptyString(envelope.turn);
    if (event.t === "turn-end" && turn !== null) raise(turnEnds, turn, rowSeq(row));

    const call = nullableString(event.call) ?? nullableString(asRecord(event.tool).id);
    if (!call) continue;
    const name = nullableString(event.name) ?? asRecord(event.tool).name;
    if (!isGateTool(name) && name !== QUESTION_TOOL && !isPlanGateId(call)) continue;
    // The first row of a call fixes its turn and seq. Later rows can only resolve it, and it then
    // stays resolved.
    const gate = gates.get(call) ?? { turn, seq: rowSeq(row), resolved: false };
    gate.resolved ||= event.t === "tool-call-end";
    gates.set(call, gate);
  }
  // A gate at seq 4 whose turn ended at 7 no longer waits, but one at 9 in the same turn does.
  // Ends without a turn are not recorded, so a gate without a turn waits until its own end.
  return [...gates.values()].some(
    ({ turn, seq, resolved }) => !resolved && (turnEnds.get(turn) ?? -1) <= seq,
  );
}

export function commandRuntimeHasActiveWork(runtime: unknown): boolean {
  const { compactActive, btwActive } = asRecord(runtime);
  return commandRuntimeHasWorkflowRail(runtime) || compactActive === true || btwActive === true;
}

/** The turn fields of a session that has no open turn. */
export const NO_OPEN_TURN = {
  thinking: false,
  thinkingAt: 0,
  turnInFlight: false,
  turnInFlightAt: 0,
  activeTurnModel: null,
} as const;

/** A session that the server reports as inactive cannot have an open turn. */
export function reconcileAuthoritativeSessionActivity<Row extends Partial<Session>>(
  session: Row,
): Row {
  // Tests for false exactly, so a partial row without `active` is returned unchanged.
  return session.active === false ? { ...session, ...NO_OPEN_TURN } : session;
}

/**
 * Shared by all readings as their start value, so its maps must never be written to.
 */
const NO_MARKS: TurnMarks = {
  startSeq: -1,
  startTurn: null,
  endSeq: -1,
  endStatus: null,
  providerWarningSeq: -1,
  warningNoticeSeq: -1,
  contentSeq: -1,
  contentRole: null,
  terminalNotices: new Map(),
  stopNotices: new Map(),
};

const readTurnMarks = keepSettledTurns<DecryptedSessionMessage, TurnMarks, undefined>({
  rules: ROW_TURNS,
  nothing: NO_MARKS,
  extend: findTurnMarks,
});

/**
 * Extends earlier marks by further rows and returns new ones. The maps are copied first, as
 * writing to those of `before` would change marks that may be used again, NO_MARKS among them.
 * Rows need not be sorted, since a mark moves only to a higher seq.
 */
function findTurnMarks(before: TurnMarks, rows: readonly DecryptedSessionMessage[]): TurnMarks {
  const marks: TurnMarks = {
    ...before,
    terminalNotices: new Map(before.terminalNotices),
    stopNotices: new Map(before.stopNotices),
  };
  for (const row of rows) {
    const seq = rowSeq(row);
    const envelope = readSessionEnvelope(row.content);
    // Read before the envelope check below, because a row without an envelope can still carry
    // content.
    const role = rowContentRole(row, envelope);
    if (role && seq > marks.contentSeq) {
      marks.contentSeq = seq;
      marks.contentRole = role;
    }
    if (!envelope) continue;

    const event = envelope.ev;
    const turn = nullableString(envelope.turn);
    if (event.t === "turn-start" && seq > marks.startSeq) {
      marks.startSeq = seq;
      marks.startTurn = turn;
    } else if (event.t === "turn-end" && seq > marks.endSeq) {
      marks.endSeq = seq;
      marks.endStatus = normalizeWireStatus(event.status);
    } else if (event.t === "provider-status" && WARNING_SEVERITIES.has(event.severity)) {
      marks.providerWarningSeq = Math.max(marks.providerWarningSeq, seq);
    } else if (event.t === "service") {
      const code = nullableString(event.zoda) ?? "";
      // Tested first, so a stop notice counts as a stop whatever its presentation, and never as a
      // warning or an error. An error whose code does not end the turn sets no mark at all.
      if (code === "turn.stopped") {
        raise(marks.stopNotices, turn, seq);
      } else if (event.presentation === "error" && TERMINAL_TURN_SERVICE_CODES.has(code)) {
        raise(marks.terminalNotices, turn, seq);
      } else if (event.presentation === "warning") {
        marks.warningNoticeSeq = Math.max(marks.warningNoticeSeq, seq);
      }
    }
  }
  return marks;
}

/**
 * Keeps the highest seq per turn, so the order in which rows arrive does not matter.
 */
function raise(seqs: Map<string | null, number>, turn: string | null, seq: number): void {
  seqs.set(turn, Math.max(seqs.get(turn) ?? -1, seq));
}

/** A user message after the closing notice reopens the turn. */
function closesLatestTurn(marks: TurnMarks, notices: ReadonlyMap<string | null, number>): boolean {
  // With the start at 5 and the notice at 7, the turn is closed. A user text at 8 reopens it,
  // while an agent text at 8 does not.
  const noticeSeq = notices.get(marks.startTurn) ?? -1;
  const reopened = marks.contentSeq > noticeSeq && marks.contentRole === "user";
  return noticeSeq > marks.startSeq && !reopened;
}

function attentionAfterTurn(marks: TurnMarks): SessionAttention | null {
  const { startSeq, endSeq, warningNoticeSeq, providerWarningSeq } = marks;
  if (FAILED_STATUSES.has(marks.endStatus)) return "error";
  // With the turn from 4 to 9, a notice at 6 counts and one at 3 belongs to an earlier turn. The
  // lower bound of 0 keeps the mark -1 from counting as a warning where no turn start is known.
  const warnedInTurn = warningNoticeSeq >= Math.max(startSeq, 0) && warningNoticeSeq <= endSeq;
  // A provider's warning counts from the turn's end on: with the end at 9, one at 12 shows and one
  // at 6 is taken as overcome. The bound of 0 again rules out a missing warning.
  return warnedInTurn || providerWarningSeq >= Math.max(endSeq, 0) ? "warning" : null;
}

function isDismissedReview(message: StoreMessage | undefined): boolean {
  // An answer can call itself canceled as well, but it is no start.
  if (!message || eventKindOf(message) !== "tool-call-start") return false;
  // The permission status has one "l", unlike the turn status "cancelled", and the two must not be
  // interchanged.
  return message.tool?.permission?.status === "canceled";
}

/**
 * Gates and questions are read from one transcript, and either kind alone is enough to wait for
 * the user.
 */
function awaitsAnswer(messages: readonly StoreMessage[]): boolean {
  const transcript = readTranscript(messages);
  return (
    transcript.pendingGates().length > 0 || hasUnansweredPendingQuestion(transcript.invocations)
  );
}
