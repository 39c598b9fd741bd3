/** Finds the agent-side event in a decrypted row, and names the events that end a turn. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import type { SessionEnvelope, StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { nonEmptyString } from "./fieldReaders";

/** Decrypted rows in transcript order; an entry is absent where a row is missing. */
export type TranscriptRows = readonly (DecryptedSessionMessage | null | undefined)[];

/** The list itself when no row is missing. */
export function presentRows(rows: TranscriptRows): readonly DecryptedSessionMessage[] {
  const isWhole = !rows.includes(null) && !rows.includes(undefined);
  return isWhole ? (rows as readonly DecryptedSessionMessage[]) : rows.filter((row) => row != null);
}

export const PERMISSION_GATE_TOOL = "zoda_permission";
export const PLAN_REVIEW_TOOL = "zoda_plan_review";
export const QUESTION_TOOL = "znv_ask";

export const TERMINAL_TURN_SERVICE_CODES: ReadonlySet<string> = new Set([
  "turn.blocked",
  "turn.outcome-unknown",
  "turn.failed",
  "turn.exhausted",
  "turn.limit-reached",
  "turn.interrupted",
]);

/** What the transcript shows for a turn that ended badly, by the status of its "turn-end" event. */
export const TURN_END_STOP_TEXTS = {
  failed: "The agent stopped with an error.",
  exhausted: "The agent stopped: turn limit exhausted.",
  blocked: "The agent stopped: planning is blocked.",
  "outcome-unknown": "The agent stopped: turn outcome is unknown.",
} as const;

export const GENERIC_TURN_END_TEXTS: readonly string[] = Object.values(TURN_END_STOP_TEXTS);

export function isGateTool(name: unknown): boolean {
  return name === PERMISSION_GATE_TOOL || name === PLAN_REVIEW_TOOL;
}

export function looksLikeSessionEnvelope(value: unknown): value is SessionEnvelope {
  return (
    isRecord(value) &&
    typeof value.id === "string" &&
    typeof value.role === "string" &&
    isRecord(value.ev)
  );
}

export function readSessionEnvelope(record: unknown): SessionEnvelope | null {
  if (!isRecord(record) || record.role !== "session") return null;
  const { content } = record;
  if (looksLikeSessionEnvelope(content)) return content;
  if (!isRecord(content) || content.type !== "session") return null;
  return looksLikeSessionEnvelope(content.data) ? content.data : null;
}

/** When the event happened: by its envelope, else by its row, else now. */
export function eventTime(envelope: SessionEnvelope, row: DecryptedSessionMessage): number {
  return timestampOr(envelope.time, null) ?? timestampOr(row.createdAt, null) ?? Date.now();
}

export function normalizeWireStatus(value: unknown): string | null {
  return nonEmptyString(value)?.toLowerCase() ?? null;
}

export function isUserStoppedTurnEvent(event: UnknownRecord): boolean {
  if (event.t === "service") return event.zoda === "turn.stopped";
  return event.t === "turn-end" && normalizeWireStatus(event.status) === "cancelled";
}

/** Whether the message can stand for the user's stop, given that the user stopped its turn. */
export function isUserStopTerminalMessage(message: StoreMessage): boolean {
  if (message.serviceZoda === "turn.stopped") return true;
  return (
    message.kind === "agent-error" &&
    (message.serviceZoda === "turn.outcome-unknown" ||
      message.text === TURN_END_STOP_TEXTS["outcome-unknown"])
  );
}

export function isTurnClosingNotice(message: StoreMessage): boolean {
  if (message.userStopped === true) return true;
  return message.serviceZoda !== undefined && TERMINAL_TURN_SERVICE_CODES.has(message.serviceZoda);
}

export function isUserMessage(message: Pick<StoreMessage, "role" | "kind">): boolean {
  return message.role === "user" || message.kind === "user-text";
}
